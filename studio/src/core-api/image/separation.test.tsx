/*
 * Runs the separation of a picture against a stubbed project and backend, from submitting to saved
 * files, receipt and report. The first test lets the background watch and a query wait for one
 * task at the same time. The second covers tasks this page didn't submit, and the last the upright
 * encoding of photos.
 */
import { expect, test, vi } from 'vitest';
import { createPen, encodeCanvas } from '#studio/state/images/pictures.ts';
import { readImageAsDataUrl } from '#studio/state/images/projectImages.ts';
import { stubProject } from '#studio/state/images/testProject.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { agentBridgeDispatcher } from '../agent-bridge/dispatcher.ts';
import { getSeparationTask, separateLayers } from './separation.ts';

const context = { projectRoot: '/film' } as StudioExecutionContext;

test('the watch and a query share one saving, the backend gets its receipt and the agent the news', async () => {
  const report = vi.spyOn(agentBridgeDispatcher, 'report').mockResolvedValue();
  const { files, answers, push, namesIn } = stubProject();
  const picture = await encodeCanvas(createPen(8, 8).canvas);
  const submit = vi.fn(() => ({ taskId: 'poster' }));
  const claim = vi.fn(() => ({ success: true }));
  files.set('/film/art/海报.v2.png', picture);
  Object.assign(answers, {
    decomposition: submit,
    '=poster': 504,
    '/claim': claim,
    '/0': picture,
    '/1': new Blob(['1']),
  });

  const { taskId } = await separateLayers({ path: 'art/海报.v2.png', prompt: ' ' }, context);
  // The blank prompt must not reach the backend as text.
  expect(submit).toHaveBeenCalledWith({
    sourceName: '海报.v2.png',
    imageDataUrl: expect.stringMatching(/^data:image\/png/),
  });
  // One millisecond runs out before any event is pushed, so the task is still running and no stage
  // is known.
  expect(await getSeparationTask({ taskId, waitMs: 1 }, context)).toEqual({ status: 'running', stage: null });

  // Not awaited yet: the query has to be waiting beside the watch when the result is pushed.
  const query = getSeparationTask({ taskId }, context);
  // The page can't load the pictures by their addresses, as when their work is closed.
  const layers = [{ url: 'https://cdn/1', bbox: { x: 4, y: 0, width: 4, height: 4 } }];
  push({ topic: 'task:poster', type: 'result', payload: { layerImages: ['https://cdn/0', 'https://cdn/1'], layers } });
  const directory = 'assets/images/edited/海报.v2-分层';
  // The picture is 8 × 8 and the box starts at 4,0 with size 4 × 4. Its centre is 6,2, hence 75
  // and 25 percent, and its width is 50 percent. The layer's name ends in 2 but its file in 1, as
  // the two are numbered differently.
  const second = { name: '海报.v2-2', path: `${directory}/海报.v2-1.png`, xPct: 75, yPct: 25, widthPct: 50 };
  expect(await query).toMatchObject({ status: 'done', directory, layers: [{ isBase: true }, second] });
  // The watch runs on after separateLayers returns, so its report has to be polled for. The list
  // of files and the geometry must name the same file.
  await expect.poll(() => report.mock.calls[0]?.[0]).toMatch(/  - .*海报.v2-1.png[^]*  2. 海报.v2-1.png（/);
  expect(namesIn(`/film/${directory}`)).toHaveLength(2);
  expect(claim).toHaveBeenCalledOnce();
});

test('a task of an earlier page needs its picture named, and a failed one is an answer', async () => {
  const { answers } = stubProject();
  answers['=earlier'] = { status: 'SUCCESS', layerImages: ['https://cdn/0'] };
  answers['=broken'] = { status: 'FAILURE', stage: 'processing', error: '超时' };
  // The task succeeded, but this page has no source for it. The broken task needs no path, because
  // a failure is answered before the path is checked.
  await expect(getSeparationTask({ taskId: 'earlier' }, context)).rejects.toThrow('缺少源图 path');
  expect(await getSeparationTask({ taskId: 'broken' }, context)).toEqual({
    status: 'failed',
    stage: 'processing',
    error: '超时',
  });
});

test('a photo that only says how it was held is sent upright', async () => {
  const lying = await encodeCanvas(createPen(30, 10).canvas, 'image/jpeg');
  const tag = '\xff\xe1\0\x22Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0';
  // Converted by character code, because a Blob would write the string as UTF-8 and turn \xff into
  // two bytes.
  const tagBytes = Uint8Array.from(tag, (character) => character.charCodeAt(0));
  // The tag goes right behind the two bytes that start every JPEG.
  const photo = new Blob([lying.slice(0, 2), tagBytes, lying.slice(2)], { type: 'image/jpeg' });
  const sent = await (await fetch(await readImageAsDataUrl(URL.createObjectURL(photo)))).blob();
  expect(await createImageBitmap(sent)).toMatchObject({ width: 10, height: 30 });
  // With the tag still there, a viewer would turn the upright pixels once more.
  expect(await sent.text()).not.toContain('Exif');
});
