/** The values and texts that stickers show while a stage is edited. */
import { useMemo } from 'react';
import { endingSystemTextValues, type StageSystemTexts } from '#core';
import { type PloqSnapshot, resolveEndingCopy, type StageLocalVariable, type VariableValue } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { copyVariantOf, findEndingScene, resolveEndingSeedPresentation } from '#studio/state/stages/endings.ts';
import { type StageSession, useStageSession } from './session/session.ts';

export type VariableValues = Readonly<Record<string, VariableValue>>;
type StoryVariables = PloqSnapshot['variables']['importantInfo'];

export function trialGlobalVariables(story: StoryVariables = [], host: VariableValues): VariableValues {
  return { ...Object.fromEntries(story.map(({ name, initialValue }) => [name, initialValue])), ...host };
}

/** The values that stickers show. A bare name means the stage's first variable of that name, or else the story's. */
export function monitorVariableValues(
  story: StoryVariables = [],
  locals: readonly StageLocalVariable[],
  host: VariableValues,
): VariableValues {
  const entries = (scope: string, name: string, value: VariableValue) => [
    [`${scope}:${name}`, value],
    [name, value],
  ];
  return Object.fromEntries([
    ...story.flatMap(({ name, initialValue }) => entries('global', name, initialValue)),
    ...locals.toReversed().flatMap(({ name, defaultValue }) => entries('local', name, defaultValue)),
    ...Object.entries(host).map(([name, value]) => [`global:${name}`, value]),
  ]);
}

/** The ending's presentation as JSON, so that an equal one causes no redraw. */
function endingPresentationOf({ context, snapshot }: StageSession): string {
  if (!context || !snapshot) return '{}';
  const scene = findEndingScene(snapshot, context) ?? {};
  return JSON.stringify(resolveEndingSeedPresentation(snapshot, scene, context.endingVariant ?? 'failure'));
}

export function useStageSystemTexts(): StageSystemTexts {
  const language = useLanguage();
  const variant = useStageSession(({ context }) => copyVariantOf(context?.endingVariant ?? 'failure'));
  const presentation = useStageSession(endingPresentationOf);
  return useMemo(() => {
    const copy = resolveEndingCopy(variant, JSON.parse(presentation) as object, (key) => language.t(key, key));
    return endingSystemTextValues(copy, variant);
  }, [variant, presentation, language]);
}
