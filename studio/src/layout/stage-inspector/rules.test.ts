/*
 * Checks the rules behind the stage inspector as plain functions, with nothing rendered. Stickers
 * and stages are parsed from short literals through the schemas, which fill in the remaining
 * fields, and then go to the functions that the inspector's cards and lists call. Where a rule
 * yields a patch instead of a sticker, `patched` runs it through `updateStageEntity`, so those
 * assertions look at the resulting sticker and not at the patch. Many cases pin what must stay
 * untouched: the same stage object, foreign emitters, the text of a restyled button.
 */
import { describe, expect, test } from 'vitest';
import { resolveStageLayoutBoxes } from '#core';
import {
  DEFAULT_INTERACTION_LAYOUT,
  createMinimalPloqSnapshot,
  PloqVariableSchema,
  resolveStickerVisual,
  type StageEntity,
  StageEntitySchema,
  StageLocalVariableSchema,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { createDefaultStageEntity } from '#studio/state/stages/newStickers.ts';
import { collectSignalWiring } from '#studio/state/stages/signals.ts';
import { type StickerPatch, updateStageEntity } from '#studio/state/stages/stickers.ts';
import { bootActionOf, wireBootAction } from './behaviour/bootWiring.ts';
import { readNumber } from './card/edits.ts';
import { bindingCandidateKey, stageVariableCandidates } from './card/variableCandidates.ts';
import { entitySummary } from './entities/typeLabels.ts';
import { clampNineSliceInset, detectNineSliceIssues } from './kinds/look/nineSlice.ts';
import { stageMediaVariableCandidates } from './kinds/media/mediaCandidates.ts';
import { insertPointAfter, polygonOf, removePoint } from './kinds/polygon/points.ts';
import { nextVisibleIndex } from './kinds/polygon/spotlight.ts';
import { reorderStageEntities, toggleAll } from './layerOrder.ts';
import { actionsOf, createAction, withActions } from './signals/actionList.ts';
import { buildStickerStylePatch, pickStickerStyle } from './sticker-menu/stickerStyle.ts';

/**
 * `fields` is spread last, so a test can replace the id as well; two stickers in one test need
 * that, since otherwise both would be `e`.
 */
const sticker = (fields: object = {}) => StageEntitySchema.parse({ id: 'e', ...fields });
const stageOf = (...entities: object[]) => UniversalStageDataSchema.parse({ entities });

/**
 * The 200 by 50 size is expected again on the pasted button below, which proves that the size came
 * from the theme and not from the sticker.
 */
const themeLayout = { ...DEFAULT_INTERACTION_LAYOUT, optionFontSize: 33, optionWidth: 200, optionHeight: 50 };
/**
 * The stage holds this one entity, so `entities[0]` is the patched sticker. The theme goes along
 * because an update is worked out against the layout that the stage is shown with.
 */
const patched = (entity: StageEntity, patch: StickerPatch) =>
  updateStageEntity(stageOf(entity), entity.id, patch, { boxes: resolveStageLayoutBoxes(390, 844), themeLayout })
    .entities[0]!;

describe('layers', () => {
  // Read from the front, this is A 15, B 12, C 10, then the canvases K1 2 and K2 1. The array
  // order is deliberately different, so that a mix-up of the two orders shows.
  const stage = stageOf(
    { id: 'C', zIndex: 10 },
    { id: 'K1', type: 'canvas', zIndex: 2 },
    { id: 'A', zIndex: 15 },
    { id: 'B', zIndex: 12 },
    { id: 'K2', type: 'canvas', zIndex: 1 },
  );

  // Gaps count from the front: 0 lies before A and 5 after K2. C in gap 0 gives C, A, B, numbered
  // 40, 30, 20. A in gap 5 can't pass below the canvases, so it stops behind C. K2 in gap 0 rises
  // no higher than the front of the canvases, where it gets 2 and K1 gets 1.
  test.each([
    ['C', 0, 'C40 K12 A30 B20 K21'],
    ['A', 5, 'C30 K12 A20 B40 K21'],
    ['K2', 0, 'C20 K11 A40 B30 K22'],
  ])('%s dropped in gap %i stays in its own block', (id, gap, layers) => {
    const { entities } = reorderStageEntities(stage, id, gap);
    // Each part is an id followed by its zIndex, so `K12` means K1 at 2. The ids keep the array
    // order of the input: a move rewrites the numbers and leaves the array alone.
    expect(entities.map((entity) => entity.id + entity.zIndex).join(' ')).toBe(layers);
  });

  test('what changes nothing gives the same stage, so that an ending goes on following the default', () => {
    // B is second from the front, so the gaps on both sides of it, 1 and 2, leave it in place. C
    // is already last of its block when gap 5 is cut back to that block, and an unknown id moves
    // nothing.
    for (const [id, gap] of [
      ['B', 1],
      ['B', 2],
      ['C', 5],
      ['gone', 0],
    ] as const) {
      // `toBe` compares identity: an equal copy would fail here, because it would count as a
      // change of the stage.
      expect(reorderStageEntities(stage, id, gap)).toBe(stage);
    }
    const empty = stageOf();
    expect(toggleAll(empty, 'isLocked')).toBe(empty);
  });
});

describe('signals', () => {
  test('a single action keeps its details and its one delay when it becomes a list', () => {
    const entityState = { scale: 2 };
    // The receiver is written in the single form, with the action's fields on the receiver itself
    // and no `actions` list.
    const [receiver] = sticker({ receivers: [{ actionType: 'set_entity_state', entityState, delaySec: 3 }] }).receivers;
    // `withActions` returns a change and not a whole receiver, so it is spread over the old one.
    // The delay of 3 moves into the first action and the receiver's own becomes 0; with both kept,
    // the action would wait twice.
    const listed = { ...receiver!, ...withActions(receiver!, [...actionsOf(receiver!), createAction('emit_signal')]) };
    expect(listed).toMatchObject({ delaySec: 0, actions: [{ id: 'act-default', entityState, delaySec: 3 }, {}] });

    // With the first action gone, the receiver's own fields mirror the next one. `entityState` has
    // to arrive as undefined, or spreading the change would leave the old state behind. A delay
    // set on a receiver that already has a list stays where it is.
    const change = withActions({ ...listed, delaySec: 1 }, listed.actions.slice(1));
    expect(change).toMatchObject({ actionType: 'emit_signal', entityState: undefined, delaySec: 1 });
    // A receiver can't be left without an action: an empty list turns into one `play_animation`.
    expect(withActions(listed, []).actions).toMatchObject([{ actionType: 'play_animation' }]);
  });

  test('actions that broadcast count as senders, each sticker once', () => {
    // Names are trimmed, so the first two emitters are one signal and 门 is listed once. Its
    // receiver listens to a variable and therefore isn't a listener of 开. The second sticker has
    // no name and is listed by its id.
    const { senders, listeners } = collectSignalWiring([
      sticker({
        name: '门',
        emitters: [{ signalName: ' 开 ' }, { signalName: '开' }, {}],
        receivers: [{ listenSourceType: 'variable', listenSignal: '开' }],
      }),
      sticker({
        id: 'x',
        name: '',
        receivers: [{ listenSignal: '开', actions: [{ actionType: 'emit_signal', signalName: '亮' }] }],
      }),
    ]);
    expect(Object.fromEntries(senders)).toEqual({ 开: ['门'], 亮: ['x'] });
    expect(Object.fromEntries(listeners)).toEqual({ 开: ['x'] });
  });

  test('a boot action is wired, changed and taken away without touching what else a tap does', () => {
    const wire = (entity: StageEntity, action: string) => patched(entity, wireBootAction(entity, action));
    const plain = sticker({ emitters: [{ signalName: 'other' }] });
    const wired = wire(plain, 'advance');
    // The boot signal carries the sticker's id, here `e`, and is appended, so the emitter that was
    // there first keeps its place.
    expect(wired.emitters.map(({ signalName }) => signalName)).toEqual(['other', 'BOOT:editor:e']);
    expect(bootActionOf(wire(wired, 'retry'))).toBe('retry');
    // Taking the action away removes both the emitter and the receiver that wiring had added, down
    // to full equality with the sticker before.
    expect(wire(wired, '')).toEqual(plain);

    const boot = { actionType: 'plugin_action', pluginId: 'vts.boot', pluginActionId: 'advance' };
    // Here the boot action shares its signal and receiver with a sound, so neither can be treated
    // as belonging to the boot action alone.
    const withSound = sticker({
      emitters: [{ signalName: 'BOOT:e' }],
      receivers: [{ listenSignal: 'BOOT:e', actions: [{ actionType: 'play_audio' }, boot] }],
    });
    // The new action replaces the old one in its slot, after the sound.
    expect(wire(withSound, 'back').receivers).toMatchObject([
      { actions: [{ actionType: 'play_audio' }, { pluginActionId: 'back' }] },
    ]);
    // The emitter has to survive, since the sound still waits for its signal.
    expect(wire(withSound, '')).toMatchObject({
      emitters: withSound.emitters,
      receivers: [{ actions: [{ actionType: 'play_audio' }] }],
    });
  });
});

describe('variables', () => {
  const story = (name: string, initialValue: unknown) =>
    PloqVariableSchema.parse({ name, displayName: '', initialValue });

  test('the story’s come first, the player’s last and only once', () => {
    const locals = [StageLocalVariableSchema.parse({ name: 'hp' })];
    // `hp` exists in both scopes and is listed twice, because the prefix tells them apart. The
    // story also declares `__countdown_total`, yet it appears once, in the player's group at the
    // end.
    const candidates = stageVariableCandidates([story('hp', 1), story('__countdown_total', 1)], locals, false);
    expect(candidates.map(({ name }) => name)).toEqual([
      'global:hp',
      'local:hp',
      'global:__countdown_remaining',
      'global:__countdown_total',
    ]);
  });

  test('a name that says where its variable lives keeps it', () => {
    // The binding's type supplies the prefix for a bare name. A name that already has one wins
    // over the type, as in the third case.
    expect(bindingCandidateKey('local_var', 'hp')).toBe('local:hp');
    expect(bindingCandidateKey('global_var', 'hp')).toBe('global:hp');
    expect(bindingCandidateKey('local_var', 'global:hp')).toBe('global:hp');
  });

  test.each([
    ['', ['image', 'video']],
    ['a.M3U8?t=1', ['video']],
    ['data:image/png;base64,', ['image']],
    ['pooled', ['image']],
    ['https://x/a.mp3', []],
    ['game-asset://a', ['image', 'video']],
    ['word', []],
    [3, []],
  ])('a variable that holds %j may feed %j', (value, kinds) => {
    const resources = createMinimalPloqSnapshot().resources!;
    resources.images.assets.push({ id: 'pooled', name: '', url: '' });
    const candidates = stageVariableCandidates([story('url', value)], [], false);
    // Kinds are tried in the order image, video, which is the order the expected lists must have.
    const fed = (['image', 'video'] as const).filter(
      (kind) => stageMediaVariableCandidates(candidates, resources, kind).length,
    );
    expect(fed).toEqual(kinds);
  });
});

describe('styles and labels', () => {
  test('the style of a button that follows the theme is the one that shows', () => {
    const themed = createDefaultStageEntity('button', 0);
    const free = sticker({ visual: { text: '甲' }, transform: { x: 0.2 } });
    // The style is picked with the theme resolved into it. Text and position belong to the target
    // sticker and stay: 甲 and x 0.2.
    const pasted = patched(free, buildStickerStylePatch(free, pickStickerStyle(themed, themeLayout)));
    expect(pasted.visual).toEqual({ ...resolveStickerVisual(themed, themeLayout), text: '甲' });
    expect(pasted.transform).toMatchObject({ x: 0.2, fixedSize: { width: 200, height: 50 } });

    // The other way round, a themed button that receives a style stops inheriting, as the theme
    // would otherwise cover what was pasted. Its `layoutMode` remains.
    const turned = sticker({ transform: { rotation: 20 } });
    expect(patched(themed, buildStickerStylePatch(themed, pickStickerStyle(turned, themeLayout)))).toMatchObject({
      layoutMode: 'layout',
      styleInherit: false,
      transform: { rotation: 20 },
    });
  });

  test('a label sums a sticker up', () => {
    // The output list passed below is empty, so the branch is shown by its raw id. After the type,
    // the rotation and the branch, the emitter and the lock are merely counted as +2.
    const busy = sticker({
      draggable: { enabled: true, type: 'rotate' },
      triggerBinding: { mode: 'output', outputId: 'gone' },
      emitters: [{}],
      isLocked: true,
    });
    expect(entitySummary(busy, [], translate)).toBe('按钮 / 文本 · 旋转 · 分支: gone · +2');
  });
});

describe('shapes', () => {
  test('a vertex goes in halfway to the next one, and three always stay', () => {
    // An empty point list gives the default square of four points. The vertex after `pt_2` lands
    // at index 2, in the middle of the right edge.
    const square = polygonOf(sticker({ polygonConfig: { points: [] } }));
    expect(insertPointAfter({ ...square, activePointId: 'pt_2' }).points[2]).toMatchObject({
      name: '点 5',
      x: 1,
      y: 0.5,
    });
    // After the last vertex the next one is the first again, so the new point is the middle of the
    // closing edge, at (0, 0.5).
    expect(insertPointAfter(square).points[4]).toMatchObject({ x: 0, y: 0.5 });
    // Removing the active vertex passes the selection on to the following one. With three left, a
    // further removal changes nothing.
    const triangle = removePoint({ ...square, activePointId: 'pt_1' }, 'pt_1');
    expect(triangle.activePointId).toBe('pt_2');
    expect(removePoint(triangle, 'pt_2')).toEqual(triangle);
  });

  test('an inset is a whole number of pixels within its limits, and must leave a middle', () => {
    // 12.6 rounds to 13, -4 and 900 are held to the limits 0 and 500, and NaN becomes 0.
    expect([12.6, -4, 900, '', Number.NaN].map(clampNineSliceInset)).toEqual([13, 0, 500, 0, 0]);
    // Left and right take 150 + 150 = 300, the full width, so no middle is left. Top and bottom
    // take 199 of 200, and that one pixel is enough.
    const insets = { top: 100, right: 150, bottom: 99, left: 150 };
    expect(detectNineSliceIssues(insets, { width: 300, height: 200 })).toEqual(['horizontal_overlap']);
  });

  test('the next visible one is found round the end, from wherever the search starts', () => {
    const order = ['a', 'b', 'c', 'd', 'e'];
    // `new Set('b')` holds the single id `b`. Starts outside the list wrap round its length of 5:
    // -4 is index 1 and 12 is index 2. A start on a visible entry returns that entry itself.
    expect([3, 1, -4, 12].map((start) => nextVisibleIndex(order, new Set('b'), start))).toEqual([1, 1, 1, 1]);
    expect(nextVisibleIndex(order, new Set(), 3)).toBe(-1);
  });
});

test('a typed value is a number also in the wide digits of an input method', () => {
  // The full-width minus and the ideographic full stop are read as `-` and `.`. A blank gives
  // undefined, although `Number(' ')` would be 0, and `1e999` is refused because it overflows to
  // Infinity.
  expect(['１０', '－2。5', '十', ' ', '1e999'].map(readNumber)).toEqual([10, -2.5, undefined, undefined, undefined]);
});
