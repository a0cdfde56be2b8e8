/*
 * Edits what a tap on a sticker does, in one of two forms picked by the kind of stage. On a start
 * screen the choice is wired through the boot helpers; elsewhere it is stored in the sticker's
 * `triggerBinding` as nothing, a story exit or a system action. Changes go out through the
 * `update` prop, except that a new exit is created and bound by the stage session in one call. A
 * binding may name an exit that no longer exists, so the controls show that case instead of hiding
 * it.
 */
import clsx from 'clsx';
import { GitBranch, Plus, Settings, Zap } from 'lucide-react';
import { useState } from 'react';
import type { StageEntity } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession } from '#studio/layout/stage/session/session.ts';
import type { StickerSectionProps } from '../card/edits.ts';
import { Note, optionsOf, Section, Select, SelectRow } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { bootActionOptions } from '../entities/bootActions.ts';
import { bootActionOf, wireBootAction } from './bootWiring.ts';

type Binding = StageEntity['triggerBinding'];

/**
 * `as const` keeps the values as literal types, so the picked one can index `firstBindings`.
 */
const modes = (t: TranslateFn) =>
  [
    { value: 'none', label: t('stage.behaviour.display_only', '纯展示') },
    { value: 'output', label: t('stage.behaviour.story_branch', '剧情分支'), icon: <GitBranch /> },
    { value: 'system', label: t('stage.behaviour.system_action', '系统功能'), icon: <Settings /> },
  ] as const;

const systemActions = (t: TranslateFn) =>
  optionsOf({
    retry: t('stage.behaviour.rewind', '时光折返 (重置本幕变量并重新走查)'),
    starmap: t('stage.behaviour.star_map', '微观星图 (弹出玩家故事线探索全景)'),
    restart: t('stage.behaviour.restart', '回到起点 (返回全剧开局序章)'),
  });

/** Edits what a tap on the sticker does. */
export function StageInspectorActionSection(props: StickerSectionProps) {
  // A start screen's sticker takes its action from `bootActionOf`, so the controls for
  // `triggerBinding` aren't shown there.
  return useCardSurroundings().stageKind === 'loading' ? (
    <StageBootActionControl {...props} />
  ) : (
    <TriggerSection {...props} />
  );
}

function TriggerSection({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  // `outputs` are the stage's own. The countdown's exit isn't among them, since no tap can take it.
  const { stageKind, outputs } = useCardSurroundings();
  // The defaults serve the display: a system binding without an action is shown as `retry`, but
  // nothing is stored until the user picks.
  const { mode, outputId = '', systemAction = 'retry' } = entity.triggerBinding;
  // Replaces the whole binding, so that no field of the former mode stays behind.
  const bind = (triggerBinding: Binding) => update({ triggerBinding });
  const branch = outputs.find(({ id }) => id === outputId);
  // With the exits `a` and `b`, a binding to `c` is stale. One without an exit is merely not
  // chosen yet, and `timeout` is left out because it gets a warning of its own.
  const isStale = !branch && outputId !== '' && outputId !== 'timeout';
  // What a mode starts with when it is picked. A story branch takes the stage's first exit if
  // there is one. Changing the mode and coming back therefore doesn't restore an earlier choice.
  const firstBindings: Record<Binding['mode'], Binding> = {
    none: { mode: 'none' },
    output: { mode: 'output', outputId: outputs[0]?.id ?? '' },
    system: { mode: 'system', systemAction: 'retry' },
  };
  // The short text in the section's heading. A branch that is missing or has no name falls back to
  // the general label.
  const status = {
    none: t('stage.behaviour.display_only', '纯展示'),
    output: branch?.name ? `➜ ${branch.name}` : t('stage.behaviour.branch', '分支跳转'),
    system: t('stage.behaviour.system_action', '系统功能'),
  };
  // An ending isn't offered the story branch and gets no choice of exits. A sticker there that
  // still has such a binding keeps its warnings, and picking another mode replaces it.
  return (
    <Section
      title={
        <>
          <Zap className={clsx('mr-1 inline size-3 align-[-1px]', mode === 'none' ? 'text-muted' : 'text-accent')} />
          {t('stage.inspector.group_interactive_action', '画面交互与触发动作')}
        </>
      }
      status={status[mode]}
      isActive={mode !== 'none'}
    >
      <PropertyRow label={t('stage.behaviour.click', '点击动作')}>
        <SegmentedControl
          options={modes(t).filter(({ value }) => value !== 'output' || stageKind !== 'ending')}
          value={mode}
          onChange={(next) => bind(firstBindings[next])}
        />
      </PropertyRow>
      {mode === 'output' && outputId === 'timeout' && (
        <Note tone="warning">
          {t(
            'stage.behaviour.bound_to_timeout',
            '当前贴片绑定了超时动作，点击会提前触发倒计时结算；请重新选择剧情分支。',
          )}
        </Note>
      )}
      {mode === 'output' && isStale && (
        <Note tone="warning">
          {t('stage.behaviour.exit_gone', '当前绑定的出口不存在或已被删除，请重新选择剧情分支。')}
        </Note>
      )}
      {mode === 'output' && stageKind !== 'ending' && <ExitChoice entity={entity} update={update} isStale={isStale} />}
      {mode === 'system' && (
        <>
          <SelectRow
            label={t('stage.behaviour.system_action_2', '系统动作')}
            value={systemAction}
            options={systemActions(t)}
            onChange={(next) => bind({ mode: 'system', systemAction: next })}
          />
          <Note tone="info">
            {t('stage.behaviour.system_action_hint', '适合结局卡上的“再试一次”按钮、或探索界面的“打开故事线”按钮。')}
          </Note>
        </>
      )}
    </Section>
  );
}

/**
 * Picks the exit that a tap takes, or makes a new one. The exits belong to the stage, so one made
 * here can be picked for its other stickers too.
 */
function ExitChoice({ entity, update, isStale }: StickerSectionProps & { isStale: boolean }) {
  const { t } = useLanguage();
  const { outputs } = useCardSurroundings();
  const [isNaming, setIsNaming] = useState(false);
  const [name, setName] = useState('');
  const { outputId = '' } = entity.triggerBinding;
  // Creates the exit and binds this sticker to it in one call. A blank name is replaced by a
  // numbered one: with two exits present, the new one gets the number 3.
  const create = () => {
    getStageSession().createAndBindOutput(
      entity.id,
      name.trim() || t('stage.behaviour.option', '选项_{n}', { n: outputs.length + 1 }),
    );
    // Clears the name as well as closing the field, so the next exit starts from an empty one.
    setName('');
    setIsNaming(false);
  };
  // The entry for a stage without exits appears only while there are none. A stale exit gets an
  // entry of its own, so that the select can show the current value and its id until the user
  // picks another.
  return (
    <>
      <PropertyRow label={t('stage.behaviour.target_branch', '目标分支')}>
        <Select
          ariaLabel={t('stage.behaviour.target_branch', '目标分支')}
          className={clsx(isStale && 'text-warn')}
          value={outputId}
          options={[
            ...(outputs.length === 0
              ? [{ value: '', label: t('stage.behaviour.no_exits_yet', '— 暂无出口，请点右侧新建 —') }]
              : []),
            ...(isStale
              ? [{ value: outputId, label: t('stage.behaviour.missing_exit', '[已失效出口] {outputId}', { outputId }) }]
              : []),
            ...outputs.map((output) => ({
              value: output.id,
              label: t('stage.behaviour.exit', '[本幕出口] {name}', {
                name: output.name || t('stage.behaviour.untitled_exit', '未命名出口'),
              }),
            })),
          ]}
          onChange={(id) => update({ triggerBinding: { mode: 'output', outputId: id } })}
        />
        <StudioButton
          size="compact"
          title={t('stage.behaviour.add_exit_stage', '新建一个本幕出口，并在蓝图长出连线桩')}
          onClick={() => setIsNaming(!isNaming)}
        >
          <Plus />
          {t('stage.behaviour.new', '新建')}
        </StudioButton>
      </PropertyRow>
      {isNaming && (
        <PropertyRow>
          <input
            autoFocus
            className="studio-input"
            aria-label={t('stage.behaviour.name_exit', '分支出口名称')}
            placeholder={t('stage.behaviour.name_exit_e', '输入分支出口名称 (如: 调查柜子)')}
            value={name}
            onChange={(event) => setName(event.target.value)}
            onKeyDown={(event) => {
              // Checked before both keys, since Enter and Escape also confirm and cancel the text
              // of an input method.
              if (isComposing(event)) return;
              if (event.key === 'Enter') create();
              // Closes the field but keeps the typed name, which is there again when the field is
              // reopened.
              if (event.key === 'Escape') setIsNaming(false);
            }}
          />
          <StudioButton size="compact" variant="primary" onClick={create}>
            {t('stage.behaviour.ok', '确定')}
          </StudioButton>
        </PropertyRow>
      )}
      <Note tone="info">
        {t('stage.behaviour.exit_hint', '玩家点击此贴片时，将沿蓝图对应的连线桩跳转至下一幕故事节点。')}
      </Note>
    </>
  );
}

/**
 * Puts the choice of no action before the boot actions and renames `id` to `value`, the shape that
 * the select expects.
 */
const bootOptions = (t: TranslateFn) =>
  [{ id: '', label: t('stage.behaviour.display_only', '纯展示') }, ...bootActionOptions(t)].map(({ id, label }) => ({
    value: id,
    label,
  }));

/**
 * The select shows the action that `bootActionOf` reads from the sticker. A pick passes `update` a
 * function, so that the wiring is applied to the latest sticker and not to the one last drawn.
 */
function StageBootActionControl({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  return (
    <Section title={t('stage.behaviour.start_screen_click', '启动画面点击动作')}>
      <SelectRow
        label={t('stage.behaviour.click', '点击动作')}
        ariaLabel={t('stage.behaviour.start_screen_click', '启动画面点击动作')}
        value={bootActionOf(entity)}
        options={bootOptions(t)}
        onChange={(action) => update((latest) => wireBootAction(latest, action))}
      />
      <Note>{t('stage.behaviour.boot_hint', '使用 vts.boot 宿主动作；试用不申请权限、不进入正式剧情。')}</Note>
    </Section>
  );
}
