/*
 * Drives the whole stage inspector in a real browser and checks what its controls write to the
 * open document. `inspect` builds a work from partial stickers, opens it and mounts the pane; the
 * tests then act through labels and buttons and read the result back from the stage session. The
 * document and the view are state shared by all tests, so the document is closed after each one.
 * Where an edit may land late, the tests poll for it instead of reading once.
 */
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { hasBackgroundFill } from '#core';
import { ingestPloqEntries, StageEntitySchema } from '#schema';
import { buildChapter, buildInteraction, buildWork } from '#schema/testing/work-builder.ts';
import { Notices } from '#studio/components/notice.tsx';
import { getStageSession } from '#studio/layout/stage/session/session.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { createDefaultStageEntity } from '#studio/state/stages/newStickers.ts';
import { showStage } from '#studio/state/view/navigation.ts';
import { setView } from '#studio/state/view/viewState.ts';
import { sizeForPicture, sizeInShape } from './kinds/media/pictureShape.ts';
import { StageInspectorPane } from './StageInspectorPane.tsx';

/**
 * A minimal animation of 100 frames at 25 per second, which makes the 4.00s that the loop test
 * expects.
 */
const WAVES = `data:application/json,${JSON.stringify({ fr: 25, ip: 0, op: 100 })}#waves.json`;

afterEach(() => openDocument.close());

/** Two stages with the same stickers, of which the first is open and its first sticker selected. */
async function inspect(...entities: object[]) {
  // The id is set last, so the stickers are e0, e1 and so on in the order given, whatever ids they
  // came with.
  const stage = { entities: entities.map((entity, index) => ({ ...entity, id: `e${index}` })) };
  const interactions = ['one', 'two'].map((id) => buildInteraction(id, { stage }));
  const work = ingestPloqEntries(buildWork({ chapters: [buildChapter({ interactions })] }));
  // Added before the work is opened, so that a sticker can refer to the asset by its id 'waves'
  // from the first render.
  work.resources!.images.assets.push({ id: 'waves', name: '', url: WAVES });
  openDocument.open(work, null);
  showStage({ targetType: 'interaction', targetId: 'one' });
  setView({ selectedEntityId: 'e0' });
  await render(
    <div className="flex h-200 w-90">
      <StageInspectorPane />
      <Notices />
    </div>,
  );
}

/**
 * A function and not a constant, so that each assertion reads the sticker as it is after the
 * latest edit.
 */
const selected = () => getStageSession().selectedEntity!;
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

/**
 * Takes the last match because a label can occur more than once in the pane. Enter commits the
 * draft that `fill` leaves in the field.
 */
async function type(label: string, text: string) {
  await page.getByLabelText(label, { exact: true }).last().fill(text);
  await userEvent.keyboard('{Enter}');
}

async function choose(select: string, option: string | RegExp) {
  await button(select).last().click();
  await page.getByRole('menuitemradio', { name: option }).click();
}

test('looking at stickers of every kind writes nothing', async () => {
  // The kinds are read from the schema, so a kind added there is covered without a change here.
  await inspect(...StageEntitySchema.shape.type.unwrap().options.map((kind) => ({ type: kind, name: kind })));
  const before = openDocument.current;
  for (const { id, name } of getStageSession().entities) {
    setView({ selectedEntityId: id });
    // Waiting for the name field proves that the pane has shown this sticker before the next one
    // is selected.
    await expect.element(page.getByRole('textbox', { name: '组件名称' })).toHaveValue(name);
  }
  // Compares by identity, so even an edit that wrote equal values into a new document would fail.
  expect(openDocument.current).toBe(before);
});

test('a new button is bound to a new branch and turned, and leaves the theme only with its style', async () => {
  await inspect(createDefaultStageEntity('button', 0));
  await button('剧情分支').click();
  await button('新建').click();
  await userEvent.keyboard('{Enter}');
  expect(getStageSession().outputs).toMatchObject([{ id: selected().triggerBinding.outputId, name: '选项_1' }]);

  await type('文案内容', '开门');
  await type('旋转角度 (0~360°)', '-30');
  // A turn of -30 is stored as 330, within the range named by the label. Text and rotation leave
  // `styleInherit` true; only the font size chosen next clears it.
  expect(selected()).toMatchObject({ layoutMode: 'layout', styleInherit: true, transform: { rotation: 330 } });
  await button('16').click();
  expect(selected()).toMatchObject({ styleInherit: false, visual: { text: '开门', fontSize: 16 } });
});

test('the first background colour of a new picture sticker shows', async () => {
  await inspect(createDefaultStageEntity('image', 0));
  await page.getByTitle('transparent').first().click();
  await button('纯白').click();
  await expect.poll(() => hasBackgroundFill(selected())).toBe(true);
});

test('taps count in a local variable, and a guard reads it', async () => {
  await inspect({ name: '门' });
  await button(/本画面局部变量/).click();
  // The first name is typed with spaces around it and the second without. The second is refused as
  // a duplicate, which shows that the first was trimmed.
  await type('新局部变量名', ' taps ');
  await type('新局部变量名', 'taps');
  await expect.element(page.getByText('变量名已存在，请使用不同名称')).toBeVisible();

  await button('信号总线与微交互').click();
  await button('添加发射').click();
  await page.getByText('附加运算:').click();
  // As a number this text would overflow to Infinity, so the assertion below expects it to be kept
  // as the string '1e999'. The comparison value 'true', on the other hand, is expected as a
  // boolean.
  await type('运算值', '1e999');
  await button('添加响应').click();
  await expect.element(page.getByText('已连接 1 个监听贴片: 「门」')).toBeVisible();
  await page.getByText('附加前置条件 (If):').click();
  await type('比较值', 'true');
  await button('升级为多条件组').click();
  await choose('动作类型', '显现实体');
  // The player obeys the group whatever the source, so it stays in sight.
  await choose('监听来源', '变量条件达标');
  await expect.element(button('切换为单条件')).toBeVisible();

  expect(selected()).toMatchObject({
    emitters: [{ mutation: { variableName: 'local:taps', value: '1e999' } }],
    receivers: [
      {
        listenSignal: '信号_1',
        variableConditions: { conditions: [{ variableName: 'local:taps', compareValue: true }] },
        actionType: 'show_entity',
        actions: [{ actionType: 'show_entity' }],
      },
    ],
  });
});

test('a draft lands on its own stage, beside what was changed there meanwhile', async () => {
  await inspect({ emitters: [{ signalName: 'a' }] });
  // No Enter follows, so the text is still a draft when the emitters are doubled and the other
  // stage is shown.
  await page.getByLabelText('信号名称').fill('typed');
  getStageSession().updateEntity('e0', ({ emitters }) => ({ emitters: [...emitters, ...emitters] }));
  showStage({ targetType: 'interaction', targetId: 'two' });
  const signals = () =>
    openDocument.current!.chapters[0]!.interactions.map(({ stage }) =>
      stage!.entities[0]!.emitters.map(({ signalName }) => signalName),
    );
  // The draft must replace the first signal name on stage 'one' without undoing the doubling
  // there, so that stage ends with two emitters. Stage 'two' has a sticker with the same id and
  // must keep its single 'a'.
  await expect.poll(() => signals()[0]![0]).toBe('typed');
  expect(signals().map(({ length }) => length)).toEqual([2, 1]);
  expect(signals()[1]).toEqual(['a']);
});

test('what is written survives the next opening: a turned canvas, a zone at the edge, an older picture', async () => {
  await inspect(
    { type: 'canvas' },
    { type: 'image', anchorMode: 'device', referenceRatio: 1.5, transform: { x: 0.4 } },
  );
  await page.getByRole('spinbutton', { name: '旋转方向' }).fill('45');
  await userEvent.keyboard('{Enter}');
  setView({ selectedEntityId: 'e1' });
  await page.getByRole('group', { name: '填充模式' }).getByRole('button').click();
  await page.getByRole('menuitemradio', { name: '拉伸填满' }).click();
  await button('手势与拖拽物理').click();
  await page.getByText('允许手势按住拖拽/旋转').click();

  const { entities } = getStageSession();
  expect(entities).toMatchObject([
    { transform: { rotation: 45 } },
    { referenceRatio: 1.5, visual: { imageFit: 'fill' }, draggable: { enabled: true } },
  ]);
  // Parsing what was written must change nothing. A value that the schema would clamp, fill in or
  // drop would come back different when the work is opened again.
  expect(entities.map((entity) => StageEntitySchema.parse(entity))).toEqual(entities);
});

test('the cut of a loop is placed on the file’s own frames, in one edit for each drag', async () => {
  await inspect({ type: 'lottie', animated: { assetId: 'waves', playMode: 'segmented_loop' } });
  await expect.element(page.getByText('总长: 100 帧 25 FPS (4.00s)')).toBeVisible();
  // The set tells stickers apart by identity: the one before the drag, plus each new object seen
  // on a document change. A final size of 2 therefore means that the whole drag made exactly one
  // edit.
  const written = new Set([selected()]);
  const unsubscribe = openDocument.subscribe(() => written.add(selected()));
  const track = page.getByRole('group', { name: '帧切分轨道' });
  // The drag starts at the left end of the track and, with no target position given, ends at its
  // centre. Half of four seconds gives the 2 expected for both the end of the intro and the start
  // of the loop.
  await userEvent.dragAndDrop(track, track, { sourcePosition: { x: 4, y: 9 } });
  await expect
    .poll(() => selected().animated?.segmentedConfig)
    .toEqual({ introEndSec: 2, loopStartSec: 2, loopEndSec: 4 });
  unsubscribe();
  expect(written.size).toBe(2);
});

test('cards are dragged to another layer, and their menu spares a locked sticker', async () => {
  await inspect({ name: '甲', zIndex: 30, isLocked: true }, { name: '乙', zIndex: 20 });
  setView({ selectedEntityId: null });
  // The open card folds up, which moves the cards below it.
  await expect.poll(() => document.querySelector('.sticker-row.is-selected')).toBe(null);
  // Dropping near the top edge of 甲 puts 乙 in the gap before it. Of two rows the first gets layer
  // 30 and the second 20, and since the stage keeps its creation order, the list reads [20, 30].
  await userEvent.dragAndDrop(page.getByText('乙'), page.getByText('甲'), { targetPosition: { x: 4, y: 1 } });
  await expect.poll(() => getStageSession().entities.map(({ zIndex }) => zIndex)).toEqual([20, 30]);

  await page.getByText('甲').click({ button: 'right' });
  // The lock forbids deletion but not copying: the next step duplicates the same sticker and
  // expects the copy to be selected.
  await expect.element(page.getByRole('menuitem', { name: '删除' })).toHaveAttribute('aria-disabled', 'true');
  await page.getByRole('menuitem', { name: /^复制 / }).click();
  expect(selected().name).toBe('甲 副本');
});

test('a new sticker takes the shape of its picture: as large as before, and never larger than the screen', async () => {
  // A quarter of each side of the 390 by 844 screen is 97.5 by 211 pixels. Keeping that area at a
  // ratio of 2 gives about 202.8 by 101.4, hence 0.5201 and 0.1202. At a ratio of 100 the width
  // would be about 1434, so it is held at the full 390 and the height shrinks to 3.9, or 0.0046.
  const sizeFor = (ratio: number) => sizeInShape({ w: 0.25, h: 0.25 }, { width: 390, height: 844 }, ratio);
  expect([sizeFor(2), sizeFor(100)]).toEqual([
    { w: 0.5201, h: 0.1202 },
    { w: 1, h: 0.0046 },
  ]);

  await inspect({ type: 'image' });
  const picture = document.createElement('canvas');
  Object.assign(picture, { width: 200, height: 50 });
  const size = (await sizeForPicture(createDefaultStageEntity('image', 0), picture.toDataURL()))!;
  const { contentBox } = getStageSession().layoutBoxes;
  // Width and height are shares of different lengths, so they are turned into pixels before the
  // ratio is compared with the picture's 200 to 50.
  expect((size.w * contentBox.width) / (size.h * contentBox.height)).toBeCloseTo(4, 1);
});
