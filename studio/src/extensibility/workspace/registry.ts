/** Lets code outside the views reach the open work, and save compiled runtime extensions into it. */
import type { PloqRuntimeExtension } from '#schema';
import type { RuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { CompileProfile, RuntimeArtifact } from '../compile/runtimeBundle.ts';

export interface RuntimeArtifactRequest {
  /** The project that the compile was made for. */
  projectRoot?: string;
  extensionId: string;
  /** The extension's manifest at the time of the compile. */
  manifest: RuntimeManifest;
  artifact: RuntimeArtifact;
  source: PloqRuntimeExtension['source']['channel'];
  /** The work to save into; when absent, the one that is open. */
  context?: StudioExecutionContext;
  profile?: CompileProfile;
}

export interface RuntimeArtifactReceipt {
  persisted: boolean;
  bindingId: string;
}

export type RuntimeArtifactSink = (request: RuntimeArtifactRequest) => Promise<RuntimeArtifactReceipt>;

/** Gives undefined while no work is open. */
export type WorkspaceProvider = () => StudioExecutionContext | undefined;

/** Holds one registration at a time. */
function createPlace<Holder>(name: string) {
  let holder: Holder | undefined;
  return {
    get: () => holder,
    register: (next: Holder): (() => void) => {
      if (holder) throw new Error(`${name} already registered`);
      holder = next;
      return () => {
        if (holder === next) holder = undefined;
      };
    },
  };
}

const workspace = createPlace<WorkspaceProvider>('Runtime extension workspace');
const sink = createPlace<RuntimeArtifactSink>('Runtime artifact sink');

export const registerRuntimeExtensionWorkspace = workspace.register;
export const registerRuntimeArtifactSink = sink.register;

const isRuntimeExtensionWorkspaceRegistered = (): boolean => workspace.get() !== undefined;

/** The context of the work that is open now. Get it anew for each operation, since the author may open another work. */
export const getRuntimeExtensionWorkspaceContext: WorkspaceProvider = () => workspace.get()?.();

export async function waitForRuntimeExtensionWorkspaceContext(
  timeoutMs = 3000,
  intervalMs = 100,
): Promise<StudioExecutionContext | undefined> {
  for (let waited = 0; ; waited += intervalMs) {
    const context = getRuntimeExtensionWorkspaceContext();
    if (context || waited >= timeoutMs || !isRuntimeExtensionWorkspaceRegistered()) return context;
    await new Promise((resolve) => setTimeout(resolve, intervalMs));
  }
}

/** Saves a compiled extension into the work. When this throws, the whole compile counts as failed. */
export async function persistRuntimeArtifact(request: RuntimeArtifactRequest): Promise<RuntimeArtifactReceipt> {
  const save = sink.get();
  if (!save) {
    const message =
      '运行扩展编译产物尚未接入作品持久化：宿主必须注册 runtimeArtifactSink；未保存、未绑定，不算编译成功';
    throw new StudioApiError('RUNTIME_ARTIFACT_SINK_MISSING', message);
  }
  const receipt = await save(request);
  if (receipt.persisted && receipt.bindingId.trim()) return receipt;
  throw new StudioApiError('RUNTIME_ARTIFACT_NOT_PERSISTED', 'runtimeArtifactSink 必须返回已保存且已绑定的 bindingId');
}
