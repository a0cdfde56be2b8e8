/*
 * Tests how stored loading screens are brought to the current format, and how a boot state is told
 * to the screen as variables. Most cases start from today's default screen, turn it into an older
 * form and compare what the normalizer makes of it. The points at stake are that unedited defaults
 * are updated, edited screens are left alone, and old theme and background settings end up in the
 * stage itself.
 */
import { expect, test } from 'vitest';
import { DEFAULT_INTERACTION_LAYOUT } from '../ploq/interaction-layout.ts';
import { buildBootVariables, createDefaultLoadingScreen } from '../ploq/loading-screen.ts';
import type { StageEntity } from '../ploq/stage.ts';
import { normalizeLoadingScreen } from './loadingScreen.ts';

/**
 * Passes no themes, which also shows that missing themes don't stop the conversion.
 */
const entitiesOf = (stored: unknown) => normalizeLoadingScreen(stored, undefined).stage.entities;

test('a work without a loading screen gets the default one, which then stays as it is', () => {
  const screen = normalizeLoadingScreen(undefined, [], 'landscape');
  expect(screen.stage).toMatchObject({ orientation: 'landscape', baseWidth: 1920, baseHeight: 1080 });
  expect(normalizeLoadingScreen(screen, [], 'landscape')).toEqual(screen);
  // An unknown orientation falls back to portrait, the same as giving none.
  expect(normalizeLoadingScreen(undefined, [], 'diagonal')).toEqual(createDefaultLoadingScreen());
  // The default stands in for a missing screen only. A stored object without a stage gets an empty
  // stage.
  expect(entitiesOf({})).toEqual([]);
});

/**
 * Builds the default screen as older versions stored it: without `fixedSize`, and with the given
 * ratio lock on the controls that have one today. `change` can then edit single entities.
 */
function olderDefault(
  lockAspectRatio: boolean,
  change: (entity: StageEntity, position: number) => object = () => ({}),
) {
  const { stage } = createDefaultLoadingScreen();
  const entities = stage.entities.map((entity, position) => {
    const { fixedSize, ...transform } = entity.transform;
    const older = fixedSize ? { ...entity, transform: { ...transform, lockAspectRatio } } : entity;
    return { ...older, ...change(older, position) };
  });
  return { stage: { ...stage, entities } };
}

test('exactly the default screens of older versions get controls of a fixed size', () => {
  const today = createDefaultLoadingScreen().stage.entities;
  // Older defaults existed with the ratio locked and unlocked, and both have to be recognised.
  expect(entitiesOf(olderDefault(true))).toEqual(today);
  expect(entitiesOf(olderDefault(false))).toEqual(today);
  // One changed name makes the screen an edited one, so even its untouched controls keep their old
  // sizes.
  const edited = olderDefault(true, ({ name }, position) => (position === 3 ? { name: `${name}!` } : {}));
  expect(entitiesOf(edited)).toEqual(edited.stage.entities);
});

test("a screen that followed the theme keeps the theme's look, whatever is damaged in the theme", () => {
  // The font size is text instead of a number. Only this member falls back to its default, which
  // is why 14 is expected below while the colour from the theme is kept.
  const layout = { ...DEFAULT_INTERACTION_LAYOUT, titleFontSize: 30, optionTextColor: '#123456', optionFontSize: '20' };
  const screen = normalizeLoadingScreen({ ...olderDefault(true), inheritTheme: true }, [
    { nodeType: 'interaction', layout },
  ]);
  const [progress, message, permission] = screen.stage.entities;
  expect(screen).not.toHaveProperty('inheritTheme');
  expect(progress).toMatchObject({ progress: { fillColor: '' }, visual: { fontColor: '#123456' } });
  expect(message!.visual).toMatchObject({ fontSize: 30, backgroundType: 'none' });
  expect(permission).toMatchObject({ visual: { text: '授权并继续', fontSize: 14, fontColor: '#123456' } });
  // A screen that followed the theme skips the size repair, although it otherwise looks like an
  // older default.
  expect(permission!.transform).not.toHaveProperty('fixedSize');
});

test('the single background of older versions becomes the lowest entity', () => {
  const { stage } = createDefaultLoadingScreen();
  const video = { type: 'video', sourceType: 'variable', fit: 'contain' };
  // The background goes one below the lowest layer, so -11 means that the default screen already
  // uses -10.
  expect(entitiesOf({ stage, background: video })[0]).toMatchObject({
    id: 'legacy-loading-media',
    type: 'video',
    zIndex: -11,
    video: { sourceType: 'variable', variableName: 'global:__boot_video_url', fit: 'contain' },
  });
  const taken = { entities: [{ id: 'legacy-loading-media' }] };
  // The id is taken, so a suffix is added. With no layer as low as -10 on this stage, the
  // background gets -10, its highest possible value.
  expect(entitiesOf({ stage: taken, background: { type: 'image', assetId: 'a.png' } })[0]).toMatchObject({
    id: 'legacy-loading-media-migrated',
    zIndex: -10,
    visual: { backgroundAssetId: 'a.png', backgroundSourceType: 'asset' },
  });
  // Nothing is added for this type, so the count is that of the default screen.
  expect(entitiesOf({ stage, background: { type: 'none' } })).toHaveLength(9);
  // A stage with something unreadable on it keeps its background all the same.
  expect(entitiesOf({ stage: { entities: [{}] }, background: { type: 'cover' } })).toMatchObject([
    { visual: { backgroundVariableName: 'global:__boot_cover_url' } },
    {},
  ]);
});

// Each row pairs a state with the variables that matter for it. Progress stops at 100, an error
// replaces the message and hides the start button, and a start request in progress hides the retry
// button.
test.each([
  [
    { progress: 140, label: 'Loading' },
    { progress: 100, message: 'Loading', show_progress: true, show_retry: false },
  ],
  [
    { needsUserGesture: true, gestureType: 'permission' },
    { show_permission: true, show_start: false },
  ],
  [{ needsUserGesture: true }, { show_permission: false, show_start: true }],
  [
    { needsUserGesture: true, errorMessage: 'Lost' },
    { message: 'Lost', show_start: false, show_progress: false, show_retry: true },
  ],
  [
    { errorMessage: 'Lost', isStartRequesting: true },
    { start_busy: true, show_retry: false },
  ],
  [{ canRetry: true }, { show_retry: true, show_progress: true }],
])('the boot state %j is told as %j', (state, expected) => {
  // The rows leave out the common prefix, so `show_retry` is compared as `__boot_show_retry`.
  const named = Object.entries(expected).map(([name, value]) => [`__boot_${name}`, value]);
  expect(buildBootVariables(state)).toMatchObject(Object.fromEntries(named));
});
