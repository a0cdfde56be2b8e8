/** Gives the compilers of runtime extensions access to the open work. Heavy parts load on first use. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import {
  registerRuntimeArtifactSink,
  registerRuntimeExtensionWorkspace,
  type RuntimeArtifactSink,
  type WorkspaceProvider,
} from '#studio/extensibility/workspace/registry.ts';
import { translateReport } from '#studio/i18n/reports.ts';
import { openDocument, type OpenWork } from '#studio/state/document/openWork.ts';
import { registerExtensionRelease } from '#studio/state/export/extensionRelease.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';

/** Registers the compilers' access to works that this window opens. Returns a function that ends it. */
export function startRuntimeArtifactWorkspace(): () => void {
  let isActive = true;
  const getContext: WorkspaceProvider = () => {
    const { work } = openDocument;
    if (!isActive || !work.projectRoot || !work.current) return undefined;
    return createStudioExecutionContext(
      refusingAfterSwitch(work, () => isActive),
      {
        caller: { source: 'ui', id: 'runtime-extension-workspace', name: 'Runtime Extension Workspace' },
        onLog: (level, message) => pushLog(level === 'debug' ? 'info' : level, translateReport(`[扩展] ${message}`)),
      },
    );
  };

  let sink: Promise<RuntimeArtifactSink> | undefined;
  const releaseSink = registerRuntimeArtifactSink(async (request) => {
    // The context is taken before the sink loads, since another work may be opened meanwhile.
    const context = request.context ?? getContext();
    sink ??= import('./sink.ts').then(({ createRuntimeArtifactSink }) => createRuntimeArtifactSink({ getContext }));
    return (await sink)({ ...request, context });
  });
  const releaseWorkspace = registerRuntimeExtensionWorkspace(getContext);
  registerExtensionRelease({
    prepareStandaloneRuntimeExtensions: async (snapshot, options) =>
      (await import('#studio/extensibility/compile/index.ts')).prepareStandaloneRuntimeExtensions(snapshot, options),
  });

  return () => {
    isActive = false;
    registerExtensionRelease(undefined);
    releaseWorkspace();
    releaseSink();
  };
}

function refusingAfterSwitch(work: OpenWork, isActive: () => boolean): OpenWork {
  const bundleId = work.current?.main.meta.bundleId;
  return {
    projectRoot: work.projectRoot,
    // These edits follow changed source files. A git pull may have changed them and the story together, so the save of
    // such an edit must not replace the story on the disk.
    edit: (change, meta) => work.edit(change, { ...meta, save: 'yields' }),
    upToDate: work.upToDate,
    get current() {
      const { current } = work;
      if (isActive() && current && current.main.meta.bundleId === bundleId) return current;
      throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '运行扩展操作期间作品已切换');
    },
  };
}
