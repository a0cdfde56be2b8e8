/*
 * Draws the countdown of a layout preview, which runs in a ten-second loop. A timer counts ticks,
 * the hook turns the count into the share of time left, and the bar derives both its color and its
 * length from that share. The layout chooses between a strip at one side and two lines that run
 * along the screen's edge.
 */
import { useEffect, useState } from 'react';
import { countdownColorAt } from '#core';
import type { InteractionLayout } from '#schema';

export interface DeviceSize {
  width: number;
  height: number;
}

const TICK_MS = 80;
const TICKS_PER_LOOP = 10_000 / TICK_MS;

/** Returns a value that falls from 1 towards 0, again and again. */
function usePreviewCountdown(): number {
  const [ticks, setTicks] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setTicks((count) => (count + 1) % TICKS_PER_LOOP), TICK_MS);
    return () => clearInterval(timer);
  }, []);
  // Runs from 1 at tick 0 to 1/125 at tick 124, then jumps back to 1, so it never reaches 0.
  return (TICKS_PER_LOOP - ticks) / TICKS_PER_LOOP;
}

/** Holds the progress itself, so that a tick redraws only this bar. */
export function PreviewCountdownBar({ layout, device }: { layout: InteractionLayout; device: DeviceSize }) {
  const { countdownPosition: position, countdownHeight: height, countdownMargin: margin, overlayPadding } = layout;
  const progress = usePreviewCountdown();
  const color = countdownColorAt(layout, progress);
  if (position !== 'overlay-edge') {
    return (
      <div className="layout-preview-strip" style={{ [position]: margin, insetInline: overlayPadding, height, color }}>
        <div style={{ scale: `${progress} 1` }} />
      </div>
    );
  }
  // The center of the stroke: with margin 10 and height 8 it is 14, and the stroke covers 10 to
  // 18.
  const near = margin + height / 2;
  const [right, bottom] = [Math.max(near, device.width - near), Math.max(near, device.height - near)];
  const middle = (near + right) / 2;
  return (
    <svg className="layout-preview-edge" {...device} style={{ color }} strokeWidth={height} aria-hidden>
      {[near, right].map((side, index) => (
        <path
          key={index}
          d={`M${middle} ${bottom}H${side}V${near}H${middle}`}
          pathLength={1}
          strokeDashoffset={1 - progress}
        />
      ))}
    </svg>
  );
}
