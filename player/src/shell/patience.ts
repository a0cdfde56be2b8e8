import { onScopeDispose, type Ref, shallowRef } from 'vue';
import { silenceMs } from '../host/insist.ts';

const PATIENCE_MS = 15_000;
/** Shorter than the spinner's delay, so that a short wait shows no spinner. */
const ROUND_MS = 300;

/** `isStuck`: the viewer has waited for `PATIENCE_MS` while no data arrived. `waitAnew` restarts that time. */
export function usePatience(isWaiting: () => boolean): { isStuck: Readonly<Ref<boolean>>; waitAnew: () => void } {
  const isStuck = shallowRef(false);
  let since = 0;
  const waitAnew = () => {
    since = performance.now();
    isStuck.value = false;
  };
  const look = () => {
    if (!isWaiting()) waitAnew();
    // A slow download that still makes progress isn't stuck: reloading the page would start it again.
    else isStuck.value = Math.min(performance.now() - since, silenceMs()) >= PATIENCE_MS;
  };
  waitAnew();
  const timer = setInterval(look, ROUND_MS);
  onScopeDispose(() => clearInterval(timer));
  return { isStuck, waitAnew };
}

/**
 * Whether the viewer sees any choice or other button. False while the pictures of all of them, or an extension's view,
 * are still loading. Undefined when there are none.
 */
export function showsChoices(play: HTMLElement): boolean | undefined {
  const choices = [...play.querySelectorAll<HTMLElement>('.stage-layer:not([inert]) .is-pressable')];
  const offered = choices.filter((choice) => choice.offsetParent);
  if (offered.length > 0) return !offered.every(isUnseen);
  const view = play.querySelector('.view-frame.is-awaited');
  return view ? view.childElementCount > 0 : undefined;
}

function isUnseen(choice: HTMLElement): boolean {
  const media = [...choice.querySelectorAll<HTMLImageElement | HTMLVideoElement>('img, video')];
  const isComing = (medium: HTMLImageElement | HTMLVideoElement) =>
    medium instanceof HTMLVideoElement
      ? !medium.poster && !medium.paused && medium.readyState < HTMLMediaElement.HAVE_CURRENT_DATA
      : !medium.complete || !medium.hasAttribute('src');
  const isEmpty = media.length > 0 ? media.every(isComing) : choice.querySelector('[aria-busy]') !== null;
  return isEmpty && !choice.innerText.trim();
}
