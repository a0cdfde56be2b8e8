/*
 * Checks which ending a scene gets and what the default template puts on the screen. The shared
 * theme has a victory stage but no failure stage, so one fixture covers both an authored stage and
 * the fallback to the template. Stages built by the resolvers are then passed to `leadToChapter`,
 * which has to find its button by text and action.
 */
import { expect, test } from 'vitest';
import { DEFAULT_ENDING_THEME, PloqThemeSchema, UniversalStageDataSchema } from '#schema';
import {
  resolveAuthoredEndingStage,
  resolveEndingStage,
  resolvePlaybackEndingPresentation,
  resolvePlaybackEndingTheme,
} from './playback.ts';
import { buildLegacyEndingTemplate, leadToChapter } from './template.ts';

const stage = UniversalStageDataSchema.parse({});
const themes = [
  PloqThemeSchema.parse({
    id: 'e',
    name: 'e',
    nodeType: 'ending',
    ending: { failure: { headline: 'Lost' }, completion: {} },
    endingStage: { victory: stage },
  }),
];
const copy = { headline: 'H', subtext: 'S', buttons: ['First', 'Second'] };
const presentation = resolvePlaybackEndingPresentation(undefined, 'failure');

test("a scene's own presentation replaces the theme's, even when it has none", () => {
  expect(resolvePlaybackEndingTheme({}, themes).failure.headline).toBe('Lost');
  // Opting out without an `endingTheme` leaves nothing to merge, so the defaults come back instead
  // of "Lost".
  expect(resolvePlaybackEndingTheme({ inheritEndingTheme: false }, themes)).toEqual(DEFAULT_ENDING_THEME);
  // The button list has to be a copy, or changing it would change the shared defaults.
  expect(presentation.buttons).not.toBe(DEFAULT_ENDING_THEME.failure.buttons);
});

test('an authored stage is shown as it is, the scene before the theme', () => {
  const own = UniversalStageDataSchema.parse({});
  const independent = { inheritEndingTheme: false };
  // Opting out concerns only texts and looks: the theme's stage is still found. "completion" is
  // looked up as "victory".
  expect(resolveAuthoredEndingStage(independent, themes, 'completion')).toBe(themes[0]!.endingStage!.victory);
  expect(resolveEndingStage({ endingStage: { victory: own } }, themes, 'victory', presentation, copy)).toBe(own);
  // No failure stage exists, so the template answers: background, two text lines, two buttons and
  // the layout canvas make six.
  expect(resolveEndingStage(independent, themes, 'failure', presentation, copy).entities).toHaveLength(6);
});

test('the default template offers a retry after a failure, and the star map after both endings', () => {
  // The filter drops the background and the canvas itself, which are not anchored to the canvas.
  const controlsOf = (variant: 'victory' | 'failure') =>
    resolveEndingStage(null, [], variant, presentation, copy)
      .entities.filter(({ anchorCanvasId }) => anchorCanvasId === 'ending-layout')
      .map(({ dataBinding, transform, visual, receivers }) => [
        dataBinding.systemTextKey,
        transform.y,
        visual.text,
        visual.fontColor,
        receivers[0]?.actionType,
      ]);
  expect(controlsOf('failure')).toEqual([
    ['ending.headline', -0.32, '', '#ff453a', undefined],
    ['ending.subtext', -0.08, '', '#e5e5ea', undefined],
    ['ending.retry', 0.18, '', '#ffffff', 'system_retry'],
    ['ending.starmap', 0.38, '', '#ffffff', 'system_starmap'],
  ]);
  // The single button stands at 0.22 instead of 0.38, as there is no retry button above it.
  expect(controlsOf('victory')).toEqual([
    ['ending.headline', -0.32, '', '#ffd60a', undefined],
    ['ending.subtext', -0.08, '', '#e5e5ea', undefined],
    ['ending.starmap', 0.22, '', '#ffffff', 'system_starmap'],
  ]);
});

test('the default button can lead to the next chapter, also in a layout that the author has changed', () => {
  const screen = resolveEndingStage(null, [], 'victory', presentation, copy);
  // This button has the id and action of the default one, but no system text.
  const own = buildLegacyEndingTemplate('completion', presentation, copy).entities.at(-1)!;
  const actionsOf = (entities?: typeof screen.entities) =>
    entities?.flatMap(({ receivers }) => receivers.map(({ actionType, targetChapterIndex: n }) => [actionType, n]));
  // It comes first in the list, so a search by id or action alone would pick it.
  const led = leadToChapter({ ...screen, entities: [own, ...screen.entities] }, 2);
  expect(actionsOf(led?.entities)).toEqual([
    ['system_starmap', 0],
    ['system_restart', 2],
  ]);
  expect(leadToChapter({ ...screen, entities: [own] }, 2)).toBeUndefined();
});

test('the background is a picture only when there is one, and button texts keep their places', () => {
  const image = { ...presentation, backgroundType: 'image' as const };
  // The presentation asks for an image but names no asset, so the colour is used.
  const [background, , , retry, starmap] = buildLegacyEndingTemplate('failure', image, copy).entities;
  expect(background!.visual.backgroundType).toBe('color');
  expect([retry!.visual.text, starmap!.visual.text]).toEqual(['First', 'Second']);
  // With one button, the first text goes to the star map.
  const [pictured, , , only] = buildLegacyEndingTemplate(
    'completion',
    { ...image, backgroundAssetId: 'a' },
    copy,
  ).entities;
  expect(pictured!.visual).toMatchObject({ backgroundType: 'image', backgroundAssetId: 'a', imageFit: 'cover' });
  expect(only).toMatchObject({ visual: { text: 'First' }, transform: { x: 0 } });
});
