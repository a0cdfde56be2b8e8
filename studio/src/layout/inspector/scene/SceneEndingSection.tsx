/*
 * Draws the card on which an author chooses a good or bad ending and decides between the scene's
 * own screen and the one shared by the work. It keeps no state: type and stages come in as props,
 * and each action leaves through a callback. The current type picks one entry of endingStage, and
 * whether that entry exists switches the status text and both buttons.
 */
import { Palette, Skull, Trophy } from 'lucide-react';
import type { EndingType, PloqScene } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';

export interface SceneEndingSectionProps {
  /**
   * Undefined is shown as a bad ending.
   */
  endingType: EndingType | undefined;
  /**
   * Holds a screen per ending type; a type without one uses the shared screen.
   */
  endingStage: PloqScene['endingStage'];
  /** The title of the next chapter. Only a good ending leads there. */
  nextChapter: string | undefined;
  onUpdateEndingType: (type: EndingType) => void;
  onOpenStageEditor: () => void;
  /**
   * Concerns only the screen of the type now shown.
   */
  onRestoreInherit: () => void;
  /** Opens the ending screens of the whole work. */
  onOpenDefaults: () => void;
}

/** The ending of a scene from which no connection leads on: good or bad, and with which screen. */
export function SceneEndingSection({
  endingType = 'failure',
  endingStage,
  nextChapter,
  onUpdateEndingType,
  onOpenStageEditor,
  onRestoreInherit,
  onOpenDefaults,
}: SceneEndingSectionProps) {
  const { t } = useLanguage();
  const victory = t('inspector.scene.victory_ending', '好结局');
  const failure = t('inspector.scene.failure_ending', '坏结局');
  const type = endingType === 'victory' ? victory : failure;
  // Looks at the current type alone. A scene with just a failure stage reads as inheriting once
  // the good ending is chosen, and its own stage shows again after switching back.
  const ownStage = endingStage?.[endingType];
  const Icon = endingType === 'victory' ? Trophy : Skull;
  // Without a following chapter the first status line is left out. A stage without entities still
  // counts as the scene's own, with 0 layers. The lower button either drops the scene's screen or,
  // when there is none to drop, leads to the shared one.
  return (
    <UnityComponent
      title={
        <span className="ending-title">
          <Icon size={13} aria-hidden />
          {t('inspector.scene.ending_component_title', '结局画面')}
        </span>
      }
      help={t('inspector.component_help.ending_stage', '设置该终局场景的结局类型，并可自定义完播定格后的画面排版。')}
      headerActions={
        <SegmentedControl<EndingType>
          options={[
            { value: 'victory', label: victory, icon: <Trophy /> },
            { value: 'failure', label: failure, icon: <Skull /> },
          ]}
          value={endingType}
          onChange={onUpdateEndingType}
        />
      }
    >
      {nextChapter && (
        <p className="prop-status">
          {endingType === 'victory'
            ? t('inspector.scene.ending_leads_on', '播完后可进入下一章「{chapter}」。', { chapter: nextChapter })
            : t('inspector.scene.ending_stops_here', '故事到此为止。选「好结局」才能进入下一章「{chapter}」。', {
                chapter: nextChapter,
              })}
        </p>
      )}
      <p className="prop-status">
        {ownStage
          ? t('inspector.scene.ending_status_custom', '本场景已自定义排版，不再使用全局{type}画面。', { type })
          : t('inspector.scene.ending_status_inherit', '正在使用全局{type}画面（标题、背景与按钮文字）。', { type })}
      </p>
      <StudioButton className="w-full" onClick={onOpenStageEditor}>
        <Palette />
        {ownStage
          ? t('inspector.scene.open_ending_stage_custom', '编辑本场景排版 (图层: {count})', {
              count: ownStage.entities?.length ?? 0,
            })
          : t('inspector.scene.open_ending_stage_default', '自定义本场景排版')}
      </StudioButton>
      {ownStage ? (
        <StudioButton variant="ghost" onClick={onRestoreInherit}>
          {t('inspector.scene.ending_restore_inherit', '恢复为全局结局画面')}
        </StudioButton>
      ) : (
        <StudioButton variant="ghost" onClick={onOpenDefaults}>
          {t('inspector.scene.ending_open_defaults', '修改全局结局画面')}
        </StudioButton>
      )}
    </UnityComponent>
  );
}
