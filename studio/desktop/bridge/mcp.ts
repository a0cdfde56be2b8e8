// Names, texts and times that the parts of the bridge for outside AI clients share.

export const MCP_SERVER_NAME = 'vantoro-studio';
/** The environment variable with the author's key, set in a client's configuration. */
export const CONNECTOR_KEY_VARIABLE = 'VANTORO_CONNECTOR_KEY';

/** How long a client's call waits for the author's answer. The bridge waits 60 s, so the client still gets a reply. */
export const AUTHOR_ANSWER_MS = 45_000;

/** Names the tool that a model should call next, and the one after that. */
// oxlint-disable-next-line unicorn/no-thenable -- clients read the field by this name, and it holds a text
export const twoSteps = (tool: string, then: string) => ({ tool, then });

export const NO_PROJECT = 'E_NO_ACTIVE_PROJECT：请先在 Studio 中打开一部作品';
export const OPEN_A_PROJECT = twoSteps('vantoro_projects_listRecent', 'vantoro_workspace_openProject');

/** The refusal of a request that needs a signed-in account. */
export const paidFeaturePayload = (
  feature: string,
  message = `功能 ${feature} 需要 Studio 账号登录；本地创作工具不受影响。`,
) => ({
  success: false,
  code: 'E_PAID_FEATURE_ACCOUNT_REQUIRED',
  category: 'paid_feature',
  feature,
  waitingFor: 'studio_login',
  retryable: true,
  message,
  nextAction: twoSteps('vantoro_auth_openLogin', 'vantoro_auth_waitForLogin'),
});
