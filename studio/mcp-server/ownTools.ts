// The tools about the studio itself, each one route of the bridge. They are listed also while no studio runs.
import type { Tool } from '@modelcontextprotocol/sdk/types.js';

/**
 * A tool as the protocol lists it, together with the route that answers it.
 */
export interface OwnTool extends Tool {
  /**
   * Begins with a slash, as addressOf in studio.ts puts a path straight after the port.
   */
  path: string;
}

/** Below the 60 seconds after which clients give up. */
export const LOGIN_WAIT_MS = 50_000;
/**
 * A constant, because the description of vantoro_auth_openLogin names this tool as the next step
 * and must stay in line with it.
 */
export const WAIT_FOR_LOGIN = 'vantoro_auth_waitForLogin';

/**
 * Shared by the tools that take no arguments. `as const` keeps the type at the literal 'object',
 * which Tool demands.
 */
const NO_INPUT = { type: 'object', properties: {} } as const;

/**
 * The descriptions tell the client in which order to call, and some spell out another tool's name,
 * as projectRoot does with vantoro_projects_listRecent, so renaming a tool means searching these
 * texts too. The default login wait of 50 seconds ends before CALL_TIMEOUT_MS, at 57, so the
 * answer with timedOut can still arrive.
 */
export const OWN_TOOLS: OwnTool[] = [
  {
    name: 'vantoro_studio_getStatus',
    path: '/api/status',
    description: '读取 Studio 的状态：是否登录、当前打开的作品，以及下一步该调用的工具。开始任务前先调用。',
    inputSchema: NO_INPUT,
  },
  {
    name: 'vantoro_projects_listRecent',
    path: '/api/projects/list',
    description: '列出最近打开过的作品（path、title、lastOpenedAt），最新的在前。',
    inputSchema: NO_INPUT,
  },
  {
    name: 'vantoro_workspace_openProject',
    path: '/api/projects/open',
    description: '在 Studio 当前窗口打开一部作品；原先打开的作品会先保存。领域工具都作用于当前打开的作品。',
    inputSchema: {
      type: 'object',
      properties: {
        projectRoot: { type: 'string', description: '作品文件夹的绝对路径，即 vantoro_projects_listRecent 的 path' },
        title: { type: 'string', description: '在最近作品列表中显示的标题；省略则用作品自己的' },
      },
      required: ['projectRoot'],
    },
  },
  {
    name: 'vantoro_workspace_createProject',
    path: '/api/projects/create',
    description: '在草稿目录新建一部作品并在 Studio 当前窗口打开；原先打开的作品会先保存。',
    inputSchema: { type: 'object', properties: { title: { type: 'string', description: '作品标题' } } },
  },
  {
    name: 'vantoro_workspace_getProjectState',
    path: '/api/project/state',
    description: '读取当前作品的概况：目录、章节数、当前章节及其场景、交互与连线数量、全局变量数量。',
    inputSchema: NO_INPUT,
  },
  {
    name: 'vantoro_auth_openLogin',
    path: '/api/auth/open-login',
    description: `在 Studio 中打开登录窗口，由用户本人登录，随后调用 ${WAIT_FOR_LOGIN}。只有付费 AI 能力需要登录，本地创作不需要。`,
    inputSchema: NO_INPUT,
  },
  {
    name: WAIT_FOR_LOGIN,
    path: '/api/auth/wait-login',
    description: '等待用户在 Studio 中完成登录；返回 timedOut 为 true 时可以再次调用。',
    inputSchema: {
      type: 'object',
      properties: {
        timeoutMs: {
          type: 'number',
          minimum: 1000,
          maximum: 120_000,
          description: `最长等待毫秒数，默认 ${LOGIN_WAIT_MS}`,
        },
      },
    },
  },
];
