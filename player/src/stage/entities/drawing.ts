/** The core says how stickers look; here its drawings become elements. */
import { computed, type ComputedRef, h, inject, type VNode } from 'vue';
import type { Drawing, StickerLook } from '#core';
import type { EntityView } from '../picture.ts';
import { stageRunKey } from '../stageRun.ts';
import { StickerFilm } from './StickerFilm.ts';
import { StickerPicture } from './StickerPicture.ts';

function toElement(drawing: Drawing, ...more: VNode[]): VNode {
  const { tag, className, attrs, style, children = [] } = drawing;
  if (tag === 'video') return h(StickerFilm, { drawing, key: String(attrs?.['muted']) });
  if (tag === 'img') return h(StickerPicture, { drawing });
  const content = children.map((child) => (typeof child === 'string' ? child : toElement(child)));
  return h(tag, { class: className, ...attrs, style }, [...content, ...more]);
}

/** Turns a drawing into elements. The slot's content goes last in the root element. */
export function Drawn(
  { drawing }: { drawing: Drawing | undefined },
  { slots }: { slots: { default?: () => VNode[] } },
) {
  return drawing ? toElement(drawing, ...(slots.default?.() ?? [])) : null;
}
Drawn.props = ['drawing'];

/** The colour that a motion has set on the entity's box as a CSS variable, else the entity's own. */
const moving = (property: string, color: string) => color && `var(${property}, ${color})`;

export function useLook(getView: () => EntityView): ComputedRef<StickerLook> {
  const run = inject(stageRunKey)!;
  return computed(() => {
    const view = getView();
    const { visual } = view.entity;
    const paint = {
      ...visual,
      fontColor: moving('--ink', visual.fontColor),
      backgroundColor: moving('--fill', visual.backgroundColor),
      borderColor: moving('--edge', visual.borderColor),
    };
    return { ...view, paint, resources: run.resources };
  });
}
