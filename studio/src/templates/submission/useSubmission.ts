/*
 * Connects the submission dialog to a single task, which the first submission creates and later
 * ones resume. Submitting and closing both go through one guard that lets a single action run at a
 * time and turns its errors into text for the dialog. Progress comes back from the task
 * separately, at most once per frame until the end.
 */
import { useEffect, useRef, useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import type { OpenWork } from '#studio/state/document/OpenDocument.ts';
import {
  DEFAULT_TRANSCODE_SELECTION,
  loadSharedTranscodeRecipe,
  resolveBuildTranscodeOptions,
} from '#studio/state/export/recipes.ts';
import { useAssetTranscode } from './AssetTranscode.tsx';
import {
  initialSubmissionProgress,
  type SubmissionOptions,
  type SubmissionProgress,
  TemplateSubmissionError,
  TemplateSubmissionTask,
} from './task.ts';
import { transcodeSubmissionAssets } from './transcode.ts';

/** Manages the dialog's submission task. It ends with the dialog, which closes when the account or work changes. */
export function useTemplateSubmission(work: OpenWork, onClose: () => void) {
  const transcoding = useAssetTranscode();
  const task = useRef<TemplateSubmissionTask>(null);
  // A ref, since state changes only with the next render and two quick clicks would both get
  // through.
  const isBusy = useRef(false);
  const [state, setState] = useState({ busy: false, locked: false, closing: false, error: '' });
  const [progress, setProgress] = useState(initialSubmissionProgress);
  const change = (patch: Partial<typeof state>) => setState((before) => ({ ...before, ...patch }));
  // If releasing fails, the main process removes the task's files when the window closes.
  useEffect(() => () => void task.current?.release().catch(() => undefined), []);

  async function act(action: () => Promise<void>): Promise<void> {
    // Further actions are dropped, not queued, and that includes closing.
    if (isBusy.current) return;
    isBusy.current = true;
    change({ busy: true, error: '' });
    try {
      await action();
    } catch (error) {
      change({ error: errorText(error) });
    } finally {
      isBusy.current = false;
      change({ busy: false });
    }
  }

  const transcode: SubmissionOptions['transcode'] = (snapshot, root, onProgress) =>
    transcoding.run(async (report) => {
      // Read at each conversion, so a repeated preparation uses the recipe as it is then.
      const recipe = (await loadSharedTranscodeRecipe(root)) ?? DEFAULT_TRANSCODE_SELECTION;
      return transcodeSubmissionAssets(snapshot, root, resolveBuildTranscodeOptions(recipe), (step) => {
        report(step);
        onProgress(step);
      });
    });

  function createTask(title: string, description: string): TemplateSubmissionTask {
    const bridge = globalThis.vantoroDesktop?.templates;
    const { current: snapshot, projectRoot } = work;
    if (!bridge) throw new TemplateSubmissionError('noBridge');
    if (!snapshot || !projectRoot) throw new TemplateSubmissionError('ownerChanged');
    // Comes after the checks, so a task that can't be created leaves the form unlocked. It is
    // never undone, because the task keeps this title and description.
    change({ locked: true });
    const onProgress = oncePerFrame(setProgress);
    return new TemplateSubmissionTask({ snapshot, projectRoot, title, description, bridge, onProgress, transcode });
  }

  return {
    ...state,
    progress,
    transcodePanel: transcoding.panel,
    submit: (title: string, description: string) =>
      act(async () => {
        // After a failure the same task runs again, and the arguments of the later call are
        // ignored.
        task.current ??= createTask(title.trim(), description.trim());
        await task.current.run();
      }),
    close: () =>
      act(async () => {
        change({ closing: true });
        await task.current?.release();
        // Reached only if the release succeeds. Otherwise the dialog stays open with the error.
        onClose();
      }),
  };
}

/** Shows progress once per frame, since an upload reports every piece that it sends. The end is shown at once. */
function oncePerFrame(show: (progress: SubmissionProgress) => void): typeof show {
  let frame = 0;
  return (progress) => {
    // A newer report replaces the waiting one: of three within a frame, only the third is shown.
    // It also keeps an old report from overwriting the end.
    cancelAnimationFrame(frame);
    if (progress.submitted) show(progress);
    else frame = requestAnimationFrame(() => show(progress));
  };
}
