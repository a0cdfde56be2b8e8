import { defineComponent, h, watchEffect } from 'vue';
import type { Drawing } from '#core';
import { takeFilmElement } from '../../media/startedElements.ts';

/**
 * The film inside a sticker's drawing. One with sound needs an element that a tap has started: Safari stops any other soon
 * after the last tap.
 */
export const StickerFilm = defineComponent({
  props: ['drawing'],
  setup(props: { drawing: Drawing }) {
    const element = props.drawing.attrs?.['muted'] ? document.createElement('video') : takeFilmElement();
    let address: unknown;
    watchEffect(() => {
      const { className = '', style, attrs = {} } = props.drawing;
      const { src, poster = '', ...manner } = attrs;
      Object.assign(element, { className, poster, ...manner });
      Object.assign(element.style, style);
      // The same address once more would load the film anew.
      if (src !== address) Object.assign(element, { src });
      address = src;
    });
    const hold = (place: unknown) => element.parentNode !== place && (place as HTMLElement | null)?.append(element);
    return () => h('div', { style: { display: 'contents' }, ref: hold });
  },
});
