import { onScopeDispose, type Ref, shallowRef } from 'vue';
import { silenceMs } from '../host/insist.ts';

const PATIENCE_MS = 15_000;
/** Less than the spinner's own delay, so that short waits show none. */
const ROUND_MS = 300;

/** True once a viewer has had nothing to see or to press for so long, whatever it is that doesn't come. */
export function usePatience(isWaiting: () => boolean): { isStuck: Readonly<Ref<boolean>>; waitAnew: () => void } {
  const isStuck = shallowRef(false);
  let since = 0;
  const waitAnew = () => {
    since = performance.now();
    isStuck.value = false;
  };
  const look = () => {
    if (!isWaiting()) waitAnew();
    // What comes slowly comes all the same, and would begin anew with the page.
    else isStuck.value = Math.min(performance.now() - since, silenceMs()) >= PATIENCE_MS;
  };
  waitAnew();
  const timer = setInterval(look, ROUND_MS);
  onScopeDispose(() => clearInterval(timer));
  return { isStuck, waitAnew };
}

/**
 * Whether the viewer sees any of what can be pressed in the play. False: the pictures of all choices are still to come, or the
 * view of an extension. Undefined: the story offers nothing.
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
