/*
 * Puts the toolbar, the simulated device and the player's page together and holds the state they
 * share. Settings flow from the local state down to the toolbar and the viewport, and the
 * toolbar's callbacks write back through change. A session id made of reloads and cleared saves
 * becomes part of the player's key, so either event replaces the player's page, while ordinary
 * edits reach the running one as props.
 */
import { memo, useCallback, useEffect, useRef, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import {
  dispatchSimulatorCapturePrepare,
  registerSimulatorViewportControl,
} from '#studio/core-api/simulatorControls.ts';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { releaseMicrophone } from '#studio/player-extensibility/voice/microphoneStream.ts';
import { useMicrophoneDevices } from '#studio/player-extensibility/voice/useMicrophoneDevices.ts';
import { isVoiceInteractiveSnapshot } from '#studio/player-extensibility/voice/voiceUse.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useSimulatorReloadSignal } from '#studio/registries/signals/simulator.ts';
import type { DeviceType } from './device-shell/devices.ts';
import type { ScaleMode, Size } from './device-shell/geometry.ts';
import { UniversalDeviceSimulator } from './device-shell/UniversalDeviceSimulator.tsx';
import { SimulatorPlayerFrame } from './PlayerFrame.tsx';
import { removeFormerSaves, requestSandboxSaveClear, saveScopeOf } from './sandboxSaves.ts';
import { choosePreset, resolveScreen, useSimulatorLocalState } from './settings.ts';
import { SimulatorToolbar } from './Toolbar.tsx';

/**
 * A null snapshot means that no work is open; the viewport then shows the logo.
 */
export interface SandboxProps {
  snapshot: PloqSnapshot | null;
  projectRoot: string | null;
}

/** Plays the open work on a simulated device. Each session is a player page of its own. */
export function Sandbox({ snapshot, projectRoot }: SandboxProps) {
  const reloads = useSimulatorReloadSignal();
  // Counts confirmed clearings only to alter the session id below.
  const [clears, setClears] = useState(0);
  useEffect(removeFormerSaves, []);

  const askToClearSaves = useCallback(() => {
    if (!snapshot) return;
    // Taken when the question is asked, so the scope named in the dialog is the one that gets
    // cleared, even if another work has been opened meanwhile.
    const scope = saveScopeOf(snapshot);
    dialogRegistry.open('builtin.dialog.confirm', {
      title: translate('simulator.debug.clear_saves', '清空沙箱存档'),
      danger: true,
      message: translate('simulator.debug.clear_question', '确认清空本作品（{scope}）的沙箱存档？', { scope }),
      detail: translate('simulator.debug.clear_detail', '该操作不可撤销，沙箱会重置回首章首场景。'),
      // The request has to be noted before the count changes: the new session looks for it when it
      // sends its story.
      onConfirm: () => {
        requestSandboxSaveClear(scope);
        setClears((count) => count + 1);
      },
    });
  }, [snapshot]);
  // The dot keeps pairs of counts distinct: 1 and 12 give '1.12', while 11 and 2 give '11.2'.
  return (
    <DeviceSimulator
      snapshot={snapshot}
      projectRoot={projectRoot}
      sandboxSessionId={`${reloads}.${clears}`}
      onClearSaves={askToClearSaves}
    />
  );
}

interface DeviceSimulatorProps extends SandboxProps {
  sandboxSessionId: string;
  onClearSaves: () => void;
}

function DeviceSimulator({ snapshot, projectRoot, sandboxSessionId, onClearSaves }: DeviceSimulatorProps) {
  // Without a work both values are undefined, and the settings have to cope with that.
  const { bundleId, screenOrientation } = snapshot?.main.meta ?? {};
  const { settings, change } = useSimulatorLocalState(projectRoot, bundleId, screenOrientation);
  const { presetId, scaleMode, debugProgressBar, autoTour, showRulers } = settings;
  const { width, height, deviceType } = resolveScreen(settings);
  // Reported by the viewport once it has worked out its scale, and used here just for the
  // toolbar's percentage: 0.5 is shown as 50.
  const [scale, setScale] = useState(1);
  const container = useRef<HTMLDivElement>(null);
  const { isFullscreen, toggleFullscreen } = useFullscreen(container);

  const microphone = useMicrophoneDevices(isVoiceInteractiveSnapshot(snapshot));
  // The effect returns the function instead of calling it, so the microphone is released on
  // unmount and not on mount.
  useEffect(() => releaseMicrophone, []);
  // Registers anew whenever the size changes, since getDeviceInfo would otherwise go on reporting
  // the width and height of an earlier render.
  useEffect(
    () =>
      registerSimulatorViewportControl({
        fit() {
          change({ scaleMode: 'fit' });
          dispatchSimulatorCapturePrepare();
        },
        getDeviceInfo: () => ({ width, height }),
      }),
    [change, width, height],
  );

  // Entering a size also switches to the custom preset and drops the rotation, all in one change,
  // so that no state in between is rendered with the new size and the old preset.
  return (
    <div ref={container} className="simulator">
      <SimulatorToolbar
        selectedPresetId={presetId}
        onPresetChange={(id) => change(choosePreset(settings, id))}
        {...{ width, height, scaleMode, isFullscreen, autoTour, debugProgressBar, showRulers, onClearSaves }}
        onSizeChange={(customW, customH) => change({ presetId: 'custom', isRotated: false, customW, customH })}
        onScaleModeChange={(mode) => change({ scaleMode: mode })}
        currentScalePercentage={scale * 100}
        onRotate={() => change({ isRotated: !settings.isRotated })}
        onToggleFullscreen={toggleFullscreen}
        onAutoTourChange={(isOn) => change({ autoTour: isOn })}
        onDebugProgressBarChange={(isOn) => change({ debugProgressBar: isOn })}
        onShowRulersChange={(isOn) => change({ showRulers: isOn })}
        microphones={microphone.devices}
        selectedMicrophoneId={microphone.selectedDeviceId}
        onMicrophoneChange={(deviceId) => void microphone.setSelectedDeviceId(deviceId)}
      />
      <SimulatorViewport
        {...{ width, height, deviceType, scaleMode, showRulers, debugProgressBar, autoTour }}
        {...{ snapshot, projectRoot, sandboxSessionId }}
        selectedMicrophoneId={microphone.selectedDeviceId}
        onAutoScaleComputed={setScale}
      />
    </div>
  );
}

/**
 * Follows the browser's event instead of the button, because full screen can also be left with the
 * Escape key.
 */
function useFullscreen(container: React.RefObject<HTMLDivElement | null>) {
  const [isFullscreen, setIsFullscreen] = useState(document.fullscreenElement !== null);
  useEffect(() => {
    const follow = () => setIsFullscreen(document.fullscreenElement !== null);
    document.addEventListener('fullscreenchange', follow);
    return () => document.removeEventListener('fullscreenchange', follow);
  }, []);
  // Asks the document for the present state, not the last render. The container is set by the time
  // the toolbar can be clicked.
  const toggleFullscreen = () => {
    const change = document.fullscreenElement ? document.exitFullscreen() : container.current!.requestFullscreen();
    // The system may refuse the change; then everything stays as it is.
    change.catch(() => undefined);
  };
  return { isFullscreen, toggleFullscreen };
}

interface SimulatorViewportProps extends Size, SandboxProps {
  deviceType: DeviceType;
  scaleMode: ScaleMode;
  showRulers: boolean;
  debugProgressBar: boolean;
  autoTour: boolean;
  selectedMicrophoneId: string;
  sandboxSessionId: string;
  onAutoScaleComputed: (scale: number) => void;
}

/**
 * The named props belong to the player; what remains in shell, such as the size and the scale
 * mode, goes to the device around it.
 */
const SimulatorViewport = memo(function SimulatorViewport({
  snapshot,
  projectRoot,
  sandboxSessionId,
  debugProgressBar,
  autoTour,
  selectedMicrophoneId,
  ...shell
}: SimulatorViewportProps) {
  // Only hand-held devices can be turned. A phone of 390 × 844 is held in portrait, so a landscape
  // work is turned on it; a desktop screen of the same shape leaves the page as it is.
  const isHandHeld = shell.deviceType === 'mobile' || shell.deviceType === 'tablet';
  // A square screen counts as portrait.
  const held = shell.height >= shell.width ? 'portrait' : 'landscape';
  // A changed session id or bundle id remounts the player and so opens a new StorySession. A work
  // without chapters has nothing to play and gets the logo, just like no work at all.
  return (
    <UniversalDeviceSimulator {...shell} captureSurface>
      {snapshot?.chapters.length ? (
        <SimulatorPlayerFrame
          key={`${sandboxSessionId} ${snapshot.main.meta.bundleId}`}
          {...{ snapshot, projectRoot, debugProgressBar, autoTour, selectedMicrophoneId }}
          isTurned={isHandHeld && held !== snapshot.main.meta.screenOrientation}
        />
      ) : (
        <BrandLogoCenter />
      )}
    </UniversalDeviceSimulator>
  );
});

/** Fills the viewport while there is nothing to play. */
function BrandLogoCenter() {
  const { t } = useLanguage();
  return (
    <div className="sim-brand">
      <img src={appLogoUrl} alt="" width={36} height={36} draggable={false} />
      <strong>Vantoro.AI Studio</strong>
      <span>{t('simulator.screen.empty', '影游创作工具 · 沙箱预览视口')}</span>
    </div>
  );
}
