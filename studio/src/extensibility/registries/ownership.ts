/** Records what an editor extension has added to the workbench's registries, so that all of it can be removed. */

interface WorkbenchRegistry {
  register(entry: { id: string }): void;
  unregister(id: string): boolean;
  has?(id: string): boolean;
}

type Entry<Kind extends WorkbenchRegistry> = Parameters<Kind['register']>[0];

const registrationsByExtension = new Map<string, { registry: WorkbenchRegistry; id: string }[]>();

const isTracked = (extensionId: string, registry: WorkbenchRegistry, id: string) =>
  registrationsByExtension.get(extensionId)?.some((pair) => pair.registry === registry && pair.id === id) ?? false;

function trackRegistration(extensionId: string, registry: WorkbenchRegistry, id: string): void {
  if (isTracked(extensionId, registry, id)) return;
  registrationsByExtension.set(extensionId, [...(registrationsByExtension.get(extensionId) ?? []), { registry, id }]);
}

function untrackRegistration(extensionId: string, registry: WorkbenchRegistry, id: string): void {
  const rest = registrationsByExtension
    .get(extensionId)
    ?.filter((pair) => pair.registry !== registry || pair.id !== id);
  if (rest?.length) registrationsByExtension.set(extensionId, rest);
  else registrationsByExtension.delete(extensionId);
}

function clearPlace(registry: WorkbenchRegistry, id: string): void {
  try {
    registry.unregister(id);
  } catch (error) {
    console.warn('[extensions]', error);
  }
}

export function unregisterAllFor(extensionId: string): void {
  for (const { registry, id } of registrationsByExtension.get(extensionId) ?? []) clearPlace(registry, id);
  registrationsByExtension.delete(extensionId);
}

/**
 * Wraps a registry for one extension. Registering an id again replaces the extension's own entry. Once the extension
 * was switched off or reloaded, its old timers and promises can't register anything.
 */
export function wrapRegistryForExtension<Kind extends WorkbenchRegistry>(
  registry: Kind,
  { id: extensionId, isRunning }: { id: string; isRunning: () => boolean },
  adopt: (entry: Entry<Kind>) => Entry<Kind> = (entry) => entry,
): Kind {
  const tracking: WorkbenchRegistry = {
    register(entry) {
      if (!isRunning()) return;
      const { id } = entry;
      const isInOwnNamespace = id === extensionId || id.startsWith(`${extensionId}.`);
      if (isTracked(extensionId, registry, id) || (isInOwnNamespace && registry.has?.(id))) clearPlace(registry, id);
      registry.register(adopt(entry));
      trackRegistration(extensionId, registry, id);
    },
    unregister(id) {
      if (!isRunning()) return false;
      untrackRegistration(extensionId, registry, id);
      return registry.unregister(id);
    },
  };
  return new Proxy(registry, {
    get(target, name) {
      if (name === 'register' || name === 'unregister') return tracking[name];
      const member: unknown = Reflect.get(target, name);
      // Binds methods to the registry, since they can't reach private fields through the proxy.
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}
