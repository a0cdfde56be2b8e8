/*
 * Builds the stage tab, whose middle area holds either the monitor for editing or the trial view
 * for playing. The stage, its film and the transport come from the session, while the mode, a zoom
 * for each mode, the restart counter and the folded timeline are local state. Playback goes
 * through the transport; where a start has to wait for trial mode, an effect triggers it after the
 * mode has changed. Requests to focus an exit and preparations for a capture both lead back to
 * edit mode.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { type ScaleMode, type Size, wholePixelScale } from '#studio/layout/simulator/device-shell/geometry.ts';
import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';
import { handleExitStage } from '#studio/state/view/navigation.ts';
import { STAGE_CAPTURE_PREPARE_EVENT } from '#studio/state/view/openStageEditor.ts';
import { StageBreadcrumbLayoutMenu } from './breadcrumb/LayoutMenu.tsx';
import { StageBreadcrumb } from './breadcrumb/StageBreadcrumb.tsx';
import { useStageKeys } from './keys.ts';
import { StageLoadingScreenControls } from './loading-preview/StageLoadingScreenControls.tsx';
import { useLoadingScreenPreview } from './loading-preview/useLoadingScreenPreview.ts';
import { StageMonitorViewport } from './monitor/StageMonitorViewport.tsx';
import { presetUndoNote } from './session/presetFile.ts';
import { findFocusedSticker, getStageSession, useStageSession } from './session/session.ts';
import { StageTimelineBar } from './timeline/StageTimelineBar.tsx';
import { StagePlayView } from './trial/StagePlayView.tsx';
import { monitorVariableValues } from './variables.ts';
import './stage.css';

/**
 * Each mode keeps a zoom of its own. This is the starting value and also what a capture goes back
 * to.
 */
const FITTED: Record<'edit' | 'trial', ScaleMode> = { edit: 'fit', trial: 'fit' };
/**
 * Redo has two common chords, so both are caught.
 */
const HISTORY_CHORDS = ['Primary+Z', 'Primary+Shift+Z', 'Primary+Y'];

/** Refuses undo and redo here: they concern the whole work, so they could change what isn't visible. */
function refuseHistory(): void {
  // Uses `translate` because this runs from a key handler, where the language hook isn't
  // available.
  const text = getStageSession().isPresetEditing
    ? presetUndoNote()
    : translate('stage.action.undo_in_blueprint', '撤销和重做请回到蓝图进行，这里的修改也能撤销');
  notify('info', text, { id: 'stage-undo' });
}

/** The stage tab: the stage on its test device, to lay out or to try, and the timeline below. */
export function StageViewEditor() {
  const target = useStageSession((session) => session.context);
  const stageKey = useStageSession((session) => session.stageKey);
  const filmUrl = useStageSession((session) => session.bgMediaUrl);
  const transport = useStageSession((session) => session.transportController);
  const [mode, setMode] = useState<'edit' | 'trial'>('edit');
  const [zooms, setZooms] = useState(FITTED);
  // Just a counter: its value means nothing, but each change restarts the trial.
  const [resetKey, setResetKey] = useState(0);
  const { area, room, scale } = useRoom(zooms[mode]);

  // The preview can ask for trial mode by itself, which is why it gets a callback besides the
  // current mode.
  const loading = useLoadingScreenPreview({ previewMode: mode === 'trial', onRequestPreview: () => setMode('trial') });
  const { enabled: isLoadingScreen, hostVariables, onPluginAction } = loading;
  const story = useStageSession(({ snapshot }) => snapshot?.variables.importantInfo);
  const locals = useStageSession((session) => session.localVariables);
  // Kept until one of the three sources changes, so the monitor receives the same object on other
  // renders.
  const variableValueMap = useMemo(
    () => monitorVariableValues(story, locals, hostVariables),
    [story, locals, hostVariables],
  );

  // The loading screen plays only in trial mode, so `togglePlay` switches to that mode first.
  const startsOnTrial = useRef(false);
  // Runs once the new mode has been rendered. The flag is cleared in either case, so that a later
  // switch to trial mode by hand doesn't start playback.
  useEffect(() => {
    if (startsOnTrial.current && mode === 'trial') void transport.play();
    startsOnTrial.current = false;
  }, [mode, transport]);
  function togglePlay(): void {
    // True just for a stopped loading screen in edit mode. If it is already playing, the press
    // goes to the transport and pauses it there. The flag must be set before the mode, because the
    // effect above reads it after the switch.
    startsOnTrial.current = isLoadingScreen && mode === 'edit' && !transport.isPlaying();
    if (startsOnTrial.current) setMode('trial');
    else transport.togglePlay();
  }
  const restartTrial = () => setResetKey((key) => key + 1);

  const [isTimelineFolded, setIsTimelineFolded] = useState(false);
  // The folded timeline hides the play button, so the trial starts by itself.
  const startsByItself = mode === 'trial' && isTimelineFolded;
  // The effect doesn't read `resetKey`, `stageKey` or `filmUrl`, but they belong in the list: a
  // restart, another stage or another film has to start playback again while the timeline is
  // folded.
  useEffect(() => {
    if (startsByItself) void transport.play();
  }, [startsByItself, resetKey, stageKey, filmUrl, transport]);

  useFocusRequest(() => setMode('edit'));
  // Prepares for a capture by showing the monitor at its fitted size. The cleanup also pauses the
  // transport, so playback doesn't go on after the tab closes or another transport takes over.
  useEffect(() => {
    const prepare = () => {
      setMode('edit');
      setZooms(FITTED);
    };
    window.addEventListener(STAGE_CAPTURE_PREPARE_EVENT, prepare);
    return () => {
      window.removeEventListener(STAGE_CAPTURE_PREPARE_EVENT, prepare);
      transport.pause();
    };
  }, [transport]);
  // The callback answers with the handler for a matching key and with `false` for others; it
  // doesn't run the handler itself. An event without a chord becomes an empty text, which isn't in
  // the list.
  useStageKeys((event) => HISTORY_CHORDS.includes(chordFromEvent(event) ?? '') && refuseHistory, true);
  useStageKeys(({ key }) => key === 'Escape' && (() => handleExitStage()));

  // The trial view's key joins stage and film, so a change of either mounts it anew, whereas a
  // restart passes a new `resetKey` to the same view. The monitor waits for the first measurement,
  // as it needs the room's size. A loading screen gets no reset in the breadcrumb, but the
  // timeline's reset remains.
  return (
    <div className="stage-editor">
      {target && (
        <StageBreadcrumb
          target={target}
          isPlayMode={mode === 'trial'}
          onTogglePlayMode={() => setMode(mode === 'edit' ? 'trial' : 'edit')}
          onResetPlay={isLoadingScreen ? undefined : () => (restartTrial(), transport.seek(0))}
          scaleMode={zooms[mode]}
          onScaleModeChange={(zoom) => setZooms({ ...zooms, [mode]: zoom })}
          layoutMenu={<StageBreadcrumbLayoutMenu key={stageKey} target={target} />}
        />
      )}
      <StageLoadingScreenControls preview={loading} />
      <div ref={area} className="relative flex min-h-0 flex-1">
        {mode === 'trial' ? (
          <StagePlayView key={`${stageKey} ${filmUrl}`} {...{ hostVariables, resetKey, scale, onPluginAction }} />
        ) : (
          room && <StageMonitorViewport {...{ room, scale, variableValueMap }} onTogglePlay={togglePlay} />
        )}
      </div>
      <StageTimelineBar
        isCollapsed={isTimelineFolded}
        setIsCollapsed={setIsTimelineFolded}
        onTogglePlay={togglePlay}
        onReset={() => (transport.reset(), restartTrial())}
      />
      <PresetLoading />
    </div>
  );
}

/** Measures the room and the device's scale, for the monitor and trial mode. */
function useRoom(zoom: ScaleMode) {
  const area = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Size | null>(null);
  // The observer also reports once when it starts, which gives the first size without a separate
  // measurement. The element exists by then, because the area is rendered in both modes.
  useLayoutEffect(() => {
    const element = area.current!;
    const size = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    size.observe(element);
    return () => size.disconnect();
  }, []);
  const deviceW = useStageSession((session) => session.deviceW);
  const deviceH = useStageSession((session) => session.deviceH);
  // Until the first measurement, 960 by 540 is assumed, so that there is a scale from the first
  // render on.
  const { width = 960, height = 540 } = room ?? {};
  // Leaves 32 pixels free across and 40 down, and takes the smaller ratio so that both sides fit.
  // In a room of 960 by 540, a device of 1920 by 1080 gets min(928 / 1920, 500 / 1080), about
  // 0.46. The lower bounds of 120 and 80 keep the scale above zero in a tiny room.
  const fitted = Math.min(Math.max(120, width - 32) / deviceW, Math.max(80, height - 40) / deviceH);
  // Any zoom other than `fit` is itself the scale that is wanted.
  const scale = wholePixelScale(zoom === 'fit' ? fitted : zoom, { width: deviceW, height: deviceH });
  return { area, room, scale };
}

/** Shows the monitor when a stage is opened for one of its exits, and selects the exit's sticker. */
function useFocusRequest(showMonitor: () => void): void {
  // Serves as the effects' trigger, so a new request for the same exit works again although the
  // sticker is the same.
  const requestId = useStageSession(({ context }) => context?.focusRequestId);
  const stickerId = useStageSession((session) => findFocusedSticker(session)?.id);
  // The caller passes a new function on each render. As an effect event it stays out of the
  // dependencies, so the monitor is forced to show on a new request and not on each render.
  const show = useEffectEvent(showMonitor);
  // The last request whose sticker was selected. Without it, a later change of the found sticker
  // would override what the user has selected since.
  const served = useRef<number>(undefined);
  useEffect(() => {
    if (requestId) show();
  }, [requestId]);
  // Separate from the effect above because the sticker may be found later than the request
  // arrives; until then the request stays unserved. Without a request both ids are undefined and
  // therefore equal, so nothing is selected.
  useEffect(() => {
    if (!stickerId || served.current === requestId) return;
    served.current = requestId;
    getStageSession().setSelectedEntityId(stickerId);
  }, [requestId, stickerId]);
}

function PresetLoading() {
  const { t } = useLanguage();
  const isReady = useStageSession((session) => session.presetEditReady);
  const error = useStageSession((session) => session.presetLoadError);
  // If loading fails, the cover stays and shows the error instead of the waiting text.
  if (isReady) return null;
  return (
    <p
      className="absolute inset-0 z-10 grid place-items-center bg-app/90 p-6 text-center wrap-anywhere text-muted"
      role="status"
    >
      {error ?? t('stage.preset.loading', '正在读取画面预制件…')}
    </p>
  );
}
