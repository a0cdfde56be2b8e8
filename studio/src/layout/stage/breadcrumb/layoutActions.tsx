/** The actions that clear a stage or restore its default stickers. Both ask first. */
import { RotateCcw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { type PloqSnapshot, resolveEndingCopy, type UniversalStageData } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import {
  buildEndingSeedStage,
  copyVariantOf,
  findEndingScene,
  resolveEndingSeedPresentation,
} from '#studio/state/stages/endings.ts';
import { restoreLoadingScreenLayout } from '#studio/state/stages/loadingScreen.ts';
import type { StageTarget } from '#studio/state/view/viewState.ts';
import { presetUndoNote } from '../session/presetFile.ts';
import { useStageSession } from '../session/session.ts';

/**
 * Which set of default stickers a stage can go back to. It also selects the dialog's text, so a
 * new kind needs an entry in the dialog's table.
 */
type RestoreKind = 'loading' | 'ending';

/**
 * Undefined means that the stage has no default layout, as with an interaction or a preset that
 * isn't an ending. The breadcrumb also uses this to tell whether a stage is an ending.
 */
export function getStageLayoutRestoreKind({ targetType, presetKind }: StageTarget): RestoreKind | undefined {
  if (targetType === 'loading') return 'loading';
  return targetType === 'ending' || targetType === 'ending-default' || presetKind === 'ending' ? 'ending' : undefined;
}

/** Puts the default stickers in place of the stage's own. All else stays. */
function restoreStageToolbarLayout(
  stage: UniversalStageData,
  snapshot: PloqSnapshot,
  target: StageTarget,
  lookup: (key: string) => string,
): UniversalStageData {
  // The loading screen has its own restore function, which needs only the stage and the themes.
  // The steps after it deal with endings alone.
  const kind = getStageLayoutRestoreKind(target);
  if (kind === 'loading') return restoreLoadingScreenLayout(stage, snapshot.main.themes);
  // Only an 'ending' target refers to a scene in the project. A default ending or an ending preset
  // has none, so an empty object takes its place and the presentation is resolved without settings
  // of a scene.
  const scene = target.targetType === 'ending' ? findEndingScene(snapshot, target) : {};
  // If there is no default layout, or the scene isn't found in the snapshot, the stage comes back
  // unchanged.
  if (!kind || !scene) return stage;
  const { endingVariant: variant = 'failure' } = target;
  const presentation = resolveEndingSeedPresentation(snapshot, scene, variant);
  // Builds a complete seed stage but takes only its stickers. Spreading the old stage below keeps
  // its other fields as they were.
  const { entities } = buildEndingSeedStage(
    presentation,
    variant,
    resolveEndingCopy(copyVariantOf(variant), presentation, lookup),
  );
  return { ...stage, entities };
}

/** Clears or restores the layout. The caller is keyed by stage, so another stage closes the dialog. */
export function useStageViewEditorLayoutActions(target: StageTarget) {
  const { t } = useLanguage();
  const { snapshot, entities, presetEditReady, updateCurrentStage, setSelectedEntityId } = useStageSession();
  // Both the open state and the subject of the dialog: null means closed, any other value says
  // what is being confirmed.
  const [request, setRequest] = useState<'clear' | RestoreKind | null>(null);
  const restoreKind = getStageLayoutRestoreKind(target);
  // Truthy only when editing is ready, the stage has a default layout and the snapshot is loaded.
  // An 'ending' target must also have its scene, since otherwise the restore would change nothing
  // and still report success.
  const canRestore =
    presetEditReady && restoreKind && snapshot && (target.targetType !== 'ending' || findEndingScene(snapshot, target));

  // Runs the request that the dialog was opened for. If a restore is no longer possible by then,
  // it returns early without a notice, and the dialog stays open.
  function confirm(): void {
    if (request === 'clear') {
      updateCurrentStage((stage) => ({ ...stage, entities: [] }));
      notify('success', t('stage.action.clear_layout_success', '画面贴片已清空'));
    } else if (canRestore) {
      // Works on the stage that the updater passes in, not on a copy from this render. The key
      // doubles as the fallback text, so missing copy shows up as its key.
      updateCurrentStage((stage) => restoreStageToolbarLayout(stage, snapshot, target, (key) => t(key, key)));
      notify('success', t('stage.action.restore_layout_success', '已恢复默认排版'));
    } else return;
    // The selected sticker may just have been removed or replaced, so its id must not stay
    // selected.
    setSelectedEntityId(null);
    setRequest(null);
  }

  // An undefined handler tells the menu to leave the entry out. The loading screen can be restored
  // but not cleared.
  return {
    onClearStageLayout: presetEditReady && restoreKind !== 'loading' ? () => setRequest('clear') : undefined,
    onRestoreStageLayout: canRestore ? () => setRequest(restoreKind) : undefined,
    layoutDialog: request && (
      <ClearStageLayoutDialog
        kind={request}
        isPreset={target.targetType === 'preset'}
        count={entities.length}
        onConfirm={confirm}
        onCancel={() => setRequest(null)}
      />
    ),
  };
}

interface ClearStageLayoutDialogProps {
  kind: 'clear' | RestoreKind;
  /** Adds the note that edits of presets can't be undone. */
  isPreset: boolean;
  /**
   * The number of stickers on the stage, which only the text for clearing mentions.
   */
  count: number;
  onConfirm: () => void;
  onCancel: () => void;
}

function ClearStageLayoutDialog({ kind, isPreset, count, onConfirm, onCancel }: ClearStageLayoutDialogProps) {
  const { t } = useLanguage();
  const isClearing = kind === 'clear';
  // All three texts are built on each render and `kind` picks one. The keys must match the values
  // of `kind` exactly.
  const [title, message, detail] = {
    loading: [
      t('stage.action.restore_loading_title', '恢复默认启动页'),
      t('stage.action.restore_loading_message', '确定用默认排版替换当前启动页贴片吗？'),
      t(
        'stage.action.restore_loading_detail',
        '保留媒体设置、变量、设备视口及蓝图连线，恢复默认开始、授权及重试入口。',
      ),
    ],
    ending: [
      t('stage.action.restore_layout_title', '恢复默认结局排版'),
      t(
        'stage.action.restore_layout_message',
        '将替换当前结局画面的贴片，按当前主题恢复此结局类型的默认排版。确定恢复吗？',
      ),
      t(
        'stage.action.restore_layout_detail',
        '保留逻辑出口、局部变量、设备视口、蓝图连线及主题文案，不影响另一种结局排版。',
      ),
    ],
    clear: [
      t('stage.action.clear_dialog_title', '清空画面排版'),
      t(
        'stage.action.clear_dialog_message',
        '确定删除当前画面中的 {count} 个贴片与热区吗？此操作会清空可视画面内容。',
        { count },
      ),
      t('stage.action.clear_dialog_detail', '逻辑出口、局部变量及蓝图连线会保留。'),
    ],
  }[kind];
  // The focus starts on Cancel, so the stickers aren't replaced or removed by a key press meant
  // for the menu. Closing the window counts as cancelling.
  return (
    <DialogWindow
      title={title}
      width={380}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          <StudioButton autoFocus onClick={onCancel}>
            {t('common.cancel', '取消')}
          </StudioButton>
          <StudioButton variant={isClearing ? 'danger' : 'primary'} onClick={onConfirm}>
            {isClearing ? t('stage.action.clear_layout', '清空画面') : t('stage.action.restore_layout', '恢复默认排版')}
          </StudioButton>
        </>
      }
    >
      <div className="flex gap-3">
        {isClearing ? (
          <Trash2 size={18} className="mt-0.5 flex-none text-err" />
        ) : (
          <RotateCcw size={18} className="mt-0.5 flex-none text-accent" />
        )}
        <div className="grid gap-2">
          <p>{message}</p>
          <p className="hv-note">{detail}</p>
          {isPreset && <p className="hv-note">{presetUndoNote()}</p>}
        </div>
      </div>
    </DialogWindow>
  );
}
