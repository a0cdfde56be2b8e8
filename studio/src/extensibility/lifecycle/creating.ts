/** Creates the first files of an extension. This file contains the texts of all templates: import it on first use. */
import { translate } from '#studio/i18n/language.tsx';
import { EXTENSION_ID_RE, type ExtensionManifest, MANIFEST_FILE, README_FILE } from '#studio/platform/desktopBridge.ts';
import { DEV_EXTENSION_TEMPLATES, type DevExtensionTemplate } from '../starters/catalogue.ts';
import { inAuthorsLanguage } from '../starters/english.ts';
import { EXTENSION_SDK_TYPINGS_DTS, EXTENSION_SDK_TYPINGS_FILENAME } from '../typings/editorSdk.ts';
import { RUNTIME_SDK_TYPINGS_DTS, RUNTIME_SDK_TYPINGS_FILENAME } from '../typings/runtimeSdk.ts';
import { grantDevExtensionConsent } from '../workspace/consent.ts';
import { devExtensionId, extensionsDevRoot } from '../workspace/devState.ts';
import { type DevExtension, listDevExtensions } from './devExtensions.ts';

export const EDITOR_ENTRY = 'index.tsx';

export function getDevExtensionTemplate(templateId: string): DevExtensionTemplate {
  const template = DEV_EXTENSION_TEMPLATES.find(({ id }) => id === templateId);
  if (template) return template;
  throw new Error(
    `[扩展模板 ${templateId}] 模板不存在或已废弃：播放器侧视图请选 runtime-entry、runtime-minigame、runtime-overlay、runtime-modal、runtime-starchart 或 runtime-chapters（交互游戏层也可选 interaction-layer），编辑器扩展请选 blank 或 panel`,
  );
}

/** The type declarations for the author's code editor, by file name. */
export const sdkTypingsFor = (isRuntime: boolean): Record<string, string> => ({
  [EXTENSION_SDK_TYPINGS_FILENAME]: EXTENSION_SDK_TYPINGS_DTS,
  ...(isRuntime && { [RUNTIME_SDK_TYPINGS_FILENAME]: RUNTIME_SDK_TYPINGS_DTS }),
});

/** The files in the order of writing. The manifest is last: as soon as it exists, the folder may be compiled. */
export const firstFilesOf = (template: DevExtensionTemplate, manifest: ExtensionManifest, readme: string) =>
  Object.entries({
    ...template.buildFiles(manifest),
    ...sdkTypingsFor(template.runtime !== undefined),
    [README_FILE]: readme,
    [MANIFEST_FILE]: JSON.stringify(manifest, null, 2),
  });

export async function createFromTemplate(
  projectRoot: string,
  folderSlug: string,
  displayName: string,
  templateId: string,
): Promise<DevExtension> {
  const bridge = globalThis.vantoroDesktop?.project;
  if (!bridge) throw new Error('桌面端功能不可用');
  const id = devExtensionId(folderSlug);
  if (!EXTENSION_ID_RE.test(id)) throw new Error(`非法的扩展 id：${id}`);
  const template = getDevExtensionTemplate(templateId);
  if ((await listDevExtensions(projectRoot)).some(({ manifest }) => manifest.id === id)) {
    throw new Error(translate('left_sidebar.extensions.exists', '扩展 {id} 已存在，请换一个文件名', { id }));
  }
  const { runtime } = template;
  const manifest: ExtensionManifest = {
    id,
    publisher: 'dev',
    name: displayName.trim() || folderSlug,
    version: '0.0.1',
    description: '',
    main: runtime?.entry ?? EDITOR_ENTRY,
    ...(runtime && { runtime }),
    engines: { studio: '>=1.0.0' },
  };
  const folderPath = await bridge.createSubfolder(extensionsDevRoot(projectRoot), id);
  await grantDevExtensionConsent(projectRoot, folderPath, manifest);
  const readme = buildWelcomeReadme(manifest);
  for (const [path, text] of firstFilesOf(template, manifest, readme)) {
    await bridge.writeTextFile(`${folderPath}/${path}`, text, projectRoot);
  }
  return { folderPath, manifest };
}

const buildWelcomeReadme = ({ id, name, runtime }: ExtensionManifest): string =>
  inAuthorsLanguage(runtime ? RUNTIME_README : EDITOR_README)
    .replaceAll('__EXT_ID__', () => id)
    .replaceAll('__EXT_NAME__', () => name);

const RUNTIME_README = `# __EXT_NAME__

这是一个运行扩展模板示例。

编辑 \`index.ts\` 和它旁边的 \`.vue\` 单文件组件即可。\`runtime.entry\` 是运行入口，编辑器的 \`activate(host)\` 不会被调用。Studio 工具操作 \`extensions.getSdkDocs\` 列出了 sdk、navigation、snapshot、visible、media 与 storage 接口。编译后即可预览和截图，作品中不必有交互节点；只有把交互视图挂到交互节点上时才需要带 \`nodeId\` 的绑定。代码以受信方式在播放器同一线程中运行，没有沙箱。
`;

const EDITOR_README = `# 欢迎！

这是你的扩展「__EXT_NAME__」（\`__EXT_ID__\`）。

## 下一步

1. 打开 \`index.tsx\`，在 \`activate(host)\` 中通过 \`host.commandRegistry\`、\`host.panelRegistry\` 等注册能力。可以直接写 JSX：Studio 加载时会自动编译，不需要任何构建工具。
2. 状态 Hook 请从 \`globalThis.__VTS_EXTENSION_REACT__\` 获取，不要按名称导入组件框架：裸模块导入无法解析。
3. 保存后 Studio 会自动重新加载扩展，不需要重启；也可以在扩展详情中点击「刷新（热更新）」。
4. 完整的 API 参考见 Studio 的「设置 → 关于与支持」。

扩展详情中的「打包为 zip」会把扩展导出到 \`build/extensions/\`，可用于安装测试。
`;
