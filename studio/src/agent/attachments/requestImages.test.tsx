/*
 * Runs the preparation of request images with real encoding, while the model list and the project
 * files are stubs. One test fills the request until old pictures must go; the other shows that a
 * picture named by the author makes the request fail instead.
 */
import { expect, test, vi } from 'vitest';
import type { AgentChatMessage } from '../loop/messages.ts';
import { prepareAgentImageMessages } from './requestImages.ts';

const MIB = 1024 * 1024;

/** Noise, which no encoding makes small. */
async function takePicture(): Promise<string> {
  const canvas = new OffscreenCanvas(1200, 1200);
  // One random 32-bit number per pixel fills all four colour channels at once.
  const noise = Uint32Array.from({ length: 1200 * 1200 }, () => Math.random() * 2 ** 32);
  const pixels = new ImageData(new Uint8ClampedArray(noise.buffer), 1200, 1200);
  canvas.getContext('2d')!.putImageData(pixels, 0, 0);
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 });
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.readAsDataURL(blob);
  });
}

test('when pictures fill a request, the oldest give way to the newest', async () => {
  const models = { success: true, data: [{ modelKey: 'm', imageInput: 'supported' }] };
  vi.stubGlobal('fetch', async () => Response.json(models));
  const messages: AgentChatMessage[] = [];
  let sent: readonly AgentChatMessage[] = [];
  // Prepares again after each new picture, as a growing conversation does. Earlier pictures are
  // then cached at their encoded size, and the newest must still find room.
  for (let count = 0; count < 6; count++) {
    messages.push({ role: 'user', content: 'look', images: [{ url: await takePicture() }] });
    sent = await prepareAgentImageMessages(messages, { modelKey: 'm' }, new AbortController().signal, false);
    expect(sent.at(-1)!.images).toHaveLength(1);
  }
  expect(sent[0]).toMatchObject({ content: expect.stringContaining('图片未发送'), images: undefined });
  // Four base64 characters hold three bytes. The URL's short head is counted too, hence the small
  // margin above 6 MiB. The lower bound would catch pictures being dropped too freely.
  const size = sent.flatMap(({ images = [] }) => images).reduce((sum, { url }) => sum + url.length * 0.75, 0);
  expect(size).toBeGreaterThan(3 * MIB);
  expect(size).toBeLessThan(6.01 * MIB);
});

test('a picture of the author that can’t be sent is named', async () => {
  vi.stubGlobal('fetch', async () =>
    Response.json({ success: true, data: [{ modelKey: 'm', imageInput: 'supported' }] }),
  );
  // The name ends in ".png", but the bytes are plain text, so it is the encoding that fails.
  vi.stubGlobal('vantoroDesktop', { project: { readBinaryFileIfExists: async () => btoa('no picture') } });
  // `fromAuthor` makes the picture required; without it, the failure would only leave a note in
  // the message.
  const message: AgentChatMessage = { role: 'user', content: '看 @assets/broken.png', fromAuthor: true };
  const options = { modelKey: 'm', imageHost: { projectRoot: '/work' } };
  const sending = prepareAgentImageMessages([message], options, new AbortController().signal, false);
  await expect(sending).rejects.toThrow('broken.png：仅支持');
});
