/** Finds where a work uses ordinary extensions, which run without a sandbox, and checks the author's consent. */
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import type { BuildTarget, RuntimeExtensionRiskAcknowledgement } from './extensionRelease.ts';

const blockedReason = (t: TranslateFn) =>
  t(
    'export_log.ordinary_extensions_dont',
    '普通运行扩展代码不能在平台 Web/Cocos 执行；删除依赖或改为宿主受信官方实现后再发布',
  );

/**
 * A missing `enabled` on the extension counts as on, but at least one binding must be switched on.
 */
const isUsed = ({ enabled, bindings }: PloqRuntimeExtension): boolean =>
  enabled !== false && bindings.some((binding) => binding.enabled);

/**
 * Describes each used extension: where it appears, which connections touch those places, and
 * whether the target blocks it. The result is part of the consent signature, so a change to its
 * fields or their order makes earlier consents invalid.
 */
export function inspectRuntimeExtensionTarget(snapshot: PloqSnapshot, target: BuildTarget | 'cocos') {
  const used = (snapshot.runtimeExtensions ?? []).filter(isUsed);
  if (used.length === 0) return [];
  const nodes = new Map(
    snapshot.chapters.flatMap(({ unitId: chapterUnitId, scenes, interactions }) =>
      [...scenes, ...interactions].map(({ id, label }) => [id, { chapterUnitId, label }] as const),
    ),
  );
  const connections = [
    ...snapshot.chapters.flatMap((chapter) => chapter.connections),
    ...(snapshot.main.globalConnections ?? []),
  ];
  // Both 'platform-web' and 'cocos' are blocked.
  const blocked = target !== 'standalone-web';

  return used.map(({ id: extensionId, version, capabilities, views, bindings }) => {
    const locations = bindings
      .filter(({ enabled }) => enabled)
      .flatMap((binding) => {
        // A binding without a `viewId` covers all views, so with three views it gives three
        // locations.
        const covered = views.filter(({ id }) => !binding.viewId || id === binding.viewId);
        // If no view matches, one location without a view keeps the binding in the list.
        return (covered.length > 0 ? covered : [undefined]).map((view) => {
          // The binding's own node wins over the view's. If the node isn't in the work, the
          // location has no chapter or label.
          const nodeId = binding.nodeId ?? view?.interactionId;
          const node = nodes.get(nodeId ?? '');
          return { bindingId: binding.id, viewId: view?.id, slot: view?.slot, nodeId, ...node, config: binding.config };
        });
      });
    const located = new Set(locations.map(({ nodeId }) => nodeId));
    // One end at a located node is enough.
    const dependencies = connections
      .filter((connection) => located.has(connection.source) || located.has(connection.target))
      .map(({ source, target: to, sourceHandle }) => ({ source, target: to, sourceHandle }));
    const standsInTheWay = locations.some(({ slot }) => slot === 'interaction' || slot === 'entry');
    // An extension without capabilities, connections or a view in those two slots gives false.
    const progressDependent = capabilities.length > 0 || standsInTheWay || dependencies.length > 0;
    const reason = blocked ? blockedReason(translate) : '';
    return { extensionId, version, blocked, reason, capabilities, locations, dependencies, progressDependent };
  });
}

/** Returns the author's consent to ship exactly the work's present extensions in their present places. */
export const acknowledgeRuntimeExtensionRisk = (
  snapshot: PloqSnapshot,
  target: BuildTarget,
): RuntimeExtensionRiskAcknowledgement => ({
  target,
  signature: JSON.stringify([
    target,
    snapshot.runtimeExtensions ?? [],
    inspectRuntimeExtensionTarget(snapshot, target),
  ]),
});

/**
 * Returns quietly if the export may go on, and throws otherwise.
 */
export function assertRuntimeExtensionExportRisk(
  snapshot: PloqSnapshot,
  target: BuildTarget,
  consent: RuntimeExtensionRiskAcknowledgement | undefined,
): void {
  // Catches values that bypass the type, such as 'cocos', which the inspection above accepts.
  if (target !== 'standalone-web' && target !== 'platform-web') {
    throw new Error('RUNTIME_EXTENSION_EXPORT_TARGET_INVALID');
  }
  const usages = inspectRuntimeExtensionTarget(snapshot, target);
  // Builds for the platform don't include the code, so they need no consent.
  if (target === 'platform-web' || usages.length === 0) return;
  // The signature is computed again from the present work, so a new version or a moved binding
  // needs new consent.
  const { signature } = acknowledgeRuntimeExtensionRisk(snapshot, target);
  if (consent?.target === target && consent.signature === signature) return;
  const warning = 'Trusted same-thread ordinary code is not sandboxed; review security and gameplay risks.';
  const officialVoice =
    'Official voice is not subject to ordinary extension restrictions; service authorization still applies.';
  // The text after the code and colon is JSON, so a caller can parse it to show the usages.
  const question = JSON.stringify({ target, usages, warning, officialVoice });
  throw new Error(`RUNTIME_EXTENSION_RISK_CONFIRMATION_REQUIRED: ${question}`);
}

/** Whether an extension may jump to any scene. If so, scenes without a connection must be exported too. */
export const runtimeExtensionsNeedFullStoryGraph = ({ runtimeExtensions = [] }: PloqSnapshot): boolean =>
  runtimeExtensions.some((extension) => isUsed(extension) && extension.capabilities.includes('story.jump'));
