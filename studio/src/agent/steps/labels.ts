/** The words in which the author reads what a tool was asked and what it did. */
import { isPlainObject } from '#schema';
import { clipOptional } from './trace.ts';

type Fields = Record<string, unknown>;
/** Undefined when the result lacks what the summary needs. */
type Summarize = (fields: Fields, result: unknown) => string | undefined | false;

const HIDDEN_ARG_KEYS = ['content', 'text', 'source', 'code', 'body'];
const MAX_VALUE_LEN = 72;

const fieldsOf = (value: unknown): Fields => (isPlainObject(value) ? value : {});
const count = (value: unknown) => (Array.isArray(value) ? value.length : 0);
const said = (value: unknown) => (['string', 'number', 'boolean'].includes(typeof value) ? String(value).trim() : '');
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(said).filter(Boolean) : []);
const when = (condition: unknown, text: string) => (condition ? text : '');
const labelOf = (node: unknown) => said(fieldsOf(node).label);

/** Fills a text whose braces name fields of the result; the first of them must be there. */
const filled =
  (text: string): Summarize =>
  (fields) =>
    Boolean(fields[/\{(\w+)\}/.exec(text)![1]!]) &&
    text.replace(/\{(\w+)\}/g, (_, key: string) =>
      Array.isArray(fields[key]) ? `${count(fields[key])}` : said(fields[key] ?? 0),
    );
const listed =
  (text: string): Summarize =>
  (_, result) =>
    Array.isArray(result) && text.replace('{n}', `${result.length}`);
const cleaned = (r: Fields) =>
  `已删除，级联清理 ${said(r.cleanedConditionsCount ?? 0)} 处条件 / ${said(r.cleanedEffectsCount ?? 0)} 处效果`;

function summarizeCommand({ argv, sandboxed, timedOut, ok }: Fields): string {
  const command = listOf(argv).join(' ');
  const outcome = timedOut ? '超时' : when(typeof ok === 'boolean', ok ? '完成' : '失败');
  if (!command) return `命令${outcome || '执行中'}`;
  return command + when(outcome, ` ${outcome}（${sandboxed === true ? '系统沙盒' : '无 OS 沙盒'}）`);
}

const describeChapter: Summarize = (r) =>
  when(
    r.label,
    `已加载【${said(r.title) || labelOf(r)}】开始=${labelOf(r.entryScene) || '未标记'} · 建议挂载=${labelOf(r.suggestedConnectFrom) || '需指定'} (${count(r.scenes)} 场景, ${count(r.connections)} 连线)`,
  );
const describeDocument: Summarize = (r) =>
  when(
    r.path,
    `已读取 ${said(r.path)}${when(r.isDocx, ' (Word .docx 提取纯文本)')}${when(r.totalWordCount, ` · 共 ${said(r.totalWordCount)} 字`)}`,
  );
const describeVideo: Summarize = (r) =>
  when(
    r.text,
    `已得到视频描述${when(r.modelKey, ` · ${said(r.modelKey)}`)}${when(r.usedFallback, '（当前模型不支持视频，已回退）')}`,
  );
const describeInteraction: Summarize = ({ interaction }) =>
  when(
    labelOf(interaction),
    `已创建交互【${labelOf(interaction)}】(${count(fieldsOf(fieldsOf(interaction).stage).outputs)} 个分支)`,
  );

// prettier-ignore
const ACTIONS = new Map(Object.entries<[displayName: string, summarize: Summarize, otherwise?: string]>({
  docs_listDocuments: ['扫描剧本文档库', listed('已发现 {n} 份策划案与剧本文档'), '扫描完成'],
  docs_readDocument: ['读取剧本文档', describeDocument, '读取完成'],
  docs_readDocumentRange: ['分页精读长篇剧本', filled('精读第 {startLine}~{endLine} 行 (全文共 {totalLines} 行)'), '精读完成'],
  docs_searchScript: ['检索剧本台词与情节', ({ totalMatches: n }) => typeof n === 'number' && `找到 ${n} 处相关剧本剧情`, '搜索完成'],
  docs_extractOutline: ['提取剧本大纲结构', (r) => when(count(r.headings), `提取出 ${count(r.headings)} 个大纲标题`), '大纲提取完成'],
  docs_updateDocument: ['更新剧本文档', filled('已写入 {path}'), '更新完成'],
  assets_listMediaAssets: ['扫描媒体素材库', listed('找到 {n} 个音视频素材'), '扫描完成'],
  assets_findReferencedAssets: ['分析素材引用状态', listed('全工程统计到 {n} 项素材引用'), '分析完成'],
  assets_findOrphanAssets: ['诊断未引用素材', listed('发现 {n} 个孤儿素材'), '诊断完成'],
  assets_resolveLocalUrl: ['解析素材本地预览 URL', (r) => when(r.url, '安全协议 URL 已就绪'), '解析完成'],
  assets_analyzeVideo: ['理解工程视频', describeVideo, '视频理解完成'],
  graph_listChapters: ['查阅作品全部章节', filled('共 {chapters} 个章节'), '章节查阅完成'],
  graph_getChapter: ['读取章节蓝图拓扑', describeChapter, '读取完成'],
  graph_getNode: ['读取蓝图节点详情', filled('节点【{label}】'), '读取完成'],
  graph_createScene: ['创建场景节点', ({ scene }) => when(labelOf(scene), `已创建场景【${labelOf(scene)}】`), '创建完成'],
  graph_createInteraction: ['创建交互选择节点', describeInteraction, '创建完成'],
  graph_connectNodes: ['建立蓝图连线', () => '节点间连线连接成功'],
  graph_updateNode: ['修改节点属性', (r) => when(count(r.changedFields), `已更新属性: ${listOf(r.changedFields).join(', ')}`), '修改完成'],
  graph_deleteNodes: ['删除蓝图节点', filled('已删除 {deletedNodeIds} 个节点并清理连线'), '删除完成'],
  graph_batchCreateStoryBranch: ['批量构建故事分支', filled('已原子创建 {createdSceneIds} 个场景并自动完成全链路连线'), '分支构建完成'],
  variables_listAll: ['读取全局变量与道具', filled('包含 {variables} 个变量, {items} 个道具'), '读取完成'],
  variables_createVariable: ['新建全局变量', (r) => when(r.key, `变量「${said(r.displayName || r.key)}」已创建`), '创建成功'],
  variables_deleteVariable: ['删除全局变量', (r) => when(r.deletedKey, `变量「${said(r.displayName || r.deletedKey)}」${cleaned(r)}`), '删除成功'],
  variables_deleteItem: ['删除道具/线索', (r) => when(r.deletedId, `道具「${said(r.name || r.deletedId)}」${cleaned(r)}`), '删除成功'],
  variables_validateExpression: ['校验条件逻辑表达式', (r) => (r.valid ? '表达式语法合法' : said(r.error)), '校验完成'],
  variables_findUsages: ['反查变量引用位置', listed('找到 {n} 处引用节点'), '反查完成'],
  fs_listTree: ['浏览工程文件目录树', () => '目录扫描完成'],
  fs_readTextFile: ['读取工程代码文件', filled('已读取 {relativePath}'), '读取完成'],
  fs_writeTextFile: ['编写/更新工程代码', filled('已写入 {relativePath}'), '保存成功'],
  fs_searchCode: ['全文搜索代码文本', listed('找到 {n} 处匹配代码'), '搜索完成'],
  extensions_listDev: ['扫描开发中扩展', listed('发现 {n} 个开发中扩展'), '扫描完成'],
  extensions_createDev: ['脚手架创建扩展', filled('已在 extensions-dev/{folderSlug} 生成插件骨架'), '创建成功'],
  extensions_readFile: ['读取扩展源码文件', filled('已读取 {relativePath}'), '读取完成'],
  extensions_writeFile: ['编写扩展源码', filled('已更新 {relativePath}'), '保存成功'],
  extensions_compile: ['编译并加载扩展', filled('已加载 {extensionId}'), '编译完成'],
  extensions_getSdkDocs: ['查阅扩展 SDK 参考', () => '查阅完成'],
  extensions_getComponentSpecs: ['查阅扩展组件契约', () => '查阅完成'],
  extensions_listOfficial: ['查阅内置扩展目录', () => '查阅完成'],
  extensions_getRuntimeStatus: ['查看扩展挂载状态', () => '读取完成'],
  extensions_configureRuntime: ['挂载扩展视图', () => '挂载已保存'],
  extensions_setViewConfig: ['修改扩展视图配置', () => '配置已保存'],
  extensions_setRuntimeEnabled: ['启用/停用运行扩展', () => '修改完成'],
  extensions_removeRuntime: ['从作品中移除扩展', () => '移除完成'],
  debug_openExtension: ['获取扩展调试台地址', () => '地址已就绪'],
  preview_openExtension: ['预览扩展视图', filled('已打开 {extensionId} 的视图 {viewId}'), '已打开'],
  preview_mountModule: ['在预览中打开模块', () => '已打开'],
  preview_patchStory: ['刷新预览', () => '刷新完成'],
  preview_capture: ['读取预览结构', () => '读取完成'],
  preview_captureScreenshot: ['查看预览截图', () => '截图完成'],
  preview_getDiagnostics: ['读取预览诊断', () => '读取完成'],
  fs_deletePath: ['删除工程文件', () => '删除完成'],
  exec_runCommand: ['运行工程命令', summarizeCommand],
  help_listOfficialDocs: ['查阅官方手册目录', listed('共 {n} 篇官方手册'), '查阅完成'],
  help_readOfficialDoc: ['调阅官方权威设计手册', filled('已研读《{title}》'), '阅读完成'],
  help_searchOfficialDocs: ['检索官方手册知识点', listed('检索到 {n} 篇相关规范'), '检索完成'],
}));

const CATEGORY_LABELS = Object.entries({
  docs_: '剧本操作',
  graph_: '蓝图编排',
  assets_: '素材管理',
  variables_: '数值状态',
  fs_: '文件系统',
  exec_: '工程命令',
  extensions_: '扩展开发',
  preview_: '皮肤预览',
  help_: '官方手册',
});

function getToolFriendlyName(name: string): string {
  const [prefix, label] = CATEGORY_LABELS.find(([start]) => name.startsWith(start)) ?? [];
  return prefix ? `${label}: ${name.slice(prefix.length)}` : name.replaceAll('_', ' ');
}

export const readToolError = (result: unknown): string =>
  said(isPlainObject(result) ? (result.error ?? result.message) : result) || '操作执行失败';

export function getToolActionMeta(
  name: string,
  result?: unknown,
  failed = false,
): { displayName: string; summary?: string } {
  if (failed) return { displayName: getToolFriendlyName(name), summary: readToolError(result) };
  const [displayName, summarize, otherwise] = ACTIONS.get(name) ?? [];
  if (displayName) return { displayName, summary: summarize?.(fieldsOf(result), result) || otherwise };
  return { displayName: getToolFriendlyName(name), summary: typeof result === 'string' ? result : undefined };
}

const summarizeWriteTarget = (target: string, content: unknown) =>
  typeof content === 'string' && content ? `${target} · ${content.split('\n').length} 行` : target;

export function summarizeConfirmArgs(name: string, args: Fields): string {
  const slug = said(args.folderSlug);
  const folder = when(slug, `extensions-dev/${slug}`);
  switch (name) {
    case 'graph_deleteNodes': {
      const ids = listOf(args.nodeIds);
      const chapter = typeof args.chapterIndex === 'number' ? `第 ${args.chapterIndex + 1} 章` : '当前章节';
      return (
        chapter + when(ids.length, ` · ${ids.slice(0, 4).join(', ')}`) + when(ids.length > 4, ` 等 ${ids.length} 个`)
      );
    }
    case 'fs_writeTextFile':
      return summarizeWriteTarget(said(args.relativePath) || '工程文件', args.content);
    case 'fs_deletePath':
      return said(args.relativePath) || '工程文件';
    case 'extensions_writeFile':
      return summarizeWriteTarget([folder, said(args.fileName)].filter(Boolean).join('/') || '扩展源码', args.content);
    case 'extensions_createDev':
      return said(args.name) ? said(args.name) + when(slug, `（${slug}）`) : slug || '新建扩展';
    case 'extensions_compile':
      return folder || '开发中扩展';
    case 'preview_openExtension':
      return [said(args.extensionId), said(args.viewId)].filter(Boolean).join(' · ');
    case 'exec_runCommand':
      return (listOf(args.argv).join(' ') || '命令') + when(said(args.cwdRelative), ` · ${said(args.cwdRelative)}`);
    default:
      return fallbackArgSummary(args);
  }
}

const fallbackArgSummary = (args: Fields) =>
  Object.entries(args)
    .filter(([key]) => !HIDDEN_ARG_KEYS.includes(key))
    .flatMap(([key, value]) => {
      const text = clipOptional(said(value) || listOf(value).join(', '), MAX_VALUE_LEN);
      return text ? [`${key}=${text}`] : [];
    })
    .slice(0, 3)
    .join(' · ');
