import { z } from 'zod';
import { DEV_EXTENSION_TEMPLATE_IDS } from '#studio/extensibility/starters/catalogue.ts';
import { translate } from '#studio/i18n/language.tsx';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { fileForModel, startLine } from '../code-files/apis.ts';
import { approveExternalExtensionMutation } from './approval.ts';
import { compileDevExtension } from './compiling.ts';
import { getExtensionComponentSpecs } from './componentSpecs.ts';
import { createDevExtension, listDevExtensions, readExtensionFile, writeExtensionFile } from './devFolders.ts';
import sdkReference from './sdkReference.md?raw';

const QUERY = { category: 'extensions', access: 'query' } as const;
const WRITE = { category: 'extensions', access: 'mutation', writeClass: 'workspace' } as const;

const inFolder = z.object({ folderSlug: z.string().describe("扩展文件夹名，如 'ext-skip-button'") });
const inFile = inFolder.extend({ fileName: z.string().describe("文件名，如 'index.tsx'") });

export const extensionDevApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'extensions.listDev',
    title: '扫描开发中扩展列表',
    description: '列出工程 extensions-dev 目录下所有开发中的扩展及其清单。',
    parameters: z.object({}),
    execute: (_, context) => listDevExtensions(context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'extensions.readFile',
    title: '读取扩展源码文件',
    description:
      '读取开发中扩展的一个源码文件，如入口或清单。文件较长时分批返回，hint 给出下一批的 startLine；改写文件前要读完全文。',
    parameters: inFile.extend({ startLine }),
    execute: ({ folderSlug, fileName, startLine: first }, context) =>
      readExtensionFile(folderSlug, fileName, context, first),
    toModel: fileForModel,
  }),
  defineStudioApi({
    ...WRITE,
    id: 'extensions.writeFile',
    title: '编写扩展源码文件',
    description:
      '新建或更新指定开发中扩展的代码文件，仅限 extensions-dev/ 下；立即落盘并记入代码检查点，但要等作者确认 compile 才会运行。',
    parameters: inFile.extend({ content: z.string().describe('源码文件内容') }),
    execute: ({ folderSlug, fileName, content }, context) => writeExtensionFile(folderSlug, fileName, content, context),
  }),
  defineStudioApi({
    ...WRITE,
    id: 'extensions.createDev',
    title: '脚手架新建开发中扩展',
    description:
      '生成编辑器扩展或运行扩展的骨架。运行扩展模板：runtime-entry 开始页、runtime-minigame 交互小游戏示例（附带示例开始页、常驻 HUD 和商店按钮，编译后观众就会看到）、runtime-overlay 常驻悬浮层、runtime-modal 带 Esc 确认的弹窗、runtime-starchart 星路图替换、runtime-chapters 章节列表替换。顺序：先 getSdkDocs，再 createDev、writeFile、compile。编译后即可预览和截图；只有把交互游戏层挂到作品节点上时才需要 configureRuntime。',
    parameters: z.object({
      folderSlug: z.string().describe("扩展文件夹别名（小写英文与连字符），如 'my-custom-hud'"),
      name: z.string().describe("扩展显示名称，如 '我的自定义HUD'"),
      description: z.string().optional().describe('扩展功能说明'),
      templateType: z
        .enum(DEV_EXTENSION_TEMPLATE_IDS)
        .default('blank')
        .describe('blank、panel 是编辑器模板；其余七个是受信的 Vue 运行扩展模板。不会恢复 React 播放器入口'),
    }),
    execute: createDevExtension,
  }),
  defineStudioApi({
    ...WRITE,
    id: 'extensions.compile',
    writeClass: 'session-side-effect',
    title: '编译并加载开发中扩展',
    description:
      '编译编辑器扩展或运行扩展。运行扩展的入口编译为 code 与 css，并返回素材映射、配置契约（configSchema、viewConfigSchemas）、结果变量（viewResultVariables）与警告。编译即保存产物，可立即用 preview.openExtension 预览和截图，不需要交互节点。首次编译会把交互视图以外的视图都挂到作品上，shownToViewers 列出观众看到的；交互视图请用 configureRuntime 带 nodeId 挂到节点。扩展目录中的图片、音视频会登记到作品资源池并写回清单的 assets，产物不含 base64。dev 用于调试，release 用于发布。未接入保存时明确失败。代码是受信的，会改变运行态，需作者确认。',
    parameters: inFolder.extend({
      profile: z
        .enum(['dev', 'release'])
        .default('dev')
        .describe('dev：调试构建（默认，不压缩，内联 source map）；release：发布构建（压缩、轻度混淆，无 source map）'),
    }),
    async execute({ folderSlug, profile }, context) {
      const detail = translate(
        'settings.mcp.approve_compile_detail',
        '{folderSlug}：会执行或保存受信扩展代码，并可能改变当前作品运行态。',
        { folderSlug },
      );
      await approveExternalExtensionMutation(
        context,
        translate('settings.mcp.approve_compile', '编译并加载开发中扩展'),
        detail,
      );
      return compileDevExtension(folderSlug, profile, context);
    },
    // Leaves out the compiled code and styles, which only the player needs.
    toModel: (outcome) => ({ ...outcome, artifact: undefined }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'extensions.getSdkDocs',
    title: '获取 Extension SDK 规范参考',
    description: '返回核心扩展点与代码结构的参考。',
    parameters: z.object({}),
    execute: async () => ({ title: 'Vantoro Extension SDK 快速参考', summary: sdkReference }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'extensions.getComponentSpecs',
    title: '获取运行扩展组件契约',
    description:
      '返回各挂载位、交互、配置以及 surface.open、media.control、storage.project 能力的机器可读契约：宿主提供什么，扩展必须与禁止做什么，以及选择语义（条件 AND、变量效果由宿主应用一次、候选集只有舞台出口）。编写运行扩展前先读。',
    parameters: z.object({
      component: z
        .string()
        .optional()
        .describe('组件 id 或 slot：entry/overlay/interaction/hudItem/modal/drawer/config/binding；省略返回全部'),
    }),
    execute: async ({ component }) => getExtensionComponentSpecs(component),
  }),
];
