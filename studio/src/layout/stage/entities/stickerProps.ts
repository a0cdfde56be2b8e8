import type { StickerLook } from '#core';
import type { StickerChange } from '#studio/state/stages/stickers.ts';
import type { StageTransportController } from '../session/transport.ts';

/** The part of the stage editor that stickers use. Previews have no editor. */
export interface StickerEditor {
  transport: StageTransportController;
  updateEntity: (id: string, change: StickerChange) => void;
}

/** The props of a renderer, which fills the box that the layer has placed, rotated and faded. */
export interface StageEntityProps extends StickerLook {
  isSelected: boolean;
  isDragged: boolean;
  /** Screen pixels for each pixel of the device. */
  monitorScale: number;
  editor: StickerEditor | undefined;
}
