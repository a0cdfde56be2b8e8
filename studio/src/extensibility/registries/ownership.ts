/** Which entries of the workbench's registries an editor extension has made, so that they can go together. */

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
 * The registry as one extension sees it: registering again replaces its own entries, and never those of others. Once it has
 * been switched off or replaced, what its timers and promises still ask changes nothing.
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
      // Private fields answer to the registry itself only.
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}
