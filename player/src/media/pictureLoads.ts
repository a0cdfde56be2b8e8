import { addressNow, fetchWhole, giveUp } from '../host/insist.ts';

/** An element doesn't tell whether anything of its picture arrives. After so long, it is fetched in a way that does. */
const SILENCE_MS = 8000;
const ROUND_MS = 1000;

/** Fulfilled once the picture can be seen; rejected when it is lost. */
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
  giveUp(address);
  // Ends its request.
  image.removeAttribute('src');
  const { status, body } = await fetchWhole(address, { outageMs: Infinity });
  if (status >= 400) throw new Error(`${status}`);
  if (image.hasAttribute('src')) return;
  const source = URL.createObjectURL(body);
  image.src = source;
  await image.decode().finally(() => URL.revokeObjectURL(source));
}

export interface StickerEvents {
  /** Whether all that could be pressed on the stage is still to come. */
  onWaiting: (isWaiting: boolean) => void;
  /** A sticker's picture is gone. It may be a choice, which nobody sees. */
  onLoss: () => void;
}

/** Asks again for the pictures of stickers that are lost or don't come. Answers how to end that. */
export function followStickers(page: HTMLElement, { onWaiting, onLoss }: StickerEvents): () => void {
  const silentRounds = new WeakMap<Element, number>();
  const coming = new WeakSet<Element>();
  const lost = new WeakMap<Element, string>();

  const fetchAgain = async (image: HTMLImageElement) => {
    const address = image.getAttribute('src');
    if (!address || address.startsWith('blob:')) return;
    coming.add(image);
    try {
      await fetchPicture(image, address);
    } catch {
      lost.set(image, address);
      if (!image.hasAttribute('src')) image.src = address;
      onLoss();
    }
    coming.delete(image);
  };
  const isComing = (media: Element) =>
    media instanceof HTMLVideoElement
      ? !media.paused && media.readyState < 2
      : coming.has(media) || !(media as HTMLImageElement).complete;
  const isUnseen = (sticker: HTMLElement) => {
    const media = [...sticker.querySelectorAll('img, video')];
    return media.length > 0 && media.every(isComing) && !sticker.innerText.trim();
  };

  const look = () => {
    for (const image of page.querySelectorAll<HTMLImageElement>('.stage-entity img')) {
      const rounds = image.complete ? 0 : (silentRounds.get(image) ?? 0) + 1;
      silentRounds.set(image, rounds);
      if (rounds * ROUND_MS >= SILENCE_MS) void fetchAgain(image);
    }
    const choices = [...page.querySelectorAll<HTMLElement>('.stage-layer:not([inert]) .is-pressable')];
    // A mini-game may stand in place of the stage.
    const offered = choices.filter((choice) => choice.offsetParent);
    onWaiting(offered.length > 0 && offered.every(isUnseen));
  };
  const followError = ({ target }: Event) => {
    if (!(target as Element).closest('.stage-entity')) return;
    if (!(target instanceof HTMLImageElement)) onLoss();
    else if (lost.get(target) !== target.getAttribute('src')) void fetchAgain(target);
  };
  page.addEventListener('error', followError, true);
  const timer = setInterval(look, ROUND_MS);
  return () => {
    page.removeEventListener('error', followError, true);
    clearInterval(timer);
  };
}
