/** The extension plan's messages about extensions. */

export interface ExtensionPlanDiagnostic {
  /**
   * Not unique to one cause: `BUILTIN_ALIAS_CONFLICT` stands both for an alias without a
   * definition and for one claimed twice.
   */
  code: string;
  severity: 'error' | 'warning' | 'info';
  /**
   * The extension that the message is about; in a conflict over an alias it is the one that was
   * turned down.
   */
  extensionId: string;
  message: string;
  hint?: string;
}

/**
 * Names go by position and the type admits any number of strings, so the compiler does not notice
 * swapped or absent arguments. Callers have to follow the parameter order of each function.
 */
type Diagnose = (...names: string[]) => ExtensionPlanDiagnostic;

export const aliasWithoutDefinition: Diagnose = (extensionId, officialId) => ({
  code: 'BUILTIN_ALIAS_CONFLICT',
  severity: 'error',
  extensionId,
  message: `普通扩展 ${extensionId} 的收编映射指向 ${officialId}，但当前宿主目录没有该内置条目；本次保留普通扩展原样执行`,
  hint: '检查别名表与内置目录是否同版本发布；缺条目时不要删除普通扩展。',
});

/**
 * `viewIds` is a single text, already joined by the caller, since each name fills one place in the
 * message.
 */
export const viewsMissing: Diagnose = (extensionId, officialId, viewIds) => ({
  code: 'BUILTIN_VIEW_MISMATCH',
  severity: 'error',
  extensionId,
  message: `普通扩展 ${extensionId} 的视图 ${viewIds} 在内置条目 ${officialId} 中不存在，拒绝接管（保留普通扩展原样，请补内置实现或修正别名）`,
  hint: '内置实现必须覆盖作者原扩展声明的全部视图 id；缺一个就整体拒绝接管，避免半套 UI。',
});

/**
 * Names the later claimant only; the artifact that keeps the official extension is not mentioned.
 */
export const aliasClaimedTwice: Diagnose = (extensionId, officialId) => ({
  code: 'BUILTIN_ALIAS_CONFLICT',
  severity: 'error',
  extensionId,
  message: `多个普通扩展同时映射到内置条目 ${officialId}，已保留先出现的那个，${extensionId} 不接管`,
  hint: '一个内置条目只能取代一个作者原 id；重复映射说明别名表配错了。',
});

/**
 * The one message of severity `info`, and the one without a hint, as it reports a success.
 */
export const extensionAdopted: Diagnose = (extensionId, officialId) => ({
  code: 'BUILTIN_EXTENSION_ADOPTED',
  severity: 'info',
  extensionId,
  message: `普通扩展 ${extensionId} 已内置为 ${officialId}，本次按内置实现装载，绑定与配置保持不变`,
});

/**
 * `target` is a host whose profile has `ordinary: 'strip'`, such as `cocos`.
 */
export const ordinaryStripped: Diagnose = (extensionId, target) => ({
  code: 'ORDINARY_STRIPPED_BY_PROFILE',
  severity: 'warning',
  extensionId,
  message: `普通扩展 ${extensionId} 在 ${target} 模式不执行；作品依赖的自定义玩法可能缺失`,
  hint: '普通扩展只在 Studio 试玩与独立 Web 包里执行；上传平台/小程序需要把玩法做成内置扩展。',
});

export const officialUnknown: Diagnose = (extensionId) => ({
  code: 'OFFICIAL_CATALOG_MISSING',
  severity: 'error',
  extensionId,
  message: `官方扩展 ${extensionId} 不在当前宿主目录中（可能来自更新版本的播放器）`,
  hint: '升级播放器/Studio 到包含该扩展的版本，或在作品里停用它。',
});

/**
 * The recorded version comes before the catalog's, in the same order as in
 * `isOfficialVersionCompatible`. Recorded 1.3.0 against catalog 1.2.0 is such a mismatch.
 */
export const officialVersionMismatch: Diagnose = (extensionId, recorded, catalog) => ({
  code: 'OFFICIAL_VERSION_MISMATCH',
  severity: 'error',
  extensionId,
  message: `官方扩展 ${extensionId} 记录版本 ${recorded} 与宿主版本 ${catalog} 不兼容`,
  hint: '用与作品匹配的播放器版本打开；升级宿主时不要跨 major 变更扩展契约。',
});

/**
 * Concerns a host absent from the definition's `targets`, as `mp-weixin` is for the commerce
 * extension.
 */
export const officialTargetUnsupported: Diagnose = (extensionId, target) => ({
  code: 'OFFICIAL_TARGET_UNSUPPORTED',
  severity: 'warning',
  extensionId,
  message: `官方扩展 ${extensionId} 不支持 ${target}，本端不装载`,
  hint: '该端没有对应实现；这是目标端能力边界，不是作品配置错误。',
});

export const officialDeprecated: Diagnose = (extensionId) => ({
  code: 'OFFICIAL_EXTENSION_DEPRECATED',
  severity: 'warning',
  extensionId,
  message: `扩展 ${extensionId} 已废弃，请迁移到目录中推荐的新 id`,
  hint: '老 id 仍可装载；新建或编辑作品时请改用新 id。',
});

/**
 * `owner` already holds the surface, and `extensionId` is the one refused. A popup without a
 * `surface` goes by its view id, so that id can collide too.
 */
export const surfaceTaken: Diagnose = (extensionId, surface, owner) => ({
  code: 'OFFICIAL_SURFACE_CONFLICT',
  severity: 'error',
  extensionId,
  message: `弹窗面 ${surface} 已被 ${owner} 占用，${extensionId} 不能重复声明`,
  hint: '同一个 surface id 全作品只能有一个生效声明；改 surface 或停用其中一个扩展。',
});

/**
 * `opens` is matched against surfaces, so it must name a modal or drawer rather than a button's
 * view id.
 */
export const surfaceMissing: Diagnose = (extensionId, viewId, opens) => ({
  code: 'OFFICIAL_BINDING_VIEW_MISSING',
  severity: 'error',
  extensionId,
  message: `视图 ${viewId} 声明的 opens=${opens} 没有对应弹窗视图`,
  hint: '检查该扩展的目录声明是否缺了 modal/drawer 视图，或按钮的 opens 是否写错。',
});

/**
 * `owner` keeps the node and `claimant` is dropped. The claimant is passed apart from
 * `extensionId`, so the text can name it differently from the field.
 */
export const nodeTaken: Diagnose = (extensionId, nodeId, owner, claimant) => ({
  code: 'RUNTIME_SLOT_CONFLICT',
  severity: 'error',
  extensionId,
  message: `交互节点 ${nodeId} 已有启用的交互游戏层（${owner}），${claimant} 被剔除出本次计划`,
  hint: '一个节点只允许一个启用的交互游戏层；请先卸载旧层再挂载新层。',
});
