/*
 * Checks how the editor changes a story's stages: reading and writing them by address, making,
 * copying, patching and deleting stickers, and binding them to exits. Most stages are parsed by
 * the schema first, so tests name only the fields that matter. Tests go on comparing with the
 * input after an edit, so an edit must not write into it. Where `toBe` is used, an edit without
 * effect must give back the very same object, or an untouched part must stay shared.
 */
import { expect, test, vi } from 'vitest';
import { EMPTY_UNIVERSAL_STAGE, placeStageEntity, resolveStageLayoutBoxes, resolveStageSurface } from '#core';
import {
  buttonSizeFromLayout,
  ingestPloqEntries,
  type StageEntity,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { withoutField } from '../edits/records.ts';
import { applyDefaultEndingStage, type StageAddress } from './endings.ts';
import { cloneStageEntity, createDefaultStageEntity, nextCopyName } from './newStickers.ts';
import { updateStageOutput, withBoundOutput } from './outputs.ts';
import { extractCurrentStageData, parseStage, updateStageSessionSnapshot } from './stageData.ts';
import { deleteStageEntity, type StickerChange, updateStageEntity } from './stickers.ts';

const stageOf = (...entities: object[]) => UniversalStageDataSchema.parse({ entities });
const SETTING = { boxes: resolveStageLayoutBoxes(1000, 500), themeLayout: undefined };

/**
 * The first chapter holds none of the stages that are edited below, so it shows whether an edit
 * leaves alone what it doesn't concern.
 */
const work = ingestPloqEntries(
  buildWork({
    chapters: [
      buildChapter({ scenes: [buildScene('opening', { isEntry: true })] }),
      buildChapter({
        scenes: [buildScene('way'), buildScene('lost'), buildScene('won', { endingType: 'victory' })],
        interactions: [buildInteraction('ask')],
        connections: [buildConnection('way', 'way-end', 'ask')],
      }),
    ],
  }),
);
const add = (stage: UniversalStageData) => ({
  ...stage,
  entities: [...stage.entities, ...stageOf({ id: 'new' }).entities],
});

// `ask` is in the second chapter while its address says index 0, so it must be found by its id.
test.each<StageAddress>([
  // The chapters have changed places since it was opened.
  { targetType: 'interaction', targetId: 'ask', chapterIndex: 0 },
  { targetType: 'ending', targetId: 'won', endingVariant: 'victory' },
  { targetType: 'ending-default', targetId: 'failure' },
  { targetType: 'loading', targetId: 'loading' },
])('the stage of $targetType is written where it is read, and only by an edit that changes it', (target) => {
  expect(updateStageSessionSnapshot(work, target, (stage) => stage)).toBe(work);
  const edited = updateStageSessionSnapshot(work, target, add);
  expect(extractCurrentStageData(target, edited)).toEqual(add(extractCurrentStageData(target, work)));
  expect(edited.chapters[0]).toBe(work.chapters[0]);
});

test('an ending follows the default until it is edited, and again when it is sent back', () => {
  const lost: StageAddress = { targetType: 'ending', targetId: 'lost' };
  const count = (snapshot: typeof work) => extractCurrentStageData(lost, snapshot).entities.length;
  const themed = updateStageSessionSnapshot(work, { targetType: 'ending-default', targetId: 'failure' }, add);
  // The first edit of `lost` starts from the stage it inherits, so it has the default's new
  // sticker and one more: 2 above the start. Sent back, it shows only the default's: 1.
  const own = updateStageSessionSnapshot(themed, lost, add);
  expect(
    [themed, own, applyDefaultEndingStage(own, 'failure', ['lost'])].map((next) => count(next) - count(work)),
  ).toEqual([1, 2, 1]);

  expect(updateStageSessionSnapshot(work, { ...lost, targetId: 'gone' }, add)).toBe(work);
  // One wrong id is enough to refuse the whole list, though `lost` before it is valid, and the
  // message names that id.
  for (const id of ['way', 'won', 'opening'])
    expect(() => applyDefaultEndingStage(own, 'failure', ['lost', id])).toThrow(id);
  expect(() => applyDefaultEndingStage(own, 'failure', ['gone'])).toThrow('存在未找到的终局场景');
});

test('stickers and outputs of one millisecond differ, and each takes the next layer of its kind', () => {
  // With the clock held at 7, ids can differ only by the suffix that is added when an id is taken.
  vi.spyOn(Date, 'now').mockReturnValue(7);
  const stickers: StageEntity[] = [];
  for (const type of ['button', 'canvas', 'image', 'canvas'] as const)
    stickers.push(createDefaultStageEntity(type, stickers.length, stickers));
  // Buttons and images are numbered by their place in the list, so the image at index 2 is called
  // 3, while canvases are counted among themselves. Layers start at 1 for canvases and at 10 for
  // the others.
  expect(stickers.map(({ id, name, zIndex }) => `${id} ${name} ${zIndex}`)).toEqual([
    'ent-7 按钮贴片 1 10',
    'ent-7-1 画布 1 1',
    'ent-7-2 图片贴片 3 11',
    'ent-7-3 画布 2 2',
  ]);
  const bound = withBoundOutput(
    withBoundOutput({ ...EMPTY_UNIVERSAL_STAGE, entities: stickers }, 'ent-7', '按钮文字'),
    'ent-7-2',
    '二',
  );
  expect(bound.outputs.map(({ id }) => id)).toEqual(['out-7', 'out-7-1']);
  expect(updateStageOutput(bound, 'out-7', { name: '开门' }).entities[0]!.visual.text).toBe('开门');
});

test('a copy lies beside its source and its other copies, with a name and signals of its own', () => {
  const wiring = {
    emitters: [{ id: 'e', signalName: 'BOOT:editor:a' }],
    receivers: [{ listenSignal: 'BOOT:editor:a' }, { id: 'r', listenSignal: 'other' }, { listenSignal: 'PF:a:down' }],
  };
  const [source] = stageOf({ id: 'a', name: '门', ...wiring }).entities as [StageEntity];
  const first = cloneStageEntity(source, [source], { width: 1000, height: 500 });
  const second = cloneStageEntity(source, [source, first], { width: 1000, height: 500 });
  // The shift is equal both ways: 0.02 of 1000 and 0.04 of 500 are both 20. The suffixes `s1` and
  // `s2` run on from the emitters to the receivers, and receivers without an id take no number.
  expect(second).toMatchObject({
    name: '门 副本 2',
    transform: { x: 0.02, y: 0.04 },
    emitters: [{ id: `${second.id}-s1`, signalName: `BOOT:editor:${second.id}` }],
    receivers: [
      { listenSignal: `BOOT:editor:${second.id}` },
      { id: `${second.id}-s2`, listenSignal: 'other' },
      { listenSignal: `PF:${second.id}:down` },
    ],
  });
  // A name that consists of the copy suffix alone is kept whole, not stripped to nothing.
  expect(nextCopyName('副本', [])).toBe('副本 副本');
});

test('a sticker that reacts to itself has copies that do so too, each for itself', () => {
  const hears = (...signals: string[]) => ({ receivers: signals.map((listenSignal) => ({ listenSignal })) });
  const sent = ['信号_1', '信号_2', '门铃'].map((signalName) => ({ signalName }));
  const coin = { id: 'coin', emitters: sent, ...hears('信号_1', '信号_2', '门铃') };
  // `门铃` also reaches the door, and the copy goes on sending it under that name. The other two
  // stay within the coin and get the next free numbers, 3 and 4.
  const { entities } = stageOf(coin, { id: 'door', ...hears('门铃') });
  const copy = cloneStageEntity(entities[0]!, entities, { width: 1000, height: 500 });
  expect(copy.emitters.map(({ signalName }) => signalName)).toEqual(['信号_3', '信号_4', '门铃']);
  expect(copy.receivers.map(({ listenSignal }) => listenSignal)).toEqual(['信号_3', '信号_4', '门铃']);
});

test('a patch changes what it names and what depends on that, and nothing else', () => {
  const transform = { lockAspectRatio: false, fixedSize: { width: 9, height: 9 } };
  const stage = stageOf(
    {
      id: 'a',
      anchorMode: 'canvas',
      anchorCanvasId: 'tray',
      referenceRatio: 1,
      transform,
      visual: { text: '字', backgroundFit: 'repeat' },
    },
    { id: 'tray', type: 'canvas' },
  );
  const patched = (change: StickerChange) => updateStageEntity(stage, 'a', change, SETTING);
  const sticker = (change: StickerChange) => patched(change).entities[0]!;

  expect(patched({ name: stage.entities[0]!.name, visual: { text: '字' } })).toBe(stage);
  expect(patched({ zIndex: 3 }).entities[1]).toBe(stage.entities[1]);
  // Setting `imageFit` clears `backgroundFit`. `toEqual` treats undefined like a missing field,
  // which is how the cleared field is stored.
  expect(sticker({ visual: { imageFit: 'fill' } }).visual).toEqual({
    ...stage.entities[0]!.visual,
    imageFit: 'fill',
    backgroundFit: undefined,
  });
  expect(sticker({ anchorMode: 'device' })).not.toHaveProperty('referenceRatio');
  // `transform` is replaced rather than merged, so leaving `fixedSize` out is enough to clear it.
  expect(
    sticker((latest) => ({ transform: withoutField(latest.transform, 'fixedSize') })).transform,
  ).not.toHaveProperty('fixedSize');
  expect(deleteStageEntity(stage, 'tray').entities).toEqual([
    { ...stage.entities[0], anchorMode: 'reference', anchorCanvasId: undefined },
  ]);
});

test('a stage written by hand is read with all its defaults, or refused', () => {
  expect(parseStage({ entities: [{ id: 'a' }] }).entities[0]).toMatchObject({ receivers: [], transform: { x: 0 } });
  expect(() => parseStage('text')).toThrow('预制件没有有效的画面编排数据');
});

test('a sticker without a name of its own is called after its exit, which viewers read in the star chart', () => {
  const zone = createDefaultStageEntity('polygon', 2);
  const outputs = [
    { id: 'catch', name: '接住' },
    { id: 'drop', name: '松手' },
  ];
  const stage = UniversalStageDataSchema.parse({ entities: [zone, { ...zone, id: 'own', name: '杯子' }], outputs });
  const bound = (from: UniversalStageData, id: string, outputId: string) =>
    updateStageEntity(from, id, { triggerBinding: { mode: 'output', outputId } }, SETTING);
  const names = ({ entities }: UniversalStageData) => entities.map(({ name }) => name);

  // `zone` still has its default name and takes the exit's; `own` has a name given by hand and
  // keeps it.
  const both = bound(bound(stage, zone.id, 'catch'), 'own', 'catch');
  expect(names(both)).toEqual(['接住', '杯子']);
  // A name taken from an exit doesn't count as the sticker's own, so it changes again with the
  // next exit.
  expect(names(bound(both, zone.id, 'drop'))).toEqual(['松手', '杯子']);
  expect(names(updateStageOutput(both, 'catch', { name: '抓住' }))).toEqual(['抓住', '杯子']);
  expect(names(withBoundOutput(stage, zone.id, '躲开'))).toEqual(['躲开', '杯子']);
});

test.each([
  ['the device', 390, 844, true],
  ['a larger screen', 1080, 1920, false],
])(
  "a button dragged out of the theme's layout keeps its text size on a stage framed for %s",
  (_, baseWidth, baseHeight, isResponsive) => {
    const button = createDefaultStageEntity('button', 0);
    const stage = { ...stageOf(button), baseWidth, baseHeight };
    const setting = { ...SETTING, boxes: resolveStageLayoutBoxes(390, 844) };
    // The button gets the theme's own size and only its `y` differs, which is enough to take it
    // out of the layout.
    const transform = { ...button.transform, ...buttonSizeFromLayout(), y: -0.2 };
    const freed = updateStageEntity(stage, button.id, { transform }, setting).entities[0]!;
    const { geometry } = placeStageEntity(freed, resolveStageSurface(stage, 390, 844), []);
    // On a frame of the device's size the scale is 1 and the button stays responsive. A 1080 by
    // 1920 frame is scaled down to fit 390 by 844, so keepingTextSize gives the button a fixed
    // size, which shows as an unlocked aspect ratio.
    expect(geometry).toMatchObject({ visualScale: 1, pixelW: 100, pixelH: 40 });
    expect(freed).toMatchObject({ layoutMode: 'free', transform: { lockAspectRatio: isResponsive } });
  },
);
