/** Lists, creates, reads and writes the folders of extensions under development. */
import { VTS_ENGINE_VERSION } from '#schema';
import { EDITOR_ENTRY, firstFilesOf, getDevExtensionTemplate } from '#studio/extensibility/lifecycle/creating.ts';
import { parseManifestObject } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { EXTENSIONS_DEV_DIR } from '#studio/extensibility/workspace/devState.ts';
import { type ExtensionManifest, MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { normalizeRuntimePath } from '#studio/state/files/runtimeManifest.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { changeSources, ensureTaskCodeCheckpoint } from '../code-files/checkpoints.ts';
import { readTextFile, writeTextFile } from '../code-files/codeFiles.ts';
import { noteReading } from '../readings.ts';

/** Lists the extensions under development. Never rejects: after an error, it gives those that were read before. */
export async function listDevExtensions({ fs, log }: StudioExecutionContext) {
  const entries = [];
  try {
    for (const { name: folderSlug, isDirectory } of await fs.listDirectory(EXTENSIONS_DEV_DIR)) {
      if (!isDirectory || folderSlug.startsWith('.')) continue;
      const relativePath = `${EXTENSIONS_DEV_DIR}/${folderSlug}`;
      const files = (await fs.listDirectory(relativePath)).map(({ name }) => name);
      const manifest = parseManifestObject(await fs.readTextFileIfExists(`${relativePath}/${MANIFEST_FILE}`));
      entries.push({ folderSlug, relativePath, ...(manifest && { manifest }), files });
    }
  } catch (error) {
    log('warn', '扫描开发中扩展时出错', error);
  }
  return entries;
}

function extensionFilePath(folderSlug: string, fileName: string): string {
  if (!/^[\w.-]+$/.test(folderSlug) || folderSlug.includes('..')) {
    throw new StudioApiError('INVALID_SLUG', '扩展文件夹名称不合法');
  }
  return `${EXTENSIONS_DEV_DIR}/${folderSlug}/${normalizeRuntimePath(fileName)}`;
}

export async function readExtensionFile(
  folderSlug: string,
  fileName: string,
  context: StudioExecutionContext,
  startLine: number,
) {
  const { relativePath, content } = await readTextFile(extensionFilePath(folderSlug, fileName), context, startLine);
  return { relativePath, content };
}

export async function writeExtensionFile(
  folderSlug: string,
  fileName: string,
  text: string,
  context: StudioExecutionContext,
) {
  const { success, relativePath } = await writeTextFile(extensionFilePath(folderSlug, fileName), text, context);
  return { success, relativePath };
}

interface NewExtension {
  folderSlug: string;
  name: string;
  description?: string | undefined;
  templateType: string;
}

/** Creates an extension from a template. Files that are already in its folder stay as they are. */
export async function createDevExtension(wanted: NewExtension, context: StudioExecutionContext) {
  const { fs } = context;
  const folderSlug = wanted.folderSlug
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '-');
  if (!folderSlug) throw new StudioApiError('INVALID_SLUG', '扩展文件夹名称不能为空且仅允许小写英文、数字与连字符');
  const folder = `${EXTENSIONS_DEV_DIR}/${folderSlug}`;
  const present = new Set((await fs.listDirectory(folder)).map(({ name }) => name));
  const id = `ext.author.${folderSlug}`;
  // Two extensions with the same id would replace each other.
  const isTaken = (await listDevExtensions(context)).some(({ manifest }) => manifest?.id === id);
  if (isTaken || present.has(MANIFEST_FILE)) {
    throw new StudioApiError('EXTENSION_ALREADY_EXISTS', '扩展已存在，禁止覆盖；请用 writeFile 修改已有源码');
  }
  const template = getDevExtensionTemplate(wanted.templateType);
  await ensureTaskCodeCheckpoint(folder, context);

  const { runtime } = template;
  const engineRange = `^${VTS_ENGINE_VERSION}`;
  const manifest: ExtensionManifest = {
    id,
    publisher: 'author',
    name: wanted.name || folderSlug,
    version: '0.1.0',
    description: wanted.description || '由 AI 智能体协助创建的互动影游扩展',
    main: runtime?.entry ?? EDITOR_ENTRY,
    ...(runtime && { runtime: { assets: {}, dependencies: {}, engineRange, ...runtime } }),
    engines: { studio: '^1.0.0' },
  };
  const createdFiles: string[] = [];
  await changeSources(context, async () => {
    for (const [name, text] of firstFilesOf(template, manifest, buildReadme(manifest, wanted.description))) {
      if (present.has(name)) continue;
      await fs.writeTextFile(`${folder}/${name}`, text);
      noteReading(`${folder}/${name}`, text, context);
      createdFiles.push(`${folder}/${name}`);
    }
  });
  return { success: true, folderSlug, createdFiles };
}

const EDITOR_NOTES = '- `index.tsx`：扩展激活入口 (`export function activate(host)`)';
const RUNTIME_NOTES = [
  '- `index.ts`：运行入口，默认导出 `RuntimeVueExtension`。编译后即可预览和截图，不需要任何交互节点；只有把交互视图挂到作品的节点上时，才需要带节点 id 调用 `configureRuntime`（见 `extensions.getSdkDocs` 与 `extensions.getComponentSpecs`）。',
  '- 配置契约：入口中静态写出的对象常量 `viewConfigSchemas`（视图 id → 配置 schema）。编译时写入 `manifest.runtime.viewConfigSchemas`，属性面板、MCP 工具与调试台都按它渲染和校验。',
  '- 交互结果：入口中的常量 `viewResultVariables` 按视图列出结果变量（name、label、type、defaultValue）。视图把它们交给 `props.finish`，宿主写入交互节点的临时变量，供作者已有的分支条件使用；扩展不声明出口或分支，也不使用选项下标。',
  '- 组件帮助：`views[].help` 只写创作者如何使用该视图（玩法与玩家操作、挂载位置、各可调项的作用），不写实现细节、剧情、教程、计分或宣传文案。',
].join('\n');

const buildReadme = ({ id, name, runtime }: ExtensionManifest, description?: string) => `# ${name} (${id})

${description || '这是一个通过 Vantoro.AI Studio 开发中扩展体系构建的扩展。'}

## 目录结构
- \`manifest.json\`：扩展清单配置
${runtime ? RUNTIME_NOTES : EDITOR_NOTES}
`;
