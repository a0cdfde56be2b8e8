// An extension's private values for one project. They lie in the project's `.HV` folder, outside bundles and builds.

type ExtensionState = Record<string, unknown>;

const projectBridge = () => globalThis.vantoroDesktop?.project;

/** The last patch of each project. Patches run one after another, since each rewrites the record of all extensions. */
const lastPatch = new Map<string, Promise<void>>();

async function readAllExtensionsState(projectRoot: string): Promise<Record<string, ExtensionState>> {
  const localState = await projectBridge()?.readLocalState(projectRoot);
  return (localState?.extensions ?? {}) as Record<string, ExtensionState>;
}

export async function readExtensionState(projectRoot: string, namespace: string): Promise<ExtensionState | undefined> {
  const states = await readAllExtensionsState(projectRoot);
  return Object.hasOwn(states, namespace) ? states[namespace] : undefined;
}

/** Writes the patch's keys into the extension's values; other keys stay as they are. */
export async function patchExtensionState(
  projectRoot: string,
  namespace: string,
  patch: ExtensionState,
): Promise<void> {
  const previous = lastPatch.get(projectRoot) ?? Promise.resolve();
  const patched = previous.catch(() => undefined).then(() => applyPatch(projectRoot, namespace, patch));
  lastPatch.set(projectRoot, patched);
  try {
    await patched;
  } finally {
    if (lastPatch.get(projectRoot) === patched) lastPatch.delete(projectRoot);
  }
}

async function applyPatch(projectRoot: string, namespace: string, patch: ExtensionState): Promise<void> {
  const states = await readAllExtensionsState(projectRoot);
  const extensions = { ...states, [namespace]: { ...states[namespace], ...patch } };
  await projectBridge()?.patchLocalState(projectRoot, { extensions });
}
