/*
 * Draws the tool steps of one task as a block that folds: a header button that sums up the whole
 * task, and under it a list with a row per step. The header's icon and title are worked out from
 * the steps on each render; the only state is the fold and the `running` value it was last matched
 * to. A row with a checkpoint offers an undo button, which passes the message index and the step's
 * call ID to the caller. Once the step or its turn is reverted, a tag takes the button's place.
 */
import { Archive, Check, ChevronDown, CircleAlert, LoaderCircle } from 'lucide-react';
import { memo, useState } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AgentToolStep } from '../../conversations/records.ts';

interface StepsProps {
  steps: readonly AgentToolStep[];
  running: boolean;
  canRevert: boolean;
  isTurnReverted: boolean;
  /** The index of the message. */
  index: number;
  onRevertStep: (index: number, toolCallId: string) => void;
}

/**
 * Serves the header as well as the rows, so it needs an entry for each status a step can have. The
 * header's `status` takes its type from these keys.
 */
const ICONS = {
  running: <LoaderCircle className="animate-spin text-accent" />,
  confirm: <CircleAlert className="text-warn" />,
  error: <CircleAlert className="text-err" />,
  success: <Check className="text-ok" />,
};

/** Lists the steps of a task. Opens when a step runs, and never closes by itself. */
export const AgentToolStepsBlock = memo(function AgentToolStepsBlock(props: StepsProps) {
  const { steps, running, canRevert, isTurnReverted, index, onRevertStep } = props;
  const { t } = useLanguage();
  // Keeps the last seen `running` beside the fold, so that a change of the prop can be noticed
  // while rendering.
  const [state, setState] = useState({ running, open: running });
  // React renders again at once after this, and the stored value then equals the prop, which ends
  // the loop. A task that starts opens the block even if it was folded by hand; one that ends
  // leaves the fold as it was.
  if (state.running !== running) setState({ running, open: running || state.open });

  const operations = steps.filter(({ kind }) => kind !== 'compact');
  // The step named in the header: the first operation that runs or awaits a confirmation, else the
  // last operation, else the last step of whatever kind. It is undefined when there are no steps.
  const active =
    operations.find(({ status }) => status === 'running' || status === 'confirm') ?? operations.at(-1) ?? steps.at(-1);
  const has = (wanted: AgentToolStep['status']) => steps.some(({ status }) => status === wanted);
  // A confirmation outranks running, and running outranks an error. A failed step in a task that
  // still runs therefore shows the spinner, and the error icon appears in the header when
  // `running` ends.
  let status: keyof typeof ICONS = has('error') ? 'error' : 'success';
  if (has('confirm')) status = 'confirm';
  else if (running) status = 'running';
  const unnamed = status === 'confirm' ? t('agent.steps.risky', '高风险操作') : t('agent.steps.unknown', '操作中...');
  const progress = t(`agent.steps.${status}`, '', { name: active?.displayName || unnamed, count: operations.length });
  // If a compaction is the only step, its name is shown instead of "0 operations".
  const title = operations.length > 0 ? progress : active?.displayName;

  return (
    <div className="agent-steps">
      <button
        type="button"
        className="agent-fold"
        aria-expanded={state.open}
        onClick={() => setState({ running, open: !state.open })}
      >
        {ICONS[status]}
        <span className="flex-1 truncate">
          {title} {!running && !state.open && active?.summary && <small>({active.summary})</small>}
        </span>
        <ChevronDown className="agent-chevron" />
      </button>
      {state.open && (
        <ol>
          {steps.map((step) => (
            <li key={step.toolCallId}>
              {step.kind === 'compact' ? <Archive /> : ICONS[step.status]}
              <div>
                <span>
                  {step.displayName} <code>{step.name}</code>
                </span>
                {step.summary && step.summary !== step.error && <small>{step.summary}</small>}
                {step.error && <small className="is-error">{step.error}</small>}
              </div>
              {step.hasCheckpoint &&
                (step.reverted || isTurnReverted ? (
                  <span className="agent-tag">{t('agent.steps.undone', '已撤销')}</span>
                ) : (
                  <StudioButton
                    variant="ghost"
                    size="compact"
                    title={t('agent.steps.undo_tip', '撤销此步及之后的改动')}
                    disabled={!canRevert}
                    onClick={() => onRevertStep(index, step.toolCallId)}
                  >
                    {t('agent.steps.undo', '撤销此步')}
                  </StudioButton>
                ))}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
});
