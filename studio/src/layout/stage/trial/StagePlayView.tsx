/*
 * Plays the edited stage in an iframe with the player's own preview page. The session's data and
 * the host's variables are gathered into one memoized payload, which `useStagePreview` gets
 * together with the iframe's ref. What that hook returns decides whether the iframe is visible,
 * whether a notice lies over it and when the iframe is replaced.
 */
import clsx from 'clsx';
import { useMemo, useRef, useState } from 'react';
import { withoutTimeWindows } from '#core';
import { createEmptyPloqResources } from '#schema';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { UniversalDeviceSimulator } from '#studio/layout/simulator/device-shell/UniversalDeviceSimulator.tsx';
import { usePlayerChords } from '#studio/layout/simulator/playerChords.ts';
import { resolveModulePlayerUrl } from '#studio/layout/simulator/playerPages.ts';
import { compileStageMediaPreview } from '#studio/state/export/loadingScreen.ts';
import { findTargetInteraction } from '#studio/state/stages/stageData.ts';
import { isUntimed } from '../session/background.ts';
import { useStageSession } from '../session/session.ts';
import { trialGlobalVariables, useStageSystemTexts, type VariableValues } from '../variables.ts';
import { type TrialHost, type TrialPayload, useStagePreview } from './useStagePreview.ts';

interface StagePlayViewProps extends Pick<TrialHost, 'onPluginAction'> {
  /** Variables that the stage may read, but not change. */
  hostVariables: VariableValues;
  /** A new number starts the stage again. */
  resetKey: number;
  /**
   * The notice is zoomed by the inverse, for example by 2 at a scale of 0.5, so that its text
   * stays readable. It must not be 0.
   */
  scale: number;
}

/** The stage that is being edited, played by the player itself. */
export function StagePlayView({ hostVariables, resetKey, scale, onPluginAction }: StagePlayViewProps) {
  const { t } = useLanguage();
  const { deviceW, deviceH, deviceType } = useStageSession();
  const [restarts, setRestarts] = useState(0);
  const frame = useRef<HTMLIFrameElement>(null);
  // Either number restarts the stage by changing the sum. This relies on `resetKey` only growing:
  // going from 3 + 1 to 2 + 2 would leave the sum at 4 and go unnoticed.
  const payload = usePayload(hostVariables, resetKey + restarts);
  const { ready, error, attempt, retry } = useStagePreview(frame, payload, {
    onPluginAction,
    // Counts up from the latest state, so two resets before the next render both count.
    resetRuntime: () => setRestarts((count) => count + 1),
  });
  usePlayerChords(frame);

  // A new `attempt` is a new key, so React discards the iframe and loads a fresh one. Until it is
  // ready it is only invisible, so it keeps its size while loading.
  return (
    <UniversalDeviceSimulator width={deviceW} height={deviceH} deviceType={deviceType} scaleMode={scale}>
      <iframe
        key={attempt}
        ref={frame}
        className={clsx('absolute inset-0 size-full', !ready && 'invisible')}
        title={t('stage.trial.trial_stage', '本幕试用')}
        src={resolveModulePlayerUrl('stage-preview')}
        allow="autoplay; microphone"
      />
      {(!ready || error) && (
        <div
          className={clsx('stage-trial-notice', ready && 'is-band')}
          role={error ? 'alert' : 'status'}
          style={{ zoom: 1 / scale }}
        >
          {error ?? t('stage.trial.loading_stage', '正在加载本幕…')}
          {error && (
            <StudioButton size="compact" onClick={retry}>
              {t('common.retry', '重试')}
            </StudioButton>
          )}
        </div>
      )}
    </UniversalDeviceSimulator>
  );
}

function usePayload(hostVariables: VariableValues, resetKey: number): TrialPayload {
  const {
    context,
    snapshot,
    currentStage,
    resources,
    themeLayout,
    bgContext,
    projectRoot,
    deviceW,
    deviceH,
    bgNaturalRatio,
    stageLength: duration,
  } = useStageSession();
  const systemTexts = useStageSystemTexts();
  const story = snapshot?.variables.importantInfo;
  const interaction = context && snapshot && findTargetInteraction(snapshot, context);
  // Without an interaction, the timeout is 0 and the question is empty. Both are taken out as
  // plain values, so they can be compared as dependencies below.
  const { timeoutSeconds = 0, choicePrompt: question = '' } = interaction ?? {};
  // On an untimed background the stickers lose their time windows, as their blocks in the timeline
  // promise. Without the memo, this case would make a new stage, and so a new payload, on every
  // render.
  const stage = useMemo(
    () =>
      isUntimed(bgContext) ? { ...currentStage, entities: withoutTimeWindows(currentStage.entities) } : currentStage,
    [currentStage, bgContext],
  );
  // The payload stays the same object until a dependency changes, so a field added here must be
  // listed below too, or the player gets an old value. The caller should keep `hostVariables` the
  // same object while nothing in it changes. Fields after the spread replace compiled ones of the
  // same name.
  return useMemo(
    () => ({
      ...compileStageMediaPreview(stage, trialGlobalVariables(story, hostVariables), resources),
      resources: resources ?? createEmptyPloqResources(),
      systemTexts,
      readOnlyGlobalVariables: Object.keys(hostVariables),
      previewRespectVisibility: true,
      themeLayout: themeLayout ?? null,
      background: bgContext,
      projectRoot: projectRoot ?? undefined,
      containerW: deviceW,
      containerH: deviceH,
      bgNaturalRatio,
      question,
      timeoutSeconds,
      resetKey,
      duration,
    }),
    [
      stage,
      story,
      hostVariables,
      resources,
      systemTexts,
      themeLayout,
      bgContext,
      projectRoot,
      deviceW,
      deviceH,
      bgNaturalRatio,
      question,
      timeoutSeconds,
      resetKey,
      duration,
    ],
  );
}
