import { addressNow, fetchWhole, renewAddress } from '../host/insist.ts';

/** After this long, a picture is loaded by script: an image element doesn't report whether any data arrives. */
const SILENCE_MS = 8000;

/** Shows a picture, and loads it again if it fails. Fulfilled once it can be seen; rejected when it is lost. */
export async function showPicture(image: HTMLImageElement, address: string): Promise<void> {
  const source = addressNow(address);
  image.src = source;
  const silence = new Promise((_, reject) => setTimeout(reject, SILENCE_MS));
  await Promise.race([image.decode(), silence]).catch(() => {
    // The element may have been given another picture meanwhile.
    if (image.getAttribute('src') === source) return fetchPicture(image, address);
  });
}

async function fetchPicture(image: HTMLImageElement, address: string): Promise<void> {
  renewAddress(address);
  // Ends the element's own request.
  image.removeAttribute('src');
  const { status, body } = await fetchWhole(address);
  if (status >= 400) throw new Error(`${status}`);
  if (image.hasAttribute('src')) return;
  const source = URL.createObjectURL(body);
  image.src = source;
  await image.decode().finally(() => URL.revokeObjectURL(source));
}
