/* oxlint-disable typescript/unbound-method -- each is called with its element */
/** What the tests read of a page that behaves as an iPhone does. */
export interface IphoneWindow {
  /** The share of its own volume at which an element is heard. */
  loudnessOf(element: HTMLMediaElement): number;
  /** The latest sound that the page was allowed to start. */
  sound?: HTMLAudioElement;
}

/**
 * To be run before a page's scripts. Of a film, only the length arrives until `load()` or `play()`; `volume` has no effect; and
 * only elements that were started by a tap may sound.
 */
export function behaveAsIphone(): void {
  const media = HTMLMediaElement.prototype;
  const { get: readState } = Object.getOwnPropertyDescriptor(media, 'readyState')!;
  const { get: readSource, set: writeSource } = Object.getOwnPropertyDescriptor(media, 'src')!;
  const { load, play } = media;
  const [fetched, started] = [new WeakSet<EventTarget>(), new WeakSet<EventTarget>()];
  let isTap = false;

  Object.defineProperties(media, {
    volume: { get: () => 1, set() {} },
    readyState: {
      get(this: HTMLMediaElement) {
        return Math.min(readState!.call(this) as number, fetched.has(this) ? 4 : 1);
      },
    },
    src: {
      get: readSource!,
      set(this: HTMLMediaElement, address: string) {
        fetched.delete(this);
        writeSource!.call(this, address);
      },
    },
  });
  for (const name of ['loadeddata', 'canplay', 'progress', 'seeked'])
    window.addEventListener(name, (event) => fetched.has(event.target!) || event.stopImmediatePropagation(), true);
  window.addEventListener(
    'click',
    () => {
      isTap = true;
      setTimeout(() => (isTap = false));
    },
    true,
  );
  media.load = function () {
    fetched.add(this);
    load.call(this);
  };
  media.play = function () {
    if (isTap) started.add(this);
    else if (!started.has(this) && !this.muted) return Promise.reject(new DOMException('No tap', 'NotAllowedError'));
    fetched.add(this);
    if (this instanceof HTMLAudioElement && this.src) (window as unknown as IphoneWindow).sound = this;
    return play.call(this);
  };

  const gains = new WeakMap<HTMLMediaElement, GainNode>();
  const { createMediaElementSource } = AudioContext.prototype;
  AudioContext.prototype.createMediaElementSource = function (element) {
    const source = createMediaElementSource.call(this, element);
    const connect = source.connect.bind(source) as (to: AudioNode) => AudioNode;
    source.connect = ((to: GainNode) => {
      gains.set(element, to);
      return connect(to);
    }) as typeof source.connect;
    return source;
  };
  (window as unknown as IphoneWindow).loudnessOf = (element) =>
    element.muted ? 0 : (gains.get(element)?.gain.value ?? 1);
}
