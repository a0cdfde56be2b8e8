/*
 * Checks how a picture's image layers survive closing, reopening, reloading, moving and
 * overwriting. The tests work through an editor session and then compare the reopened edit with
 * the files left in the project, so both what is shown and what is stored are covered. Edits reach
 * the files through a flush or a close, which is why these are awaited before the files are
 * inspected. Failures are injected as one-time rejections, so that the same session or the next
 * one can show how it recovers.
 */
import { expect, test, vi } from 'vitest';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { createSticker, createText, type StickerLayer } from '../layers/records.ts';
import { stubEditors, testPicture } from '../testEditor.ts';
import { transformPicture } from './commands.ts';
import { applyCrop } from './cropping.ts';
import { appendStickerLayers, appendTextLayers, deleteLayer, updateSticker } from './layerEdits.ts';
import { moveDocuments, moveLayerSources, moveSession } from './moves.ts';
import { overwriteImage } from './session.ts';

const FOLDER = '/film/.HV/edits/a_png';
/**
 * The id also picks the URL, so the source of layer "x" answers with the bytes "x". The source
 * must be set, because `isPersistableEditorLayer` leaves out layers without one and nothing would
 * be stored.
 */
const layerOf = (id: string): StickerLayer => ({ ...createSticker(`https://cdn/${id}`, 1), id, source: 'upload' });

/** A project in which a.png has the one layer "x". */
async function withLayer() {
  const stub = stubEditors();
  for (const id of ['x', 'y']) stub.answers[`cdn/${id}`] = new Blob([id]);
  const first = await stub.open();
  appendStickerLayers(first.editor, [layerOf('x')]);
  await first.close();
  // Edits the stored manifest behind the editor's back. The merge is shallow: `change` returns
  // just the top-level fields to replace, and a returned `layers` array replaces the whole list. A
  // manifest must already exist.
  const changeManifest = async (change: (manifest: { layers: object[] }) => object) => {
    const manifest = JSON.parse(await stub.files.get(`${FOLDER}/manifest.json`)!.text()) as { layers: object[] };
    stub.files.set(`${FOLDER}/manifest.json`, new Blob([JSON.stringify({ ...manifest, ...change(manifest) })]));
  };
  return { ...stub, changeManifest };
}

/**
 * Compares pixels by content, since a layer's `src` may differ after it was stored and opened
 * again.
 */
const bytesOf = async ({ src }: StickerLayer) => (await fetch(src)).text();

test('pictures whose names give one folder keep their own layers', async () => {
  const { open } = await withLayer();
  for (const [name, id] of [
    ['背景.png', 'x'],
    ['人物.png', 'y'],
  ] as const) {
    const { editor, close } = await open(name);
    expect(editor.state.edit.stickerLayers).toEqual([]);
    appendStickerLayers(editor, [layerOf(id)]);
    // Not awaited on purpose of the scenario: the next picture opens while this close may still be
    // writing, and the two must not mix although their names lead to one folder.
    void close();
  }
  const [ground, people] = [await open('背景.png'), await open('人物.png')];
  expect([ground, people].map(({ editor }) => editor.state.edit.layerOrder)).toEqual([['sticker:x'], ['sticker:y']]);
});

test('layers come onto another picture of the same name only after a question, which is asked once', async () => {
  const { open, files, project } = await withLayer();
  // Moving is reduced to deleting the source, so the old document is gone afterwards. The
  // destination can be checked by the call's arguments alone.
  const movePaths = vi.fn(async ([folder]: string[]) => project.deletePath(folder!));
  Object.assign(project, { pathExists: async () => true, movePaths });
  const ask = vi.spyOn(dialogRegistry, 'open');
  const layersOn = async (size: number, answer?: 'onConfirm' | 'onCancel') => {
    files.set('/film/a.png', await testPicture(size, size));
    // An answer is queued just for openings that should ask. The handler named by `answer` is
    // called at once, as if the author had pressed that button.
    if (answer) ask.mockImplementationOnce((_, props) => (props as Record<string, () => never>)[answer]!());
    const { editor, close } = await open();
    await close();
    return editor.state.edit.stickerLayers.length;
  };
  // Confirming at size 40 keeps the layer, and the second opening at 40 keeps it silently. Size 50
  // is another picture again, and cancelling there leaves no layers. Three openings thus make two
  // questions.
  expect([await layersOn(40, 'onConfirm'), await layersOn(40), await layersOn(50, 'onCancel')]).toEqual([1, 1, 0]);
  expect(ask).toHaveBeenCalledTimes(2);
  expect(movePaths).toHaveBeenCalledWith([FOLDER], expect.stringContaining('/film/.HV/originals/'), '/film');
  expect(await layersOn(50)).toBe(0);
});

test('undo brings back the pixels of a restored layer that was replaced or deleted, and a move writes none', async () => {
  const { open, namesIn, project } = await withLayer();
  const { editor, layerDocument, close } = await open();
  const steps = [
    () => updateSticker(editor, 'x', { src: 'https://cdn/y' }),
    () => updateSticker(editor, 'x', { xPct: 10 }),
    () => deleteLayer(editor, 'sticker:x'),
  ];
  for (const step of steps) {
    step();
    await layerDocument.flush();
  }
  // With its last layer deleted, `contentOf` returns null, so no manifest is kept. The undo below
  // therefore has to bring the layer back from more than the manifest.
  expect(namesIn(FOLDER)).not.toContain('manifest.json');
  while (editor.state.canUndoEdit) editor.stepEditHistory('undo');
  await close();
  // Counted after the close, so that writes caused by the undo steps or by closing would show up
  // here too.
  expect(project.writeBinaryFile).toHaveBeenCalledTimes(2);

  const again = await open();
  expect(await bytesOf(again.editor.state.edit.stickerLayers[0]!)).toBe('x');
  deleteLayer(again.editor, 'sticker:x');
  await again.close();
  expect(namesIn(FOLDER)).toEqual([]);
});

test('a crop and a turn that were not saved leave the layers in their places on the whole picture', async () => {
  const { open, changeManifest } = await withLayer();
  const { editor, layerDocument, close } = await open();
  appendTextLayers(editor, [createText()]);
  editor.set({ cropRect: { x: 50, y: 0, width: 50, height: 100 } });
  await applyCrop(editor);
  // The crop keeps the right half. A layer at 50 of the whole picture lands at (50 - 50) / 50 = 0,
  // and its width of 30 doubles to 60 because the picture is half as wide. The text moves and
  // grows in the same way.
  const shown = { stickerLayers: [{ xPct: 0, widthPct: 60 }], textLayers: [{ xPct: 0, fontSizePct: 12 }] };
  expect(editor.state.edit).toMatchObject(shown);
  // The raised revision makes the manifest count as changed. Its positions refer to the whole
  // picture, so the reload must convert them to the applied crop and arrive at the same numbers as
  // before.
  await changeManifest(() => ({ revision: 5 }));
  await layerDocument.reload();
  expect(editor.state.edit).toMatchObject(shown);
  transformPicture(editor, { rotation: 90, flipH: true, flipV: false });
  updateSticker(editor, 'x', { xPct: 30, yPct: 50 });
  editor.change({ bgHidden: true });
  await close();
  // Traced back from the shown position 30, 50: undoing the turn makes 30 across into 100 - 30 =
  // 70 down, and 50 down into 50 across, which mirroring leaves at 50. Undoing the crop gives 50 +
  // 50 / 2 = 75 across. The turn and the mirroring must not stay on the layer either.
  const kept = { xPct: 75, yPct: 70, widthPct: 30, rotation: 0, mirrored: false };
  expect((await open()).editor.state.edit).toMatchObject({ stickerLayers: [kept], bgHidden: false });
});

test('of a borrowed manifest only sound layers in its own folder are taken', async () => {
  const { open, changeManifest } = await withLayer();
  // The second "x" loses to the first with that id. "wide" is repaired by clamping, while the
  // entries after it are dropped: a path out of the folder, a position given as text, an inline
  // image and a null.
  await changeManifest(({ layers: [x] }) => ({
    layerOrder: ['wide', 'gone', 'wide'],
    layers: [
      x,
      { ...x, xPct: 1 },
      { ...x, id: 'wide', xPct: 120, widthPct: 0.1, opacity: 2, aspect: 0, note: 'kept' },
      { ...x, id: 'thief', src: 'layers/../../../certs/key.png' },
      { ...x, id: 'worded', xPct: '50' },
      { ...x, id: 'inline', src: 'data:image/png;base64,AA==' },
      null,
    ],
  }));
  // In the order, the unknown "gone" and the repeated "wide" disappear, and the unlisted "x" is
  // added at the end. The layers themselves stay in stored order, so "x" still comes first there.
  expect((await open()).editor.state.edit).toMatchObject({
    layerOrder: ['sticker:wide', 'sticker:x'],
    stickerLayers: [{ xPct: 50 }, { xPct: 100, widthPct: 0.5, opacity: 1, aspect: 1, note: 'kept' }],
  });
});

test('a load that fails loses no layers, and a write that fails is tried again', async () => {
  const { open, project, namesIn, answers } = await withLayer();
  const movePaths = vi.fn(async ([folder]: string[]) => project.deletePath(folder!));
  Object.assign(project, { pathExists: async () => true, movePaths });
  // Just one read of the manifest fails, so the session starts without knowing the stored layers,
  // while a later reload can succeed.
  const openBlind = () => {
    vi.spyOn(project, 'readTextFileIfExists').mockRejectedValueOnce(new Error('EIO: busy'));
    return open();
  };
  const blind = await openBlind();
  // A change that touches no layers must not lead the session to replace or delete a document it
  // could not read.
  blind.editor.change({ filterPreset: 'bw' });
  await blind.close();
  expect(namesIn(FOLDER)).toEqual(['layers/x.png', 'manifest.json']);
  const back = await openBlind();
  await back.layerDocument.reload();
  updateSticker(back.editor, 'x', { xPct: 10 });
  await back.close();
  expect(await bytesOf((await open()).editor.state.edit.stickerLayers[0]!)).toBe('x');
  const stuck = await openBlind();
  // The unread document has to be moved aside before new layers are written. If that move fails,
  // the flush rejects and the old files stay. Deleting "y" then leaves nothing to store, so
  // closing leaves them alone as well.
  movePaths.mockRejectedValueOnce(new Error('EBUSY'));
  appendStickerLayers(stuck.editor, [layerOf('y')]);
  await expect(stuck.layerDocument.flush()).rejects.toThrow('EBUSY');
  deleteLayer(stuck.editor, 'sticker:y');
  await stuck.close();
  expect(namesIn(FOLDER)).toEqual(['layers/x.png', 'manifest.json']);
  const painted = await openBlind();
  appendStickerLayers(painted.editor, [layerOf('y')]);
  await painted.close();
  expect(movePaths).toHaveBeenCalledWith([FOLDER], expect.stringContaining('/film/.HV/originals/'), '/film');
  // This time the move succeeds, so the new document holds "y" alone and the earlier one has been
  // set aside rather than overwritten.
  expect(namesIn(FOLDER)).toEqual(['layers/y.png', 'manifest.json']);

  const { editor, layerDocument, close } = await open();
  appendStickerLayers(editor, [layerOf('late')]);
  // No answer is registered for this URL yet, so reading the pixels fails and the flush reports
  // it. The layer has to stay pending, because the close below must store it once the answer
  // exists, even with one more failed read on the way.
  await expect(layerDocument.flush()).rejects.toThrow('图层素材读取失败（HTTP 404）');
  answers['cdn/late'] = new Blob(['late']);
  vi.spyOn(project, 'readBinaryFileIfExists').mockRejectedValueOnce(new Error('EIO: busy'));
  await close();
  expect((await open()).editor.state.edit.stickerLayers).toHaveLength(2);
});

test('a document changed on the disk is taken over, and one written at the same time is left alone', async () => {
  const { open, changeManifest, namesIn } = await withLayer();
  const { editor, layerDocument, close } = await open();
  await changeManifest(() => ({ revision: 5, backgroundHidden: true }));
  await layerDocument.reload();
  expect(editor.state.edit.bgHidden).toBe(true);

  // The change id differs here but the revision does not rise, which is how two writers starting
  // from the same revision look. The deletion and close that follow must not remove the other
  // writer's document.
  await changeManifest(() => ({ changeId: 'theirs' }));
  await layerDocument.reload();
  deleteLayer(editor, 'sticker:x');
  await close();
  expect((await open()).editor.state.edit.stickerLayers).toHaveLength(1);

  const late = await open();
  await changeManifest(() => ({ changeId: 'theirs again' }));
  await late.layerDocument.reload();
  // An overwrite normally drops the document, but this one was changed by someone else and has to
  // remain.
  await overwriteImage(late);
  await late.close();
  expect(namesIn(FOLDER)).toContain('manifest.json');
});

test('an overwrite drops the document, whose layers are in the picture now', async () => {
  const { open, namesIn } = await withLayer();
  const session = await open();
  updateSticker(session.editor, 'x', { hidden: true });
  await overwriteImage(session);
  await session.close();
  expect(namesIn(FOLDER)).toEqual([]);
});

test('an overwrite that a crash cuts short leaves the layers in the picture or beside it, never both', async () => {
  const { open, project, namesIn } = await withLayer();
  // `step` names the operation that fails: writing the picture, or deleting the document after it.
  // The session is disposed instead of closed, so that no orderly close can finish the work.
  const layersAfter = async (step: 'writeBinaryFile' | 'deletePath') => {
    const session = await open();
    updateSticker(session.editor, 'x', { hidden: true });
    session.editor.change({ filterPreset: 'bw' });
    const crash = new Error('crash');
    const stopped = vi.spyOn(project, step).mockRejectedValueOnce(crash);
    await overwriteImage(session);
    stopped.mockRestore();
    session.editor.dispose();
    return (await open()).editor.state.edit.stickerLayers.length;
  };
  // If the picture was not written, its layer is still in the document. If it was written but the
  // document remained, the next opening must ignore that document, or the layer would appear
  // twice.
  expect([await layersAfter('writeBinaryFile'), await layersAfter('deletePath')]).toEqual([1, 0]);
  expect(namesIn(FOLDER)).toEqual([]);
});

test('the layers of a picture in a renamed folder go with it', async () => {
  const { open, namesIn } = await withLayer();
  const first = await open('old/背景.png');
  appendStickerLayers(first.editor, [layerOf('y')]);
  await first.close();
  // The new path has already been opened once without layers, and this must not keep the moved
  // document from arriving.
  await (await open('new/背景.png')).close();
  await moveDocuments('/film', { oldRelPath: 'old', newRelPath: 'new' });
  expect(await bytesOf((await open('new/背景.png')).editor.state.edit.stickerLayers[0]!)).toBe('y');
  expect(namesIn('/film/.HV/edits').filter((name) => name.startsWith('old'))).toEqual([]);
});

test('layers are drawn from the new place of the assets that they were made of', async () => {
  const { editor } = await stubEditors().open();
  const sources = (...paths: string[]) => paths.map((path) => `vantoro-local://local/film/${path}`);
  // "art2" begins with the renamed folder's name without lying in it, so it must stay unchanged.
  // The query string must survive the rename.
  appendStickerLayers(
    editor,
    sources('art/a.png?_cb=1', 'art2/a.png').map((src) => createSticker(src, 1)),
  );
  moveLayerSources(editor, { oldRelPath: 'art', newRelPath: 'ui' });
  expect(editor.state.edit.stickerLayers.map(({ src }) => src)).toEqual(sources('ui/a.png?_cb=1', 'art2/a.png'));
});

test('an editor follows its renamed picture with its layers, and writes over the new path alone', async () => {
  const { open, files, namesIn } = await withLayer();
  const session = await open();
  const original = files.get('/film/a.png')!;
  session.editor.change({ filterPreset: 'bw' });
  // The file is renamed before the session hears of it. Each dot in the name becomes an underscore
  // in the document folder, so "wait...png" gives "wait___png".
  files.set('/film/wait...png', original).delete('/film/a.png');
  await moveSession(session, 'wait...png');
  expect(namesIn('/film/.HV/edits/wait___png')).toEqual(['layers/x.png', 'manifest.json']);
  expect(await bytesOf(session.editor.state.edit.stickerLayers[0]!)).toBe('x');

  updateSticker(session.editor, 'x', { hidden: true });
  await overwriteImage(session);
  await session.close();
  // A write to the old path would have brought "a.png" back into this list.
  expect(namesIn('/film')).toEqual(['wait...png']);
  expect(files.get('/film/wait...png')).not.toBe(original);
});
