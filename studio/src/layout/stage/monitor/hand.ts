import type { PointerEvent } from 'react';
import type { StageBox } from '#core';
import type { StageEntity } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import type { StickerPatch } from '#studio/state/stages/stickers.ts';
import { followPointer } from '../followPointer.ts';
import { getStageSession } from '../session/session.ts';
import {
  captureStageMonitorDrag,
  computeStageMonitorDrag,
  type DragMode,
  keepTargetZone,
  NO_SNAP_LINES,
} from './drag.ts';

/** Screen pixels that the pointer may move during a click. */
const SLIP = 2;

/** The state of drags on the monitor. Only a few subscribed views draw a drag; it is stored once, at its end. */
export function createHand() {
  const dragged = createSignalStore<StageEntity | null>(null);
  const snapLines = createSignalStore(NO_SNAP_LINES, { equals: (a, b) => a.x === b.x && a.y === b.y });
  const hoveredId = createSignalStore<string | null>(null);

  function grasp(press: PointerEvent, sticker: StageEntity, box: StageBox, mode: DragMode, scale: number): void {
    if (press.button !== 0) return;
    press.stopPropagation();
    const { setSelectedEntityId, updateEntity, layoutBoxes } = getStageSession();
    setSelectedEntityId(sticker.id);
    if (sticker.isLocked) return;

    const drag = captureStageMonitorDrag(sticker, box, mode, layoutBoxes);
    const slip = drag.isProgress ? 0 : SLIP;
    let patch: StickerPatch | undefined;
    const letGo = () => {
      dragged.set(null);
      snapLines.set(NO_SNAP_LINES);
    };
    followPointer(press, {
      move(dx, dy) {
        if (!patch && Math.max(Math.abs(dx), Math.abs(dy)) <= slip) return;
        const step = computeStageMonitorDrag(drag, dx / scale, dy / scale);
        const { transform, anchorMode } = step;
        // A button that leaves the theme's layout names its anchor, or `updateEntity` might choose another.
        const leavesLayout = sticker.layoutMode === 'layout';
        const anchor = (leavesLayout || anchorMode !== sticker.anchorMode) && { anchorMode, anchorCanvasId: undefined };
        const zone = keepTargetZone(sticker, box, step.targetBox);
        patch = { transform, ...anchor, ...zone, ...(leavesLayout && { layoutMode: 'free' }) };
        dragged.set({ ...sticker, ...patch, visual: sticker.visual });
        snapLines.set(step.snapLines);
      },
      end() {
        if (patch) updateEntity(sticker.id, patch);
        letGo();
      },
      takeBack: letGo,
    });
  }

  return { dragged, snapLines, hoveredId, grasp };
}

export type Hand = ReturnType<typeof createHand>;
