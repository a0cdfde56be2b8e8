/*
 * Builds the card in an export dialog that names the extensions concerned by the chosen target.
 * The inspection supplies extension ids, the snapshot supplies the matching records, and the
 * activation errors show which of those have a failed build. The target 'platform-web' turns the
 * card from a warning about included code into a note about what is left out. The details stay
 * closed until the button opens them.
 */
import clsx from 'clsx';
import { ChevronDown, ChevronRight, Puzzle } from 'lucide-react';
import { useMemo, useState } from 'react';
import { deriveExtensionSlotTags, type PloqSnapshot, runtimeExtensionDisplayName } from '#schema';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useExtensionActivationErrors } from '#studio/extensibility/host/status.ts';
import { joined, useLanguage } from '#studio/i18n/language.tsx';
import { slotTagLabel } from '#studio/player-extensibility/mounts/slots.ts';
import type { BuildTarget } from '#studio/state/export/extensionRelease.ts';
import { inspectRuntimeExtensionTarget } from '#studio/state/export/extensionRisk.ts';

/** Tells the author which extensions' code is exported with the work, or left out of it. */
export function ExtensionLoadingNote({ snapshot, target }: { snapshot: PloqSnapshot; target: BuildTarget }) {
  const { t } = useLanguage();
  const [isOpen, setOpen] = useState(false);
  // Filters the snapshot's own list by id, so an extension that the inspection names several times
  // still shows once, in snapshot order.
  const used = useMemo(() => {
    const ids = inspectRuntimeExtensionTarget(snapshot, target).map(({ extensionId }) => extensionId);
    return (snapshot.runtimeExtensions ?? []).filter(({ id }) => ids.includes(id));
  }, [snapshot, target]);
  // Has to stand above the early return, because React needs the same hooks in the same order on
  // every render.
  const failures = useExtensionActivationErrors();
  if (used.length === 0) return null;

  const isExcluded = target === 'platform-web';
  // An extension that is left out has no exported build that could be old, so the activation
  // errors count only for the other targets.
  const outdated = isExcluded ? [] : used.filter(({ id }) => failures[id] !== undefined);
  const summary = { count: used.length, names: joined(used.map(runtimeExtensionDisplayName)) };
  return (
    <section className="packaging-card">
      <div className={clsx('packaging-hint', !isExcluded && 'is-warn')}>
        <Puzzle />
        <p>
          {t(`runtimeExport.${isExcluded ? 'excludedExtensions' : 'containsExtensions'}`, '', summary)}
          {outdated.length > 0 && (
            <strong className="block">
              {t('runtimeExport.outdated', '{names} 现在的源码还没有编译成功，导出的是上一次成功的版本', {
                names: joined(outdated.map(runtimeExtensionDisplayName)),
              })}
            </strong>
          )}
        </p>
        <StudioButton variant="ghost" size="compact" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? t('runtimeExport.hideDetails', '收起详情') : t('runtimeExport.viewDetails', '查看详情')}
          {isOpen ? <ChevronDown /> : <ChevronRight />}
        </StudioButton>
      </div>
      {isOpen &&
        used.map((extension) => {
          const slots = deriveExtensionSlotTags(extension.views).map((tag) => slotTagLabel(tag));
          // A binding that is disabled or has no node id becomes an empty array, which flatMap
          // drops. Enabled bindings to 'a' and 'a' and a disabled one to 'b' give ['a', 'a'], and
          // the Set below reduces that to one 'a'.
          const bound = extension.bindings.flatMap(({ enabled, nodeId }) => (enabled && nodeId) || []);
          // The empty string hides the line about affected nodes when the extensions are part of
          // the export.
          const nodes = isExcluded ? joined(new Set(bound)) : '';
          return (
            <div key={extension.id} className="packaging-note">
              <strong className="text-text">{runtimeExtensionDisplayName(extension)}</strong> v{extension.version}
              <p>{t('runtimeExport.providesSlots', '提供：{slots}', { slots: slots.join(' / ') || '—' })}</p>
              {nodes && <p>{t('runtimeExport.affectedNodes', '影响节点：{nodes}', { nodes })}</p>}
            </div>
          );
        })}
    </section>
  );
}
