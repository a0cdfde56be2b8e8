import { defineComponent, h, shallowRef, watch } from 'vue';
import type { Drawing } from '#core';
import { showPicture } from '../../media/pictureLoads.ts';

/**
 * The picture inside a sticker's drawing. It may be the only visible part of a choice, so a failed load is tried again.
 */
export const StickerPicture = defineComponent({
  props: ['drawing'],
  setup(props: { drawing: Drawing }) {
    const image = shallowRef<HTMLImageElement>();
    watch([image, () => String(props.drawing.attrs?.['src'])], ([element, address]) => {
      // Sets the address again, so that the browser marks the place of the missing picture.
      if (element) showPicture(element, address).catch(() => (element.src ||= address));
    });
    return () => {
      const { className, style, attrs } = props.drawing;
      const { src: _, ...rest } = attrs ?? {};
      return h('img', { ref: image, class: className, ...rest, style });
    };
  },
});
