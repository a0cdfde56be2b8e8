import { defineComponent, h, shallowRef, watch } from 'vue';
import type { Drawing } from '#core';
import { showPicture } from '../../media/pictureLoads.ts';

/** The picture inside a sticker's drawing. It may be all that there is of a choice, so it is asked for until it comes. */
export const StickerPicture = defineComponent({
  props: ['drawing'],
  setup(props: { drawing: Drawing }) {
    const image = shallowRef<HTMLImageElement>();
    watch([image, () => String(props.drawing.attrs?.['src'])], ([element, address]) => {
      // Of a picture that is lost, browsers show the name.
      if (element) showPicture(element, address).catch(() => (element.src ||= address));
    });
    return () => {
      const { className, style, attrs } = props.drawing;
      const { src: _, ...rest } = attrs ?? {};
      return h('img', { ref: image, class: className, ...rest, style });
    };
  },
});
