import { defineComponent, h, watchEffect } from 'vue';
import type { Drawing } from '#core';
import { takeFilmElement } from '../../media/startedElements.ts';

/** The film inside a sticker's drawing. For sound, Safari needs an element that a tap has started. */
export const StickerFilm = defineComponent({
  props: ['drawing'],
  setup(props: { drawing: Drawing }) {
    const element = props.drawing.attrs?.['muted'] ? document.createElement('video') : takeFilmElement();
    let before: Record<string, unknown> = {};
    watchEffect(() => {
      const { className, style, attrs } = props.drawing;
      const now = { className, ...attrs };
      // Sets only what has changed. The same address again would reload the film, and a film that was muted because the
      // browser refused its sound must stay so.
      for (const [name, value = ''] of Object.entries(now))
        if (value !== before[name]) Object.assign(element, { [name]: value });
      before = now;
      Object.assign(element.style, style);
    });
    const hold = (place: unknown) => element.parentNode !== place && (place as HTMLElement | null)?.append(element);
    return () => h('div', { style: { display: 'contents' }, ref: hold });
  },
});
