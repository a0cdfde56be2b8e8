/*
 * Runs a trial of the current stage in a player frame and keeps the studio's transport in step
 * with it. Payload changes flow down through the driver with the transport's playhead added;
 * events from the page flow back through `receive`, which handles loading, readiness and errors
 * itself and passes the rest to `serveTrialEvent`. A watchdog covers each wait for readiness. The
 * layout effect must run before the plain effect, since it creates the driver that the latter
 * updates.
 */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { StagePreviewEvent, StagePreviewPayload } from '#core';
import { notify } from '#studio/components/notice.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getStageSession } from '../session/session.ts';
import { StagePreviewBridgeDriver } from './bridgeDriver.ts';

const READY_TIMEOUT_MS = 15_000;

/** The payload without the transport's fields, which are added when it is sent. */
export type TrialPayload = Omit<StagePreviewPayload, 'videoTime' | 'playing'>;

export interface TrialHost {
  resetRuntime: () => void;
  onPluginAction?: ((pluginId: string, actionId: string) => void) | undefined;
}

function withPlayhead(payload: TrialPayload): StagePreviewPayload {
  // The two functions are called detached from the controller, so they must not depend on `this`.
  const { getTime, isPlaying } = getStageSession().transportController;
  return { ...payload, videoTime: getTime(), playing: isPlaying() };
}

/** Connects the transport with the player page. The frame must be keyed by `attempt`, so a retry loads a new page. */
export function useStagePreview(frame: RefObject<HTMLIFrameElement | null>, payload: TrialPayload, host: TrialHost) {
  const [attempt, setAttempt] = useState(0);
  const [ready, setReady] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const driver = useRef<StagePreviewBridgeDriver>(null);
  // An effect event sees the latest `host` without being a dependency, so a new host object does
  // not tear down the connection.
  const serve = useEffectEvent((event: StagePreviewEvent) => serveTrialEvent(event, host));

  useLayoutEffect(() => {
    const transport = getStageSession().transportController;
    let watchdog: ReturnType<typeof setTimeout> | undefined;
    // Runs at the start, whenever the driver begins a new session after a load, and when the page
    // reports loading. Clearing the old timer first leaves a single one running, so each wait gets
    // its full 15 seconds. An error already shown stays until the page is ready.
    const awaitReady = () => {
      clearTimeout(watchdog);
      setReady(false);
      watchdog = setTimeout(() => {
        pushLog(
          'error',
          translate('play_log.stage_not_ready', '[本幕试用] 等待 PREVIEW_READY 超时（{ms}ms）', {
            ms: READY_TIMEOUT_MS,
          }),
        );
        setError(translate('stage.trial.stage_takes_too', '本幕加载超时，请重试。'));
        transport.pause();
      }, READY_TIMEOUT_MS);
    };
    // `remote` is declared further down. That works because the driver calls this from message
    // events, which arrive after its constructor has returned.
    const receive = (event: StagePreviewEvent) => {
      if (event.type === 'PREVIEW_LOADING') awaitReady();
      else if (event.type === 'PREVIEW_READY') {
        clearTimeout(watchdog);
        setReady(true);
        setError(null);
      } else if (event.type === 'PREVIEW_ERROR') {
        // Without this, the timeout could later replace the page's own error with one about slow
        // loading.
        clearTimeout(watchdog);
        setError(translate('stage.trial.stage_cant_tried', '本幕暂时无法试用，请重试。'));
        pushLog('error', translate('play_log.stage_failed', '[本幕试用] {message}', { message: event.message }));
        remote.command('pause');
        // Tells the transport that playback has stopped, at its present times, without waiting for
        // a report from the failed page.
        transport.reportRemoteState(transport.getTime(), false, transport.getActiveTime());
      } else serve(event);
    };
    const remote = new StagePreviewBridgeDriver(frame.current!, receive, awaitReady);
    driver.current = remote;
    transport.attachRemote(remote);
    awaitReady();
    // The timer goes first, so that a frame already given up cannot report a timeout.
    return () => {
      clearTimeout(watchdog);
      remote.destroy();
      transport.detachRemote(remote);
    };
  }, [frame, attempt]);
  // `attempt` is a dependency because a retry makes a new driver that has no payload yet; it gets
  // the transport's current time and so resumes there. `payload` is compared by identity, so a
  // caller that builds a new object on each render sends an update each time.
  useEffect(() => driver.current?.update(withPlayhead(payload)), [payload, attempt]);

  return { ready, error, attempt, retry: () => setAttempt(attempt + 1) };
}

/**
 * Turns down undefined, NaN, infinity, zero and negative numbers, so that incomplete metadata
 * leaves the session's ratio and duration alone.
 */
const isPositive = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;

function serveTrialEvent(event: StagePreviewEvent, { resetRuntime, onPluginAction }: TrialHost): void {
  const { transportController: transport, setMediaNaturalRatio, setMediaDuration } = getStageSession();
  if (event.type === 'PREVIEW_STATE') transport.reportRemoteState(event.videoTime, event.playing, event.activeTime);
  else if (event.type === 'PREVIEW_METADATA') {
    if (isPositive(event.naturalRatio)) setMediaNaturalRatio(event.naturalRatio);
    if (isPositive(event.duration)) setMediaDuration(event.duration);
  } else if (event.type === 'PREVIEW_OUTPUT') {
    notify(
      'success',
      translate('stage.trial.trial_exit_taken', '[试用] 已触发分支出口: 【{outputName}】', {
        outputName: event.outputName || event.outputId,
      }),
    );
  } else if (event.type === 'PREVIEW_LOG') pushLog(event.level, event.message);
  else if (event.type === 'PREVIEW_PLUGIN_ACTION') {
    pushLog(
      'info',
      translate('stage.trial.trial_plugin_action', '[本幕试用] 插件动作 {pluginId}/{actionId}', {
        pluginId: event.pluginId,
        actionId: event.actionId,
      }),
    );
    onPluginAction?.(event.pluginId, event.actionId);
  } else if (event.type === 'PREVIEW_SYSTEM_ACTION') {
    const { action, payload } = event;
    // Actions other than these two have no effect in a trial beyond the notice.
    if (action !== 'retry' && action !== 'restart')
      return void notify('info', translate('stage.trial.trial_system_action', '[试用] 触发系统动作: 【故事线星图】'));
    // The runtime is reset before playback starts again, so the new run does not begin with the
    // state of the old one.
    resetRuntime();
    transport.seek(0);
    void transport.play();
    // The index counts from zero: 2 is shown as chapter 3, and a missing one as chapter 1. The
    // trial itself goes back to time 0 in either case.
    const restart = translate('stage.trial.trial_restart_player', '[试用] 回到起点：实机中将回溯到第 {n} 章开局', {
      n: (payload?.targetChapterIndex ?? 0) + 1,
    });
    notify(
      'success',
      action === 'retry' ? translate('stage.trial.trial_rewind_stage', '[试用] 时光折返：已重新起播当前片段') : restart,
    );
  }
}
