/** Reports what the work has stored about its extensions. It loads none of them, so whether they run stays unknown. */
import { getOfficialExtension, type HostTarget, type OfficialExtensionDefinition } from '#core';
import type { PloqOfficialExtension, PloqRuntimeExtension } from '#schema';
import type { EditContext } from './commit.ts';
import { type ExtensionWarning, findManaged, inspectManaged } from './managed.ts';

/**
 * Ordinary extensions share this fixed list, whereas each official definition names its own
 * targets.
 */
const ORDINARY_TARGETS: readonly HostTarget[] = ['studio-preview', 'standalone-web'];

type Warning = Pick<ExtensionWarning, 'code' | 'message'>;

export function status(extensionId: string | undefined, target: HostTarget, context: Pick<EditContext, 'getSnapshot'>) {
  const work = context.getSnapshot();
  // The result is dropped; the call matters only for failing on an unknown id, which would
  // otherwise give an empty report.
  if (extensionId !== undefined) findManaged(work, extensionId);
  const isAsked = ({ id }: { id: string }) => extensionId === undefined || id === extensionId;
  const { runtimeExtensions = [], officialExtensions = [] } = work;
  const entries = [
    ...runtimeExtensions.filter(isAsked).map((extension) => describeOrdinary(extension, target)),
    ...officialExtensions.filter(isAsked).flatMap((record) => {
      // A stored record whose definition isn't in the catalogue is left out of the report.
      const definition = getOfficialExtension(record.id);
      return definition ? [describeOfficial(record, definition, target)] : [];
    }),
  ];
  // Inspects the whole work even when one extension is asked for, since a warning can relate two
  // of them.
  const ofMounts = inspectManaged(work);
  // A warning about two extensions appears under both. The entries are cloned, so that a caller
  // who changes the report can't change the snapshot.
  const extensions = entries.map((entry) => ({
    ...structuredClone(entry),
    actualLoaded: null,
    runtimeState: 'unknown',
    warnings: [
      ...ofMounts.filter((warning) => [warning.extensionId, warning.relatedExtensionId].includes(entry.extensionId)),
      ...entry.warnings.map((warning) => ({ ...warning, extensionId: entry.extensionId })),
    ],
  }));
  return { source: 'snapshot', target, runtimeState: 'unknown', extensions };
}

function describeOrdinary(extension: PloqRuntimeExtension, target: HostTarget) {
  const { id, version, digest, enabled, capabilities, views, viewResultVariables, viewConfigs, bindings } = extension;
  const warnings: Warning[] = [];
  let persistedManifest: unknown = null;
  // A missing, wrongly encoded or unparsable manifest becomes a warning and leaves
  // persistedManifest null, so one broken extension doesn't stop the report on the others.
  try {
    const file = extension.source.files['manifest.json'];
    if (file?.encoding !== 'utf8') throw new Error('缺少 UTF-8 manifest.json');
    persistedManifest = JSON.parse(file.content);
  } catch (error) {
    warnings.push({ code: 'RUNTIME_MANIFEST_INVALID', message: String(error) });
  }
  // A supported target still reads eligible-not-verified, because nothing is run here.
  const isEligible = ORDINARY_TARGETS.includes(target);
  if (!isEligible) {
    const message = `普通受信运行扩展不在 ${target} 执行；保存/导出不等于该平台支持`;
    warnings.push({ code: 'RUNTIME_TARGET_UNSUPPORTED', message });
  }
  if (views.some(({ slot }) => slot === 'interaction') && !capabilities.includes('interaction.submit')) {
    const message = '小游戏未声明 interaction.submit；声明也不等于宿主已授予权限';
    warnings.push({ code: 'RUNTIME_SUBMIT_NOT_DECLARED', message });
  }
  // The extension's own switch and its bindings are reported apart: it can be enabled while
  // hasEnabledBinding is false, and then has no active mount.
  return {
    extensionId: id,
    kind: 'ordinary' as const,
    version,
    digest,
    artifactEnabled: enabled,
    enabled,
    hasEnabledBinding: bindings.some((binding) => binding.enabled),
    capabilities,
    views,
    viewResultVariables: viewResultVariables ?? {},
    viewConfigs,
    bindings,
    persistedManifest,
    targetEligibility: isEligible ? 'eligible-not-verified' : 'unsupported',
    warnings,
  };
}

/**
 * Combines two sources: the switch and the bindings come from the work's record, while version,
 * name, views and targets come from the catalogue's definition.
 */
function describeOfficial(
  { id, enabled, bindings }: PloqOfficialExtension,
  { version, name, capabilities, views, targets }: OfficialExtensionDefinition,
  target: HostTarget,
) {
  const isEligible = targets.includes(target);
  const unsupported: Warning = {
    code: 'RUNTIME_OFFICIAL_TARGET_UNSUPPORTED',
    message: `官方扩展 ${id} 不支持 ${target}`,
  };
  // An unsupported target only adds a warning; the stored switch is reported unchanged.
  return {
    extensionId: id,
    kind: 'official' as const,
    version,
    name,
    enabled,
    capabilities,
    views,
    bindings,
    targetEligibility: isEligible ? 'eligible' : 'unsupported',
    warnings: isEligible ? [] : [unsupported],
  };
}
