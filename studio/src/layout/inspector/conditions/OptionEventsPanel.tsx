/*
 * Shows a branch's conditions and effects as toolbar buttons with one-line summaries, and swaps a
 * summary for its editor when that list is opened. The parent owns whether the panel is expanded,
 * while the panel remembers which list was last open, so at most one editor is shown. Edits leave
 * through the events prop, addressed by the option's id. The lists come back in as props, and the
 * summaries are worded from them and the targets on each render.
 */
import { Filter, Layers, type LucideIcon, WandSparkles } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { PloqCondition, PloqVariableEffect } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { OptionConditionEditor } from './OptionConditionEditor.tsx';
import { OptionEffectEditor } from './OptionEffectEditor.tsx';
import type { OptionEvents } from './optionEvents.ts';
import { describeCondition, describeEffect } from './summaries.ts';
import type { BranchTargets } from './targets.ts';

/**
 * The expanded state is controlled: onToggleExpanded only asks the parent to flip it, and the
 * panel changes when isExpanded comes back changed.
 */
export interface OptionEventsPanelProps {
  optionId: string;
  isExpanded: boolean;
  onToggleExpanded: () => void;
  conditions: PloqCondition[];
  effects: PloqVariableEffect[];
  targets: BranchTargets;
  /**
   * Each half goes to the editor of its own list, together with optionId.
   */
  events: OptionEvents;
  /** Further controls of the toolbar. */
  additionalActions?: ReactNode;
  /**
   * Without it the button for the stage editor isn't rendered.
   */
  onOpenStageEditor?: (() => void) | undefined;
}

type Section = 'conditions' | 'effects';

/** The conditions and effects of one branch, summarised in words. When expanded, one of the two lists can be edited. */
export function OptionEventsPanel({
  optionId,
  isExpanded,
  onToggleExpanded,
  conditions,
  effects,
  targets,
  events,
  additionalActions,
  onOpenStageEditor,
}: OptionEventsPanelProps) {
  const { t } = useLanguage();
  const [lastSection, setLastSection] = useState<Section>('conditions');
  // Derived rather than stored, so it can't disagree with isExpanded. If the parent expands the
  // panel by itself, the list opened last appears, or the conditions at first.
  const openSection = isExpanded ? lastSection : null;
  const toggle = (section: Section) => {
    // Flips the expansion only when the panel is closed or the open list's own button is clicked.
    // With conditions open, a click on effects just switches lists; a second click on effects
    // collapses the panel.
    if (!isExpanded || lastSection === section) onToggleExpanded();
    setLastSection(section);
  };
  // Links a button's aria-controls to the region it opens. The option's id keeps the ids of
  // several branches on one page apart.
  const regionId = (section: Section) => `branch-${section}-${optionId}`;
  // The visible text can be shorter than the label: an empty condition list shows the section
  // title, while its label and tooltip say that a condition can be added.
  const sectionButton = (section: Section, Icon: LucideIcon, text: string, label: string, title: string) => (
    <StudioButton
      variant="ghost"
      size="compact"
      aria-label={label}
      aria-expanded={openSection === section}
      aria-controls={regionId(section)}
      title={title}
      onClick={() => toggle(section)}
    >
      <Icon />
      {text}
    </StudioButton>
  );

  const conditionCount = t('inspector.interaction.cond_count_aria', '条件 {n}', { n: conditions.length });
  const conditionTitle = t('inspector.interaction.cond_section_title', '条件');
  const addCondition = t('inspector.interaction.add_cond_btn', '添加条件');
  const effectCount = t('inspector.interaction.eff_count_aria', '效果 {n}', { n: effects.length });
  const afterPick = t('inspector.interaction.eff_after_pick', '选择后效果');
  return (
    <div className="option-events">
      <div className="option-events-bar">
        {conditions.length > 0
          ? sectionButton(
              'conditions',
              Filter,
              conditionCount,
              conditionCount,
              t('inspector.interaction.cond_edit_title', '编辑 {n} 条条件', { n: conditions.length }),
            )
          : sectionButton('conditions', Filter, conditionTitle, addCondition, addCondition)}
        {effects.length > 0
          ? sectionButton('effects', WandSparkles, effectCount, effectCount, afterPick)
          : sectionButton(
              'effects',
              WandSparkles,
              t('inspector.interaction.eff_section_title', '效果'),
              afterPick,
              afterPick,
            )}
        {onOpenStageEditor && (
          <StudioButton
            variant="ghost"
            size="compact"
            title={t('inspector.interaction.open_stage_editor_tooltip', '进入画面编排编辑关联按钮贴片与交互热区')}
            onClick={onOpenStageEditor}
          >
            <Layers />
            {t('inspector.interaction.enter_stage_editor', '进入画面排版')}
          </StudioButton>
        )}
        {additionalActions}
      </div>
      {conditions.length > 0 && openSection !== 'conditions' && (
        <Summary
          lead={conditions.length > 1 ? t('inspector.interaction.cond_and_label', '全部满足') : conditionTitle}
          text={conditions
            .map((condition) => describeCondition(condition, targets, t))
            .join(t('inspector.interaction.summary_and_sep', ' 且 '))}
        />
      )}
      {effects.length > 0 && openSection !== 'effects' && (
        <Summary
          lead={t('inspector.interaction.summary_after_pick', '选择后')}
          text={effects
            .map((effect) => describeEffect(effect, targets, t))
            .join(t('inspector.interaction.summary_eff_sep', '；'))}
        />
      )}
      {openSection === 'conditions' && (
        <div id={regionId('conditions')}>
          <OptionConditionEditor {...targets} optionId={optionId} conditions={conditions} edits={events.conditions} />
        </div>
      )}
      {openSection === 'effects' && (
        <div id={regionId('effects')}>
          <OptionEffectEditor {...targets} optionId={optionId} effects={effects} edits={events.effects} />
        </div>
      )}
    </div>
  );
}

/**
 * The tooltip repeats the joined text without the lead.
 */
function Summary({ lead, text }: { lead: string; text: string }) {
  return (
    <p className="event-summary" title={text}>
      <span>{lead}</span> {text}
    </p>
  );
}
