/*
 * Declares the operations that list the built-in extensions and read or change the extensions of
 * the open work. Each entry pairs a strict Zod schema with an execute function that hands the work
 * to RuntimeExtensionService. The changing operations first build a translated summary and await
 * approve, and touch the work only after that. Those that store settings then read the snapshot
 * again and report which of the given fields weren't kept.
 */
import { z } from 'zod';
import {
  ALL_TARGETS,
  getOfficialExtensionOrigin,
  listOfficialExtensions,
  OFFICIAL_EXTENSION_ALIASES,
  type OfficialExtensionDefinition,
} from '#core';
import type { PloqExtensionBinding } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { findManaged } from '#studio/player-extensibility/mounts/managed.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { ignoredSettings } from '../givenFields.ts';
import { approveExternalExtensionMutation as approve } from './approval.ts';

const QUERY = { category: 'extensions', access: 'query' } as const;
/**
 * Spread first in each entry, so that a later field can override it, as removeRuntime does with
 * writeClass.
 */
const CHANGE = { category: 'extensions', access: 'mutation', writeClass: 'session-side-effect' } as const;

/**
 * Operations extend this object and stay strict, so a misspelt parameter is rejected instead of
 * dropped. getRuntimeStatus makes the id optional with partial().
 */
const ofExtension = z.strictObject({
  extensionId: z.string().min(1).describe('官方或普通扩展 ID（普通扩展用 compile 保存后的 ID，不是文件夹名）'),
});
/** `RuntimeExtensionService` checks the values against the extension's schemas. */
const configValues = z.record(z.string(), z.unknown()).default({}) as z.ZodType<PloqExtensionBinding['config']>;

/**
 * Defaults fill what the caller leaves out: { id: 'game', viewId, nodeId: 'q' } becomes an enabled
 * binding with an empty config. The schema can't tell whether nodeId is needed, since that depends
 * on the slot of the view, so it stays optional here.
 */
const binding = z.strictObject({
  id: z.string().min(1).describe('扩展内唯一绑定 ID'),
  viewId: z.string().min(1).describe('getRuntimeStatus 返回的真实 view ID'),
  nodeId: z
    .string()
    .min(1)
    .optional()
    .describe(
      '仅启用的 interaction 绑定需要：当前作品真实交互节点的 ID；停用的绑定不需要；entry、overlay、hudItem、modal 不传',
    ),
  enabled: z.boolean().default(true),
  config: configValues.describe(
    '随作品保存的作者配置，按清单的配置 schema 校验类型与范围；表格中 option 类型的列存绑定节点的真实出口 id，不是下标；运行中的视图是否读取它需要实测',
  ),
});

/**
 * Builds a plain description of a catalogue entry. The target and capability lists are copied, so
 * changing those lists in the result leaves the catalogue as it was; configSchema is passed on by
 * reference. Optional fields are left out altogether when they have no value, since spreading
 * false or undefined adds nothing.
 */
function describeOfficial(definition: OfficialExtensionDefinition) {
  const { id, name, version, group, description, defaultEnabled, deprecated, provenance, configSchema } = definition;
  // The table maps each alias to its current id, so the aliases of one extension are the keys
  // whose value is that id.
  const aliases = Object.keys(OFFICIAL_EXTENSION_ALIASES).filter((alias) => OFFICIAL_EXTENSION_ALIASES[alias] === id);
  return {
    id,
    name,
    version,
    origin: getOfficialExtensionOrigin(definition),
    group,
    description,
    defaultEnabled,
    targets: [...definition.targets],
    capabilities: [...definition.capabilities],
    ...(aliases.length > 0 && { aliases }),
    ...(deprecated && { deprecated }),
    ...(provenance && { provenance: { ...provenance } }),
    views: definition.views.map(({ id: viewId, slot, opens, surface }) => ({
      id: viewId,
      slot,
      ...(opens && { opens }),
      ...(surface && { surface }),
    })),
    configSchema,
  };
}

export const runtimeExtensionApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'extensions.listOfficial',
    title: '列出宿主内置扩展目录',
    description:
      '返回当前播放器宿主目录中的内置扩展（id、名称、版本、默认启用、可执行目标、视图与能力）。origin 为 official 是第一方内置；builtin 是收编的社区扩展，原作者的 id 在 aliases 中，版本冻结于收编时。内置代码随播放器发布，不写入作品包；作品只保存开关、绑定与配置。',
    parameters: z.strictObject({}),
    execute: async () => ({ extensions: listOfficialExtensions().map(describeOfficial) }),
  }),
  defineStudioApi({
    ...CHANGE,
    id: 'extensions.configureRuntime',
    title: '绑定作品运行扩展',
    description:
      '完整替换一个扩展（官方或普通）的全部绑定，是把扩展挂到作品上的方式；空列表移除全部绑定。官方扩展只保存绑定与配置，代码随播放器发布；普通扩展的 viewId 必须属于其编译产物。编译与预览不需要节点，只有启用的 interaction 绑定需要真实 nodeId（停用的可自由改配置）；entry、overlay、hudItem、modal 不传 nodeId。启用的 entry、interaction 与弹窗面互斥，冲突会报错而不是覆盖。config 只放玩法参数，按配置 schema 校验；尚未挂到节点的视图用 setViewConfig 存参数（挂载时复制为初始配置），本操作不会改动它。结果变量来自 viewResultVariables，落在节点的临时变量中，分支条件写在舞台出口上。hudItem 绑定只提供顶栏入口按钮，点击打开扩展自己的弹窗面，不会打开同名的官方弹窗面。启用 module:starchart 或 module:chapterList 绑定是对官方星路图或章节列表的全作品唯一替换，仅在作者明确要求接管时写入，不能因为挂了按钮就写。',
    parameters: ofExtension.extend({ bindings: z.array(binding) }),
    // The bindings given here replace the whole list, so a caller who wants to add one must send
    // the existing ones too. An empty list is valid and shows as a count of 0 in the approval
    // text.
    async execute({ extensionId, bindings }, context) {
      const detail = translate(
        'settings.mcp.approve_configure_detail',
        '{extensionId}：完整替换 {count} 个绑定；可能执行受信同线程代码。',
        { extensionId, count: bindings.length },
      );
      // If approve rejects, the await throws and the service is never called, so the work stays as
      // it was.
      await approve(context, translate('settings.mcp.approve_configure', '配置作品运行扩展'), detail);
      const result = RuntimeExtensionService.configure(extensionId, bindings, context);
      // The snapshot is read after configure, because the stored bindings, not the given ones,
      // show what was accepted.
      const stored = findManaged(context.getSnapshot(), extensionId).extension;
      // Bindings are compared by their position in the list. If the first one is given the config
      // { colour: 'red' } and stored with an empty config, ignoredParameters holds
      // 'bindings.0.config.colour'. When nothing was dropped, the field is absent.
      return { ...result, ...ignoredSettings({ bindings }, { bindings: stored.bindings }) };
    },
  }),
  defineStudioApi({
    ...QUERY,
    id: 'extensions.getRuntimeStatus',
    title: '查询已保存的运行扩展配置',
    description:
      '返回快照中官方与普通扩展的能力、视图、绑定、结果变量、目标限制，以及节点失效与挂载位冲突的警告。普通扩展另有 artifactEnabled（整个扩展在作品内的开关；关闭时保留产物与绑定，但不加载也不导出）与 hasEnabledBinding（是否挂在某个挂载位上）。enabled 只是扩展的开关，不表示已绑定；没有任何绑定也能皮肤预览。交互分支在舞台出口条件中使用 viewResultVariables 声明的变量。本操作不执行代码，因此 actualLoaded 为 null、runtimeState 为 unknown。官方扩展在独立发布与上传模式下都运行，普通扩展只在独立发布下运行。',
    parameters: ofExtension.partial().extend({ target: z.enum(ALL_TARGETS).default('studio-preview') }),
    // A query, so it needs no approval. Without an extensionId the service receives undefined,
    // while target has already been set to 'studio-preview' by default.
    execute: async ({ extensionId, target }, context) => RuntimeExtensionService.status(extensionId, target, context),
  }),
  defineStudioApi({
    ...CHANGE,
    id: 'extensions.setViewConfig',
    title: '写入视图配置（视图参数）',
    description:
      '写入视图自己的参数（viewConfigs[viewId]），随作品保存；它不是绑定，configureRuntime 不会改动它。对交互视图，它是挂到节点时复制进绑定配置的模板，之后的修改不回流；对其它挂载位（entry、overlay、hudItem、modal、drawer、module:*），它是全作品唯一来源，写入会立即更新该视图所有启用绑定的配置。按视图的配置 schema 校验；写 {} 即清空。仅限普通扩展。',
    parameters: ofExtension.extend({
      viewId: z.string().min(1).describe('扩展声明的视图 id'),
      config: configValues.describe('该视图的参数；字段与取值按 viewConfigSchemas 校验'),
    }),
    async execute({ extensionId, viewId, config }, context) {
      const detail = translate(
        'settings.mcp.approve_view_config_detail',
        '{extensionId}/{viewId}：写视图参数（交互=初始模板；其它挂载位同步到已挂载实例）。',
        { extensionId, viewId },
      );
      await approve(context, translate('settings.mcp.approve_view_config', '写入扩展视图配置'), detail);
      // The service takes a function for the new value. This one ignores the current settings, so
      // the given config replaces them as a whole and a field left out isn't carried over.
      const result = RuntimeExtensionService.setViewConfig(extensionId, viewId, () => config, context);
      const stored = context.getSnapshot().runtimeExtensions?.find(({ id }) => id === extensionId);
      // If no record or no settings for this view are found, the comparison runs against an empty
      // object, and every given field is listed as ignored.
      return { ...result, ...ignoredSettings({ config }, { config: stored?.viewConfigs[viewId] ?? {} }) };
    },
  }),
  defineStudioApi({
    ...CHANGE,
    id: 'extensions.setRuntimeEnabled',
    title: '启停作品运行扩展绑定',
    description:
      '把绑定的开关存为一次快照修改；不传 bindingId 时切换该扩展的全部绑定。启用时校验真实节点与互斥挂载位。可能执行受信代码，需要确认；不保证宿主已经加载。',
    parameters: ofExtension.extend({ enabled: z.boolean(), bindingId: z.string().min(1).optional() }),
    async execute({ extensionId, enabled, bindingId }, context) {
      // This text is for the dialog only. The service gets bindingId itself, where undefined
      // stands for all bindings of the extension.
      const binding = bindingId ?? translate('settings.mcp.approve_all_bindings', '全部绑定');
      const detail = translate(
        'settings.mcp.approve_switch_detail',
        '{extensionId} / {binding}；可能改变当前试玩运行态。',
        { extensionId, binding },
      );
      const message = enabled
        ? translate('settings.mcp.approve_enable', '启用作品运行扩展')
        : translate('settings.mcp.approve_disable', '停用作品运行扩展');
      await approve(context, message, detail);
      return RuntimeExtensionService.setEnabled(extensionId, enabled, bindingId, context);
    },
  }),
  defineStudioApi({
    ...CHANGE,
    id: 'extensions.removeRuntime',
    writeClass: 'destructive',
    title: '移除作品运行扩展',
    description:
      '从作品中移除该扩展的整条记录与绑定并正常保存，需要确认。开发源码与已安装的包会保留，自动编译或热更新可能再次加入它；不要声称源码已被卸载。',
    parameters: ofExtension,
    async execute({ extensionId }, context) {
      const detail = translate(
        'settings.mcp.approve_remove_detail',
        '{extensionId}：移除产物与绑定，保留源码；可重新编译加入。',
        { extensionId },
      );
      // Removal is the only operation here that passes true as the last argument of approve,
      // matching its destructive write class.
      await approve(context, translate('settings.mcp.approve_remove', '从作品移除运行扩展'), detail, true);
      return RuntimeExtensionService.remove(extensionId, context);
    },
  }),
];
