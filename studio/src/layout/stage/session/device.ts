/** The test device on which a stage is laid out. */
import { resolveStageBaseBoxes } from '#core';
import type { PloqScreenOrientation, UniversalStageData } from '#schema';
import {
  hasValidFrame,
  naturalOrientationOf,
  orientedDimensions,
  TEST_DEVICE_PRESETS,
} from '#studio/layout/simulator/device-shell/devices.ts';
import { withFields } from '#studio/state/edits/records.ts';

export interface TestDevice {
  devicePresetId: string;
  orientation: PloqScreenOrientation;
}

export const devicePresetOf = (id: string) =>
  TEST_DEVICE_PRESETS.find((preset) => preset.id === id) ?? TEST_DEVICE_PRESETS[0];

export const deviceSizeOf = ({ devicePresetId, orientation }: TestDevice) =>
  orientedDimensions(devicePresetOf(devicePresetId), orientation);

const WIDE_DEVICES = ['pc-16-9', 'cinema-21-9', 'tablet-16-10'];
const PHONES = ['phone-9-16', 'phone-19-5-9'];

export function firstDeviceOf(stage: UniversalStageData, projectOrientation: PloqScreenOrientation): TestDevice {
  const { devicePresetId: id = '' } = stage;
  const isWide = WIDE_DEVICES.includes(id) || stage.bgNaturalRatio >= 1.3;
  const orientation =
    stage.orientation ?? (isWide ? 'landscape' : PHONES.includes(id) ? 'portrait' : projectOrientation);
  return { devicePresetId: id || (orientation === 'landscape' ? 'pc-16-9' : 'phone-9-16'), orientation };
}

/** The orientation on another device: the device's usual one, unless the author has chosen one. */
export function orientationOn(presetId: string, stage: UniversalStageData, now: TestDevice, wasTurned: boolean) {
  const natural = naturalOrientationOf(stage.devicePresetId ?? '');
  const isChosen = wasTurned || (stage.orientation && natural && stage.orientation !== natural);
  return isChosen ? now.orientation : (naturalOrientationOf(presetId) ?? now.orientation);
}

/** Whether a sticker isn't laid out by the theme: its fonts and borders may then be relative to the frame. */
const needsFrame = (stage: UniversalStageData) => stage.entities.some(({ layoutMode }) => layoutMode !== 'layout');

const lacksFrame = (stage: UniversalStageData) => !hasValidFrame(stage) && needsFrame(stage);

/** The frame to store. Fonts and borders are relative to it, so it stays once a sticker needs it. */
function resolveStageFramePatch(stage: UniversalStageData, next: { width: number; height: number }) {
  if (needsFrame(stage) && hasValidFrame(stage)) return { baseWidth: stage.baseWidth, baseHeight: stage.baseHeight };
  const { width, height } = needsFrame(stage) ? resolveStageBaseBoxes(stage).devBox : next;
  return { baseWidth: width, baseHeight: height };
}

const deviceFieldsOf = (device: TestDevice) => ({
  ...device,
  deviceType: devicePresetOf(device.devicePresetId).type,
});

export const withDevice = (stage: UniversalStageData, device: TestDevice): UniversalStageData =>
  withFields(stage, { ...deviceFieldsOf(device), ...resolveStageFramePatch(stage, deviceSizeOf(device)) });

/** Stores a new background ratio, and the current frame and device, which would otherwise change with the ratio. */
export function withRatio(stage: UniversalStageData, bgNaturalRatio: number, device: TestDevice): UniversalStageData {
  const { width: baseWidth, height: baseHeight } = resolveStageBaseBoxes(stage).devBox;
  return withFields(stage, {
    ...(lacksFrame(stage) && { baseWidth, baseHeight }),
    ...deviceFieldsOf(device),
    bgNaturalRatio,
  });
}

/** Stores the device's size as the stage's frame with the first sticker that needs it, so font size 14 is 14 px. */
export function withFirstFrame(
  before: UniversalStageData,
  after: UniversalStageData,
  device: TestDevice,
): UniversalStageData {
  if (lacksFrame(before) || !lacksFrame(after)) return after;
  const { width: baseWidth, height: baseHeight } = deviceSizeOf(device);
  return withDevice({ ...after, baseWidth, baseHeight }, device);
}
