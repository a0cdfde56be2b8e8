/*
 * Checks which media references are listed for a sticker, and in what order.
 */
import { expect, test } from 'vitest';
import { StageEntitySchema } from '#schema';
import { extractAssetReferences } from './stickerMedia.ts';

const sound = (audioAssetId: string) => ({ actionType: 'play_audio', audioAssetId });
const picture = { visual: { backgroundAssetId: ' a.png ' } };

// Spaces are trimmed and a blank reference is dropped. The polygon lists `a.png` once though it
// uses it twice, and `unused.mp3` is left out because its receiver has no action that plays it.
test.each([
  [{ type: 'video', ...picture, video: { assetId: 'v.mp4', posterAssetId: 'p.png' } }, ['a.png', 'v.mp4', 'p.png']],
  [{ type: 'lottie', ...picture, animated: { assetId: '  ' } }, ['a.png']],
  [{ type: 'polygon', ...picture, receivers: [sound('a.png')] }, ['a.png']],
  [{ type: 'button', receivers: [{ audioAssetId: 'unused.mp3' }, { actions: [{}, sound('b.mp3')] }] }, ['b.mp3']],
  [{ type: 'canvas', ...picture }, []],
])('the media of %j', (fields, references) => {
  const entity = StageEntitySchema.parse({ id: 'e', ...fields });
  expect(extractAssetReferences(entity)).toEqual(references);
});
