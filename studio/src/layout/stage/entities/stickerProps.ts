import type { StickerLook } from '#core';
import type { StickerChange } from '#studio/state/stages/stickers.ts';
import type { StageTransportController } from '../session/transport.ts';

/** What stickers have of the stage editor. In a mere preview they have none. */
export interface StickerEditor {
  transport: StageTransportController;
  updateEntity: (id: string, change: StickerChange) => void;
}

/** A renderer fills the box that the layer has placed, turned and faded for it. */
export interface StageEntityProps extends StickerLook {
  isSelected: boolean;
  isDragged: boolean;
  /** Screen pixels for each pixel of the device. */
  monitorScale: number;
  editor: StickerEditor | undefined;
}
