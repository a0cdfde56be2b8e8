/*
 * Connects the open stage to the preset files: lists the presets that fit it, saves it as a new
 * one and inserts a chosen one. `asked` decides which dialog is drawn, and confirming it leads to
 * `saveAs` or to the session's `insertPreset`. A successful save raises `saveCount`, which makes
 * the effect read the list again. Results and failures reach the user as notices.
 */
import { useEffect, useRef, useState } from 'react';
import type { EndingType } from '#schema';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { notify } from '#studio/components/notice.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { stageKindOf } from '#studio/layout/stage-inspector/card/surroundings.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { findEndingScene } from '#studio/state/stages/endings.ts';
import { getStageSession, type StageSession, useStageSession } from '../session/session.ts';
import {
  listEndingPresets,
  listStagePresets,
  saveEndingPreset,
  saveStagePreset,
  type StagePresetEntry,
} from './presetFiles.ts';
import { SaveStagePresetDialog } from './SaveStagePresetDialog.tsx';

/** The ending that the stage belongs to; null for a stage that is no ending. */
const endingVariantOf = ({ context }: StageSession): EndingType | null =>
  stageKindOf(context) === 'ending' ? (context?.endingVariant ?? 'failure') : null;

const fail = (title: string, error: unknown) => notify('error', title, { description: errorText(error) });

/** The presets that fit the open stage, and saving and inserting them. The caller has to draw `dialogs`. */
export function useStagePresets() {
  const { t } = useLanguage();
  const stageKey = useStageSession((session) => session.stageKey);
  const projectRoot = useStageSession((session) => session.projectRoot);
  const variant = useStageSession(endingVariantOf);
  const [presets, setPresets] = useState<readonly StagePresetEntry[]>([]);
  const [saveCount, setSaveCount] = useState(0);
  // The value of `saveCount` at the last read. If the two differ, a save caused the new read:
  // after the first save they are 0 and 1, while a later change of stage finds 1 and 1.
  const listedSaves = useRef(0);
  /** The open dialog: it inserts `preset`, or without one, saves the stage as a new preset. */
  const [asked, setAsked] = useState<{ stageKey: string; preset?: StagePresetEntry } | null>(null);
  // Closes a dialog that was opened for another stage, so confirming it cannot save or insert into
  // the wrong one.
  if (asked && asked.stageKey !== stageKey) setAsked(null);

  // Reads the presets again for each stage, since the last stage may have been a preset that has changed.
  useEffect(() => {
    if (!projectRoot) return undefined;
    // Turns false at cleanup, so a slow answer for the previous stage neither replaces the newer
    // list nor shows an error.
    let isWanted = true;
    const isAfterSave = listedSaves.current !== saveCount;
    listedSaves.current = saveCount;
    // After a save, a failed read must not look like a failed save, so the message says that the
    // preset itself was stored.
    const failure = isAfterSave
      ? variant
        ? translate('stage.preset.ending_preset_saved', '结局预制件已保存，但列表刷新失败')
        : translate('stage.preset.preset_saved_but', '预制件已保存，但列表刷新失败')
      : translate('stage.preset.presets_cant_read', '读取画面预制件失败');
    (variant ? listEndingPresets(projectRoot, variant) : listStagePresets(projectRoot)).then(
      (listed) => isWanted && setPresets(listed),
      (error: unknown) => isWanted && fail(failure, error),
    );
    return () => void (isWanted = false);
  }, [projectRoot, variant, stageKey, saveCount]);

  // An open preset is written back at once. Any other stage needs an open project, and asks for a
  // name first.
  function savePreset(): void {
    const { isPresetEditing, savePresetEdits } = getStageSession();
    if (isPresetEditing) {
      savePresetEdits().then(
        () => notify('success', t('stage.preset.preset_saved', '预制件修改已保存')),
        (error: unknown) => fail(t('stage.preset.preset_couldnt_saved', '保存预制件失败'), error),
      );
    } else if (projectRoot) setAsked({ stageKey });
    else notify('error', t('stage.preset.no_work_open', '当前未打开有效工程，无法保存预制件'));
  }

  async function saveAs(name: string): Promise<void> {
    const { currentStage, context, snapshot } = getStageSession();
    if (!projectRoot || !context || !snapshot) return;
    const family = variant
      ? t('stage.preset.ending_preset', '结局预制件')
      : t('stage.preset.interaction_preset', '舞台交互预制件');
    try {
      // An ending preset can hold the stages for victory and failure together. What the scene has
      // stored is spread first, so the open stage replaces the stored one of its own variant.
      if (!variant) await saveStagePreset(projectRoot, name, currentStage);
      else
        await saveEndingPreset(projectRoot, name, {
          ...findEndingScene(snapshot, context)?.endingStage,
          [variant]: currentStage,
        });
    } catch (error) {
      // A failed write ends in a notice and a normal return, so the dialog stays open with the
      // typed name for another try.
      notify('error', t('stage.preset.not_saved', '保存{family}失败: {error}', { family, error: errorText(error) }));
      return;
    }
    setAsked(null);
    setSaveCount((count) => count + 1);
    notify('success', t('stage.preset.saved', '已成功保存为{family}: {name}', { family, name }));
  }

  const close = () => setAsked(null);
  const label = useStageSession(({ context }) => context?.targetLabel);
  // An empty label falls back to the general word too, so the suggested name does not begin with
  // the dot.
  const defaultName = variant
    ? t('stage.preset.ending_preset_2', '{label}·结局预制件', { label: label || t('stage.preset.scene', '场景') })
    : t('stage.preset.preset', '{label}·预制件', { label: label || t('stage.breadcrumb.interaction', '交互') });
  return {
    presets,
    savePreset,
    insertPreset: (preset: StagePresetEntry) => setAsked({ stageKey, preset }),
    dialogs: asked?.preset ? (
      <InsertPresetDialog preset={asked.preset} onClose={close} />
    ) : (
      asked && (
        <SaveStagePresetDialog
          defaultName={defaultName}
          isEnding={variant !== null}
          onConfirm={saveAs}
          onCancel={close}
        />
      )
    ),
  };
}

/**
 * A stored stage may lack a list or hold something else in its place, which counts as 0.
 */
const countOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);

/**
 * Shows how much the preset contains before it is inserted. The stage is passed on as it was read
 * from the file.
 */
function InsertPresetDialog({ preset: { name, stage }, onClose }: { preset: StagePresetEntry; onClose: () => void }) {
  const { t } = useLanguage();
  const insert = () => {
    // Closes first, so the dialog is gone whether the insertion succeeds or throws, and either way
    // a notice tells the result.
    onClose();
    try {
      getStageSession().insertPreset(stage);
      notify('success', t('stage.preset.inserted_preset', '已插入画面预制件「{name}」', { name }));
    } catch (error) {
      fail(t('stage.action.insert_failed', '插入预制件失败'), error);
    }
  };
  return (
    <ConfirmDialog
      open
      title={t('stage.action.insert_confirm_title', '确认插入预制件')}
      message={t('stage.action.insert_confirm_message', '预制件内容将追加到当前画面，不会覆盖已有内容。')}
      detail={t(
        'stage.action.insert_confirm_detail',
        '预制件「{name}」包含 {entities} 个贴片、{outputs} 个逻辑出口和 {variables} 个局部变量。',
        {
          name,
          entities: countOf(stage.entities),
          outputs: countOf(stage.outputs),
          variables: countOf(stage.localVariables),
        },
      )}
      confirmLabel={t('stage.action.insert_confirm_button', '插入')}
      onConfirm={insert}
      onCancel={onClose}
    />
  );
}
