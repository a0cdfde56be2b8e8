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

/** Whether all that could be pressed in the play is still to come: the pictures of its choices, or an extension's view. */
export function lacksChoices(play: HTMLElement): boolean {
  const choices = [...play.querySelectorAll<HTMLElement>('.stage-layer:not([inert]) .is-pressable')];
  const offered = choices.filter((choice) => choice.offsetParent);
  return offered.every(isUnseen) && (offered.length > 0 || play.querySelector('.view-frame.is-awaited:empty') !== null);
}

function isUnseen(choice: HTMLElement): boolean {
  const media = [...choice.querySelectorAll<HTMLImageElement | HTMLVideoElement>('img, video')];
  const isComing = (medium: HTMLImageElement | HTMLVideoElement) =>
    medium instanceof HTMLVideoElement
      ? !medium.paused && medium.readyState < HTMLMediaElement.HAVE_CURRENT_DATA
      : !medium.complete || !medium.hasAttribute('src');
  const isEmpty = media.length > 0 ? media.every(isComing) : choice.querySelector('[aria-busy]') !== null;
  return isEmpty && !choice.innerText.trim();
}
