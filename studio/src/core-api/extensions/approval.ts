/** Asks the author to allow an outside client's operation on extensions. */
import { getExtensionMutationTrust, setExtensionMutationTrust } from '#studio/extensibility/mutationTrust.ts';
import { translate } from '#studio/i18n/language.tsx';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { askAuthor } from '../askAuthor.ts';

const APPROVAL_TRUST_HINT =
  '「始终允许（完全授权）」后，本次通过且后续外部 Agent 扩展写操作不再逐次确认；可随时在「设置 · 外部智能体 (MCP)」切回每次确认以撤销。';

const isOutsideClient = ({ caller }: StudioExecutionContext): boolean => caller.id === 'mcp-external';

export async function approveExternalExtensionMutation(
  context: StudioExecutionContext,
  message: string,
  detail: string,
  danger = false,
): Promise<void> {
  if (!isOutsideClient(context)) return;
  const { bundleId } = context.getSnapshot().main.meta;
  if (getExtensionMutationTrust() !== 'trusted' && !(await isAllowed({ message, detail, danger }))) {
    throw new StudioApiError('EXTENSION_APPROVAL_REQUIRED', '外部 Agent 扩展操作已取消或确认超时，未执行');
  }
  if (!isStillOpen(context, bundleId)) {
    throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '确认期间作品已切换，未执行扩展操作');
  }
}

function isStillOpen({ getSnapshot }: StudioExecutionContext, bundleId: string): boolean {
  try {
    return getSnapshot().main.meta.bundleId === bundleId;
  } catch {
    // `getSnapshot` throws because the work was closed.
    return false;
  }
}

const isAllowed = (question: { message: string; detail: string; danger: boolean }): Promise<boolean> =>
  askAuthor({
    ...question,
    title: translate('settings.mcp.approval_title', '外部 Agent 扩展操作确认'),
    note: translate('settings.mcp.approval_note', APPROVAL_TRUST_HINT),
    confirmLabel: translate('settings.mcp.approval_once', '允许本次操作'),
    alwaysAllowLabel: translate('settings.mcp.approval_always', '始终允许（完全授权）'),
    cancelLabel: translate('common.cancel', '取消'),
    onAlwaysAllow: () => setExtensionMutationTrust('trusted'),
  });
