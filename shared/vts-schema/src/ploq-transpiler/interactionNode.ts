import { normalizeInteractionNode } from '../normalizers/interactionNormalizer.ts';
import type {
  VtsCinematicFx,
  VtsCondition,
  VtsEffect,
  VtsInteractionNode,
  VtsOption,
  VtsSceneCinematicFx,
  VtsTransition,
} from '../player-package.ts';
import type { PloqConnection } from '../ploq/chapter.ts';
import { type CinematicFx, isCinematicClipActive, resolveCinematicFx } from '../ploq/cinematic-fx.ts';
import type { PloqInteraction } from '../ploq/interaction.ts';
import type { PloqCondition, PloqVariableEffect } from '../ploq/stage-behaviour.ts';
import { type PloqTheme, resolveActiveTheme } from '../ploq/theme.ts';
import { normalizeInteractionExits } from '../stage-branches.ts';

/** Builds the package's node. Returns undefined for an interaction without exits: viewers couldn't leave it. */
export function buildInteractionNode(
  interaction: PloqInteraction,
  connections: readonly PloqConnection[],
  themes?: readonly PloqTheme[],
): VtsInteractionNode | undefined {
  const theme = resolveActiveTheme(themes, 'interaction');
  const node =
    interaction.options?.length > 0
      ? (normalizeInteractionNode(interaction, theme?.layout) as unknown as PloqInteraction)
      : interaction;
  const exits = normalizeInteractionExits(node);
  if (exits.length === 0) return undefined;

  const { inheritTheme, videoAssetId, videoVolume } = node;
  // Works in memory may not be validated, so members with a default may be missing.
  const inheritThemeBgm = node.inheritThemeBgm ?? true;
  const music = (inheritThemeBgm && theme?.bgm) || node.bgm;
  const fx = toWireFx(resolveCinematicFx(theme?.fx, node.fx, node.inheritThemeFx));
  return {
    id: node.id,
    type: 'interaction',
    prompt: node.choicePrompt,
    label: node.label,
    slugline: node.slugline,
    options: exits.map(({ id, name, requiredConditions, variableEffects }): VtsOption => {
      const transition = findOptionTransition(node.id, id, connections, exits);
      return {
        id,
        text: name,
        ...(requiredConditions.length > 0 && { conditions: requiredConditions.map(mapCondition) }),
        ...(variableEffects.length > 0 && { effects: variableEffects.map(mapEffect) }),
        ...(transition && { transition }),
      };
    }),
    inheritTheme,
    inheritThemeBgm,
    // Media are named by asset id. The player looks up their addresses.
    ...(videoAssetId && { video: { src: videoAssetId, loop: true }, videoVolume }),
    ...(music?.audioAssetId && {
      bgm: { audioId: music.audioAssetId, loop: music.loop ?? true, volume: music.volume ?? 100 },
    }),
    ...(fx && { fx }),
  };
}

/** Finds where an option leads. A handle that only ends with the option's id counts, unless it is another exit's. */
export function findOptionTransition(
  interactionId: string,
  optionId: string,
  connections: readonly PloqConnection[],
  exits: readonly { id: string }[],
): VtsTransition | undefined {
  const own = connections.filter(({ source, sourceHandle }) => source === interactionId && sourceHandle);
  const isOf = (id: string, handle: string) => handle === `option-${id}` || handle === id;
  const connection =
    own.find(({ sourceHandle }) => isOf(optionId, sourceHandle)) ??
    own.find(
      ({ sourceHandle }) => sourceHandle.endsWith(`-${optionId}`) && !exits.some(({ id }) => isOf(id, sourceHandle)),
    );
  return connection && { nextNodeId: connection.target };
}

function mapCondition({ variableName, operator, value }: PloqCondition): VtsCondition {
  return { type: 'variable', key: variableName, operator: mapConditionOperator(operator), value };
}

/** Players know every operator of the authoring format under the same name. */
function mapConditionOperator(operator: PloqCondition['operator']): VtsCondition['operator'] {
  return operator;
}

export function mapEffect({ variableName: key, operator, value }: PloqVariableEffect): VtsEffect {
  switch (operator) {
    case '=':
      return { type: 'setVariable', key, value };
    case '+':
      return { type: 'addVariable', key, value: Number(value) };
    case '-':
      return { type: 'addVariable', key, value: -Number(value) };
    case '*':
      return { type: 'mulVariable', key, value: Number(value) };
    case '/':
      return { type: 'divVariable', key, value: Number(value) };
  }
}

const FX_SLOTS = ['enter', 'idle', 'listening', 'urgency', 'hit', 'exit'] as const;

function toWireFx(fx?: CinematicFx | null): VtsCinematicFx | undefined {
  const wire: VtsCinematicFx = {};
  for (const slot of FX_SLOTS) {
    const clip = fx?.[slot];
    if (!isCinematicClipActive(clip)) continue;
    const { preset, intensity, durationMs } = clip;
    wire[slot] = { preset, intensity: intensity ?? 'm', ...(durationMs !== undefined && { durationMs }) };
  }
  return Object.keys(wire).length > 0 ? wire : undefined;
}

/** Keeps only the effects at the beginning and end, the two moments at which scenes have effects. */
export function toWireSceneFx(fx?: CinematicFx | null): VtsSceneCinematicFx | undefined {
  return toWireFx(fx && { enter: fx.enter, exit: fx.exit });
}
