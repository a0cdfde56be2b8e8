import { EMPTY_STAGE_MEDIA, resolveStageLayoutBoxes, roundTo, sceneLength } from '#core';
import type { UniversalStageData } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import type { OpenWork, WorkChange } from '#studio/state/document/openWork.ts';
import { findScene } from '#studio/state/edits/nodes.ts';
import { shareUnchanged } from '#studio/state/edits/records.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';
import type { PathChange } from '#studio/state/files/renamedPaths.ts';
import { appendStageDataContents } from '#studio/state/stages/insertion.ts';
import { extractStageExternalExits, resolveAllStageExits } from '#studio/state/stages/outputs.ts';
import {
  extractCurrentStageData,
  findTargetInteraction,
  type StageUpdater,
  updateStageSessionSnapshot,
} from '#studio/state/stages/stageData.ts';
import { themeLayoutOfStage } from '#studio/state/stages/stickers.ts';
import { getView, setView, type StageTarget } from '#studio/state/view/viewState.ts';
import {
  collectUpstreamSceneCandidates,
  isSliceOfScene,
  lengthOfEndingPage,
  measureNaturalRatio,
  patchUpstreamHandleInSnapshot,
  resolveStageDuration,
  resolveStageMedia,
  type UpstreamHandlePatch,
  withPreviewUpstream,
} from './background.ts';
import {
  devicePresetOf,
  deviceSizeOf,
  firstDeviceOf,
  orientationOn,
  type TestDevice,
  withDevice,
  withFirstFrame,
  withRatio,
} from './device.ts';
import { createStageOperations } from './operations.ts';
import { PresetFile } from './presetFile.ts';

const lookup = (key: string) => translate(key, key);

/** One opened stage. Operations stay bound to it, so a field that commits on unmount never changes the next stage. */
export function openStage(work: OpenWork, target: StageTarget | null, onChange: () => void) {
  const preset = target?.targetType === 'preset' ? new PresetFile(target, work) : null;
  const followMovedFiles = (_: string, changes: readonly PathChange[]) => {
    preset?.followMovedFiles(changes);
    onChange();
  };
  if (preset) pathFollowers.add(followMovedFiles);
  let isOpen = true;
  let background = EMPTY_STAGE_MEDIA;
  let stopMeasuring = () => {};
  let measuredRatio: number | null = null;
  let measuredDuration: number | null = null;
  let previewUpstreamKey: string | null = null;
  let wasTurned = false;

  const readStage = () => preset?.stage ?? extractCurrentStageData(target, work.current, lookup);
  const readFirstDevice = () => firstDeviceOf(readStage(), work.current?.main.meta.screenOrientation ?? 'portrait');
  let firstDevice = readFirstDevice();
  void preset
    ?.load(() => isOpen)
    .then(() => {
      const context = getView().stageContext;
      if (isOpen && context && !context.endingVariant && preset.holdsOnlyVictory)
        return setView({ stageContext: { ...context, endingVariant: 'victory' } });
      firstDevice = readFirstDevice();
      onChange();
    });

  function deviceOf({ devicePresetId, orientation }: UniversalStageData): TestDevice {
    return {
      devicePresetId: devicePresetId ?? firstDevice.devicePresetId,
      orientation: orientation ?? firstDevice.orientation,
    };
  }

  function settingOf(stage: UniversalStageData) {
    const { width, height } = deviceSizeOf(deviceOf(stage));
    return {
      boxes: resolveStageLayoutBoxes(width, height, measuredRatio ?? stage.bgNaturalRatio),
      themeLayout: themeLayoutOfStage(work.current, target?.targetType),
    };
  }

  /** Adds the background's measured ratio, which the player needs before the video loads. Only edits store it. */
  function withMeasuredRatio(stage: UniversalStageData): UniversalStageData {
    const isOfGame = target?.targetType === 'interaction' && !previewUpstreamKey;
    if (!isOfGame || !measuredRatio || Math.abs(measuredRatio - stage.bgNaturalRatio) <= 0.0001) return stage;
    return withRatio(stage, measuredRatio, deviceOf(stage));
  }

  function onUpdateSnapshot(change: WorkChange): void {
    if (work.edit(change)) onChange();
  }

  function updateCurrentStage(updater: StageUpdater): void {
    if (preset) {
      preset.update(updater);
      return onChange();
    }
    const edit: StageUpdater = (stored) => {
      const stage = withMeasuredRatio(stored);
      const edited = updater(stage);
      if (edited === stage) return stored;
      return target?.targetType === 'interaction' ? withFirstFrame(stored, edited, deviceOf(edited)) : edited;
    };
    if (target) onUpdateSnapshot((latest) => updateStageSessionSnapshot(latest, target, edit, lookup));
  }

  function setMediaNaturalRatio(ratio: number | null): void {
    measuredRatio = ratio && roundTo(ratio, 4);
    onChange();
  }

  const operations = {
    ...createStageOperations({
      target,
      updateCurrentStage,
      onUpdateSnapshot,
      getSetting: () => settingOf(readStage()),
    }),
    savePresetEdits: async () => preset?.saveEdits(),
    setMediaNaturalRatio,
    setMediaDuration: (seconds: number) => {
      if (!isSliceOfScene(background)) measuredDuration = seconds;
      onChange();
    },
    setPreviewUpstreamKey: (key: string | null) => {
      previewUpstreamKey = key;
      onChange();
    },
    updateUpstreamHandle: (patch: UpstreamHandlePatch) => {
      const { upstreamScene } = background;
      if (upstreamScene) onUpdateSnapshot((latest) => patchUpstreamHandleInSnapshot(latest, upstreamScene, patch));
    },
    setDevicePresetId: (devicePresetId: string) =>
      updateCurrentStage((stage) =>
        withDevice(stage, {
          devicePresetId,
          orientation: orientationOn(devicePresetId, stage, deviceOf(stage), wasTurned),
        }),
      ),
    /** Gives the stage a frame first, since the lengths of the preset are converted to it. */
    insertPreset: (source: unknown) =>
      updateCurrentStage((stage) => appendStageDataContents(withDevice(stage, deviceOf(stage)), source)),
    toggleOrientation: () => {
      wasTurned = true;
      updateCurrentStage((stage) => {
        const device = deviceOf(stage);
        return withDevice(stage, {
          ...device,
          orientation: device.orientation === 'portrait' ? 'landscape' : 'portrait',
        });
      });
    },
  };

  function followBackground(): void {
    const snapshot = work.current && withPreviewUpstream(target, work.current, previewUpstreamKey);
    const before = background;
    background = shareUnchanged(before, structuredClone(resolveStageMedia(target, snapshot, snapshot?.resources)));
    if (background.bgMediaUrl === before.bgMediaUrl) return;
    measuredRatio = measuredDuration = null;
    stopMeasuring();
    stopMeasuring = measureNaturalRatio(background, setMediaNaturalRatio);
  }

  /** Values that follow from the stage, worked out at each reading. Unchanged ones stay the same objects. */
  let derived: ReturnType<typeof derive> | undefined;
  function derive(stage: UniversalStageData) {
    const externalExits = extractStageExternalExits(target, work.current);
    return structuredClone({
      externalExits,
      allResolvableExits: resolveAllStageExits(stage.outputs, externalExits),
      upstreamCandidates: collectUpstreamSceneCandidates(target, work.current),
      layoutBoxes: settingOf(stage).boxes,
    });
  }

  let shown: { snapshot: unknown; stage: UniversalStageData } | undefined;

  return {
    read() {
      const snapshot = work.current;
      // Each reading would make a new default stage, so the last one is kept while the work is unchanged.
      const stage = preset || shown?.snapshot !== snapshot ? readStage() : shown.stage;
      shown = { snapshot, stage };
      followBackground();
      derived = shareUnchanged(derived, derive(stage));
      const device = deviceOf(stage);
      const { width: deviceW, height: deviceH } = deviceSizeOf(device);
      const timeout = (target && snapshot && findTargetInteraction(snapshot, target)?.timeoutSeconds) || 0;
      const endingId = target?.targetType === 'ending' ? target.targetId : '';
      const sceneUnderStage = findScene(snapshot, background.upstreamScene?.sceneId ?? endingId);
      const isLoop = background.mode === 'scene_loop_slice';
      const filmSpan = (!isLoop && sceneUnderStage && sceneLength(sceneUnderStage)) || 0;
      const stageLength =
        target?.targetType === 'ending'
          ? lengthOfEndingPage(stage.entities)
          : resolveStageDuration(background, timeout, measuredDuration);
      return {
        ...operations,
        ...derived,
        ...device,
        snapshot,
        projectRoot: work.projectRoot,
        resources: snapshot?.resources,
        themeLayout: settingOf(stage).themeLayout,
        currentStage: stage,
        entities: stage.entities,
        outputs: stage.outputs,
        localVariables: stage.localVariables,
        isPresetEditing: preset !== null,
        presetEditReady: preset?.isReady ?? true,
        presetLoadError: preset?.loadError ?? null,
        deviceType: devicePresetOf(device.devicePresetId).type,
        deviceW,
        deviceH,
        bgContext: background,
        bgMediaUrl: background.bgMediaUrl,
        bgMediaType: background.bgMediaType,
        bgNaturalRatio: measuredRatio ?? (stage.bgNaturalRatio || null),
        previewUpstreamKey,
        /** The scene before an interaction, or that of an ending page. */
        sceneUnderStage,
        /** How much of the timeline lies over the scene's whole film, which the razor can cut there. */
        filmSpan,
        stageLength,
        duration: Math.max(stageLength, filmSpan),
      };
    },
    close() {
      isOpen = false;
      pathFollowers.delete(followMovedFiles);
      stopMeasuring();
    },
  };
}
