import { useCallback, useEffect, useRef, useState } from 'react';
import type { PloqScreenOrientation } from '#schema';
import { toHalfWidth } from '#studio/components/keyboard.ts';
import { DEVICE_PRESETS, type DevicePreset } from './device-shell/devices.ts';
import type { ScaleMode } from './device-shell/geometry.ts';

export interface SimulatorSettings {
  presetId: string;
  /** Whether the device is turned from its usual orientation. */
  isRotated: boolean;
  /** Null for the preset's own size. */
  customW: number | null;
  customH: number | null;
  scaleMode: ScaleMode;
  debugProgressBar: boolean;
  autoTour: boolean;
  showRulers: boolean;
}

type Saved = Partial<SimulatorSettings> | null | undefined;

function resolveInitialSimulatorState(
  saved: Saved,
  screenOrientation: PloqScreenOrientation = 'portrait',
): SimulatorSettings {
  return {
    presetId: saved?.presetId ?? DEVICE_PRESETS[0].id,
    isRotated: saved?.isRotated ?? screenOrientation === 'landscape',
    customW: saved?.customW ?? null,
    customH: saved?.customH ?? null,
    scaleMode: saved?.scaleMode ?? 'fit',
    debugProgressBar: saved?.debugProgressBar ?? false,
    autoTour: saved?.autoTour ?? false,
    showRulers: saved?.showRulers ?? false,
  };
}

const findPreset = (presetId: string) => DEVICE_PRESETS.find(({ id }) => id === presetId);

/** Stands in for a device that is no longer listed: a phone that always lies in landscape. */
function unlistedDevice(isRotated: boolean): DevicePreset {
  const [phone] = DEVICE_PRESETS;
  return isRotated ? phone : { ...phone, width: phone.height, height: phone.width };
}

type Held = Pick<SimulatorSettings, 'presetId' | 'isRotated' | 'customW' | 'customH'>;

/** The size of the screen as the author holds the device. */
export function resolveScreen({ presetId, isRotated, customW, customH }: Held) {
  const preset = findPreset(presetId) ?? unlistedDevice(isRotated);
  const [width, height] = [customW ?? preset.width, customH ?? preset.height];
  return { deviceType: preset.type, width: isRotated ? height : width, height: isRotated ? width : height };
}

/** Chooses another device, which is held upright or sideways like the last one. */
export function choosePreset(held: Held, presetId: string): Held {
  const shown = resolveScreen(held);
  const next = resolveScreen({ presetId, isRotated: false, customW: null, customH: null });
  const isTurned = shown.width >= shown.height !== next.width >= next.height;
  return { presetId, isRotated: isTurned, customW: null, customH: null };
}

const LEAST_SIDE = 100;
const GREATEST_SIDE = 4000;

/** Reads a typed length, within the limits. Text without a number gives the fallback. */
export function readDeviceSide(text: string, fallback: number): number {
  const side = Number.parseInt(toHalfWidth(text), 10) || fallback;
  return Math.min(GREATEST_SIDE, Math.max(LEAST_SIDE, side));
}

/** Where one work's settings are kept: in the local state of its project, or in the browser. */
interface Place {
  projectRoot: string | null;
  bundleId: string | undefined;
}

const browserKey = (bundleId: string) => `hv_sim_state_${bundleId}`;

async function readSettings({ projectRoot, bundleId }: Place): Promise<Saved> {
  const project = globalThis.vantoroDesktop?.project;
  if (projectRoot && project) return (await project.readLocalState(projectRoot)).simulator as Saved;
  return bundleId ? (JSON.parse(localStorage.getItem(browserKey(bundleId)) ?? 'null') as Saved) : null;
}

async function writeSettings({ projectRoot, bundleId }: Place, simulator: SimulatorSettings): Promise<void> {
  const project = globalThis.vantoroDesktop?.project;
  if (projectRoot && project) await project.patchLocalState(projectRoot, { simulator });
  else if (bundleId) localStorage.setItem(browserKey(bundleId), JSON.stringify(simulator));
}

const SAVE_DELAY_MS = 300;

/** Reads and keeps the simulator's settings for one work. */
export function useSimulatorLocalState(
  projectRoot: string | null,
  bundleId: string | undefined,
  screenOrientation?: PloqScreenOrientation,
) {
  const [settings, setSettings] = useState(() => resolveInitialSimulatorState(null, screenOrientation));
  const save = useRef<(next: SimulatorSettings) => void>(null);

  useEffect(() => {
    const place = { projectRoot, bundleId };
    let unsaved: SimulatorSettings | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isShown = true;
    const write = () => {
      clearTimeout(timer);
      if (unsaved) writeSettings(place, unsaved).catch((error) => console.warn('模拟器设置未保存', error));
      unsaved = null;
    };
    const load = async () => {
      const saved = await readSettings(place).catch(() => null);
      if (!isShown) return;
      setSettings(resolveInitialSimulatorState(saved, screenOrientation));
      save.current = (next) => {
        unsaved = next;
        clearTimeout(timer);
        timer = setTimeout(write, SAVE_DELAY_MS);
      };
    };
    void load();
    return () => {
      isShown = false;
      save.current = null;
      write();
    };
    // `screenOrientation` is left out: when the work's orientation changes, the simulated device stays as the author
    // holds it.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [projectRoot, bundleId]);

  const change = useCallback(
    (patch: Partial<SimulatorSettings>) => {
      const next = { ...settings, ...patch };
      setSettings(next);
      save.current?.(next);
    },
    [settings],
  );
  return { settings, change };
}
