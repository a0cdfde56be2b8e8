/** Operations on a stage's stickers, outputs and variables. Each works on the latest stage, not on the drawn one. */
import { resolveEntityTargetBox } from '#core';
import type { StageAnchorMode, StageEntity, StageEntityType, StageLocalVariable } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import type { WorkChange } from '#studio/state/document/openWork.ts';
import { cloneStageEntity, createDefaultStageEntity } from '#studio/state/stages/newStickers.ts';
import {
  addStageVariable,
  createDefaultStageOutput,
  deleteStageVariable,
  updateStageVariable,
  withBoundOutput,
} from '#studio/state/stages/outputs.ts';
import type { StageUpdater } from '#studio/state/stages/stageData.ts';
import {
  deleteStageEntity,
  type StickerChange,
  type StickerSetting,
  updateStageEntity,
} from '#studio/state/stages/stickers.ts';
import { getView, setView, type StageTarget } from '#studio/state/view/viewState.ts';

export interface EditedStage {
  target: StageTarget | null;
  updateCurrentStage: (updater: StageUpdater) => void;
  onUpdateSnapshot: (change: WorkChange) => void;
  getSetting: () => StickerSetting;
}

const setSelectedEntityId = (selectedEntityId: string | null): void => setView({ selectedEntityId });

export function createStageOperations({
  target,
  updateCurrentStage: update,
  onUpdateSnapshot,
  getSetting,
}: EditedStage) {
  const isLoadingScreen = target?.targetType === 'loading';

  function addAndSelect(create: (stickers: StageEntity[]) => StageEntity | undefined): void {
    let added: StageEntity | undefined;
    update((stage) => {
      added = create(stage.entities);
      return added ? { ...stage, entities: [...stage.entities, added] } : stage;
    });
    if (added) setSelectedEntityId(added.id);
  }

  function refuseOnLoadingScreen(): void {
    if (isLoadingScreen)
      throw new Error(translate('stage.preset.start_screen_has', '开始画面不支持新建蓝图剧情分支，请返回交互画面配置'));
  }

  return {
    updateCurrentStage: update,
    onUpdateSnapshot,

    addEntity: (type: StageEntityType, anchorMode?: StageAnchorMode) =>
      addAndSelect((stickers) => {
        const sticker = createDefaultStageEntity(type, stickers.length, stickers);
        const fillsScreen = isLoadingScreen && type === 'video';
        return { ...sticker, anchorMode: anchorMode ?? (fillsScreen ? 'device' : sticker.anchorMode) };
      }),
    updateEntity: (id: string, change: StickerChange) =>
      update((stage) => updateStageEntity(stage, id, change, getSetting())),
    deleteEntity: (id: string) => {
      update((stage) => deleteStageEntity(stage, id));
      if (getView().selectedEntityId === id) setSelectedEntityId(null);
    },
    duplicateEntity: (id: string) =>
      addAndSelect((stickers) => {
        const source = stickers.find((sticker) => sticker.id === id);
        return (
          source && cloneStageEntity(source, stickers, resolveEntityTargetBox(source, getSetting().boxes, stickers))
        );
      }),

    addOutput: (name: string): string => {
      refuseOnLoadingScreen();
      let output = createDefaultStageOutput(name);
      update((stage) => {
        output = createDefaultStageOutput(name, stage.outputs);
        return { ...stage, outputs: [...stage.outputs, output] };
      });
      return output.id;
    },
    createAndBindOutput: (stickerId: string, name: string) => {
      refuseOnLoadingScreen();
      update((stage) => withBoundOutput(stage, stickerId, name));
    },

    addLocalVariable: (name: string, type?: StageLocalVariable['type'], value?: StageLocalVariable['defaultValue']) =>
      update((stage) => addStageVariable(stage, name, type, value)),
    updateLocalVariable: (name: string, patch: Partial<StageLocalVariable>) =>
      update((stage) => updateStageVariable(stage, name, patch)),
    deleteLocalVariable: (name: string) => update((stage) => deleteStageVariable(stage, name)),
  };
}
