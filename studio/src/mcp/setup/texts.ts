/** The texts that the author copies into an outside client, and the instructions beside them. */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { McpBridgeInfo } from '#studio/platform/desktopBridge.ts';
import { CONNECTOR_KEY_VARIABLE, MCP_SERVER_NAME } from '../../../desktop/bridge/mcp.ts';
import { MCP_SYSTEM_INSTRUCTION } from './instruction.ts';

/** Returns the configuration for an outside client. Without `info`, it contains a sample path. */
export function createMcpConfigJson(
  info: McpBridgeInfo | null,
  connectorKey?: string,
  { namesTransport = false } = {},
): string {
  // Spreading `false`, `undefined` or an empty string adds no field, so `type` and the key's
  // variable appear only when asked for. The key is spread after `launchEnv`, so it wins if both
  // set the same variable. With `info` null and no key, `env` is an empty object.
  const entry = {
    ...(namesTransport && { type: 'stdio' }),
    command: info?.launchCommand ?? 'node',
    args: [info?.serverScriptPath ?? '/path/to/vantoro-studio/dist/mcp/vantoro-mcp.mjs'],
    env: { ...info?.launchEnv, ...(connectorKey && { [CONNECTOR_KEY_VARIABLE]: connectorKey }) },
  };
  return JSON.stringify({ mcpServers: { [MCP_SERVER_NAME]: entry } }, null, 2);
}

/**
 * Joins the steps with line breaks, where each empty string becomes a blank line that sets off a
 * heading or the code block. `json` goes in unchanged, so a configuration made with a connector
 * key puts that key into the bundle too.
 */
export const buildWorkbuddyBundle = (json: string): string =>
  [
    '# Vantoro.AI Studio x WorkBuddy 连接器接入与任务指令',
    '',
    '### 步骤 1：连接器配置（仅首次需要）',
    '在 WorkBuddy 左侧边栏打开「专家·技能·连接器」，切到「连接器」页签，点击右上角「自定义连接器」，粘贴安装以下 JSON：',
    '```json',
    json,
    '```',
    '',
    '### 步骤 2：任务执行指令',
    '连接器就绪后（任务执行中如提示「连接器需要连接」，按引导完成授权即可自动继续），把下面这段发给 WorkBuddy 执行：',
    MCP_SYSTEM_INSTRUCTION,
  ].join('\n');

/**
 * The order is the order of work. The last step relies on the task instruction that
 * `buildWorkbuddyBundle` places after the configuration, so the two must change together.
 */
export const connectorSteps = (t: TranslateFn): string[] => [
  t('settings.mcp_config.workbuddy_step1', 'WorkBuddy 左侧边栏打开「专家·技能·连接器」，切到「连接器」页签'),
  t('settings.mcp_config.workbuddy_step2', '点击右上角「自定义连接器」，粘贴下方配置 JSON 完成安装'),
  t('settings.mcp_config.workbuddy_step3', '回到任务对话框粘贴接入包中的任务指令，即可实时操控当前作品'),
];

/**
 * The second step spells out the server name, whereas `createMcpConfigJson` takes it from
 * `MCP_SERVER_NAME`. Renaming the server therefore means editing this text and its translations as
 * well.
 */
export const qwenWorkSteps = (t: TranslateFn): string[] => [
  t('settings.mcp_config.qwenwork_step1', '打开千问办公「连接器」页面，点击「+ 添加 → 粘贴 JSON 配置」'),
  t('settings.mcp_config.qwenwork_step2', '粘贴下方配置并导入（服务器名称 vantoro-studio，无需鉴权）'),
  t('settings.mcp_config.qwenwork_step3', '回到对话框描述创作需求，即可调用本地创作工具（本地创作免登录）'),
];

/**
 * Commands with an argument go through `t`, because the placeholder in angle brackets is text to
 * translate; the audit command takes none and is a plain string. The part before the placeholder
 * is repeated in `example`, so a renamed command must be changed in both places and in the
 * translations.
 */
export const unifiedCommands = (t: TranslateFn) => [
  {
    command: t('settings.mcp_config.command_branch', '@vantoro:branch <分支目标>'),
    name: t('settings.mcp_config.command_branch_name', '批量分支生成 (Batch Story Branch)'),
    description: t(
      'settings.mcp_config.command_branch_line',
      '直接调用蓝图工具批量生成故事分支（创建多场景、连线拓扑并落盘），无需经过内部智能体。',
    ),
    example: t(
      'settings.mcp_config.command_branch_example',
      '@vantoro:branch 在第1章末尾创建3个分支结局，起点为最后一个场景',
    ),
  },
  {
    command: t('settings.mcp_config.command_stage', '@vantoro:stage <贴片配置>'),
    name: t('settings.mcp_config.command_stage_name', '舞台视效与异形贴片 (Stage & Polygon)'),
    description: t(
      'settings.mcp_config.command_stage_line',
      '在交互节点或结局场景中编排按钮、图片、Lottie、PAG或多边形手势约束贴片。',
    ),
    example: t(
      'settings.mcp_config.command_stage_example',
      '@vantoro:stage 在节点 inter_01 上添加一个多边形异形手势贴片',
    ),
  },
  {
    command: t('settings.mcp_config.command_timeline', '@vantoro:timeline <打点设定>'),
    name: t('settings.mcp_config.command_timeline_name', '时间轴交互打点 (Timeline Handles)'),
    description: t(
      'settings.mcp_config.command_timeline_line',
      '在场景视频的指定秒位挂载交互打点，设置待机循环片段时长与音量。',
    ),
    example: t(
      'settings.mcp_config.command_timeline_example',
      '@vantoro:timeline 为场景 scene_02 在第 12.5 秒添加交互打点，待机切片 3 秒',
    ),
  },
  {
    command: t('settings.mcp_config.command_voice', '@vantoro:voice <意图参数>'),
    name: t('settings.mcp_config.command_voice_name', '语音意图识别 (Voice Intent)'),
    description: t('settings.mcp_config.command_voice_line', '配置 Qwen-Omni 语音识别控件、冻结模式及意图选项词典。'),
    example: t(
      'settings.mcp_config.command_voice_example',
      '@vantoro:voice 为交互节点 inter_02 开启语音识别控件，对齐右下角',
    ),
  },
  {
    command: '@vantoro:audit',
    name: t('settings.mcp_config.command_audit_name', '全案拓扑体检 (Project Audit)'),
    description: t(
      'settings.mcp_config.command_audit_line',
      '对整部作品进行合规与完备性全量体检（连通性、未绑定素材、非法变量）。',
    ),
    example: t('settings.mcp_config.command_audit_example', '@vantoro:audit 检查当前工程连通性与孤儿素材'),
  },
];
