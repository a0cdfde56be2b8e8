import { Archive, Check, ChevronDown, CircleAlert, LoaderCircle } from 'lucide-react';
import { memo, useState } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import type { AgentToolStep } from '../../conversations/index.ts';

interface StepsProps {
  steps: readonly AgentToolStep[];
  running: boolean;
  canRevert: boolean;
  isTurnReverted: boolean;
  /** Of the message. */
  index: number;
  onRevertStep: (index: number, toolCallId: string) => void;
}

const ICONS = {
  running: <LoaderCircle className="animate-spin text-accent" />,
  confirm: <CircleAlert className="text-warn" />,
  error: <CircleAlert className="text-err" />,
  success: <Check className="text-ok" />,
};

/** Opens when a step runs, and never closes by itself. */
export const AgentToolStepsBlock = memo(function AgentToolStepsBlock(props: StepsProps) {
  const { steps, running, canRevert, isTurnReverted, index, onRevertStep } = props;
  const [state, setState] = useState({ running, open: running });
  if (state.running !== running) setState({ running, open: running || state.open });

  const operations = steps.filter(({ kind }) => kind !== 'compact');
  const active =
    operations.find(({ status }) => status === 'running' || status === 'confirm') ?? operations.at(-1) ?? steps.at(-1);
  const has = (wanted: AgentToolStep['status']) => steps.some(({ status }) => status === wanted);
  let status: keyof typeof ICONS = has('error') ? 'error' : 'success';
  if (has('confirm')) status = 'confirm';
  else if (running) status = 'running';
  const progress = {
    confirm: `等待确认：${active?.displayName || '高风险操作'}`,
    running: `正在执行：${active?.displayName || '操作中...'}`,
    error: `已执行 ${operations.length} 个操作（部分失败）`,
    success: `已完成 ${operations.length} 个操作`,
  }[status];
  // A compaction alone would read as none done.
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
                  <span className="agent-tag">已撤销</span>
                ) : (
                  <StudioButton
                    variant="ghost"
                    size="compact"
                    title="撤销此步及之后的改动"
                    disabled={!canRevert}
                    onClick={() => onRevertStep(index, step.toolCallId)}
                  >
                    撤销此步
                  </StudioButton>
                ))}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
});
