/** Edits the four tone curves, one at a time. The drawn line is the lookup table that a save applies. */
import { type MouseEvent, type PointerEvent, useState } from 'react';
import { clamp } from '#core';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { followPointer } from '#studio/layout/stage/followPointer.ts';
import {
  type Curve,
  type CurvePoint,
  type CurveSet,
  DEFAULT_CURVE,
  isCurvesActive,
} from '#studio/state/images/adjustments.ts';
import { buildLut, clamp255 } from '#studio/state/images/toneCurve.ts';
import { isMainPress } from '../../core/gestures.ts';
import { lineThrough } from '../../layers/drawing.ts';
import { useTexts } from '../context.ts';

/**
 * Side of the square in CSS pixels. The drawing inside uses a viewBox of 255 units, one per tone
 * level.
 */
const SIZE = 200;
/**
 * How far from a point's centre a press still grabs it.
 */
const REACH_PX = 8;
/**
 * Levels per pixel, 255 / 200 = 1.275. It turns pixel sizes into viewBox units, so the reach of 8
 * px is 10.2 levels.
 */
const PX = 255 / SIZE;

const CHANNELS = {
  master: { label: '主通道', color: '#e5e7eb' },
  r: { label: 'R', color: '#ef4444' },
  g: { label: 'G', color: '#22c55e' },
  b: { label: 'B', color: '#3b82f6' },
};

/** Moves a point of the curve. The end points move only up and down, the others stay between their neighbours. */
function moveCurvePoint(curve: Curve, index: number, { x, y }: CurvePoint): Curve {
  // A missing neighbour marks an end point, whose x is pinned to 0 or 255. A point between
  // neighbours at 100 and 140 is held to 101 through 139, so a pointer at 150 gives 139. `with`
  // returns a copy and leaves the given curve as it was.
  const [before, after] = [curve[index - 1], curve[index + 1]];
  return curve.with(index, { x: !before ? 0 : !after ? 255 : Math.max(before.x + 1, Math.min(after.x - 1, x)), y });
}

/**
 * Turns a pointer position into levels, with y counted upwards from the bottom edge. Before
 * clamping, 100 px from the left gives x 127.5, and 50 px above the bottom gives y 63.75.
 */
const levelsAt = ({ clientX, clientY }: { clientX: number; clientY: number }, square: DOMRect): CurvePoint => ({
  x: clamp255(((clientX - square.left) / SIZE) * 255),
  y: clamp255(((square.bottom - clientY) / SIZE) * 255),
});

export function CurveEditor({ curves, onChange }: { curves: CurveSet; onChange: (curves: CurveSet) => void }) {
  const t = useTexts('imageNode.curveEditor');
  const [channel, setChannel] = useState<keyof CurveSet>('master');
  const curve = curves[channel];
  const { color } = CHANNELS[channel];
  const report = (next: Curve) => onChange({ ...curves, [channel]: next });
  // Returns -1 when no point is in reach. Where two points are, the later one wins, which is also
  // the one drawn on top.
  const hitAt = ({ x, y }: CurvePoint) =>
    curve.findLastIndex((point) => Math.hypot(point.x - x, point.y - y) <= REACH_PX * PX);

  const drag = (press: PointerEvent) => {
    // An svg is not a form control, so the disabled fieldset around the panel does not stop its
    // pointer events. The check has to be made here.
    if (!isMainPress(press) || press.currentTarget.closest(':disabled')) return;
    const square = press.currentTarget.getBoundingClientRect();
    const at = levelsAt(press, square);
    let [points, index] = [curve, hitAt(at)];
    if (index < 0) {
      // Keeps the new point off the very edge, where it would replace an end point.
      const added = { ...at, x: clamp(at.x, 1, 254) };
      // Sorting works on the new array, so the curve from the props is not changed. `indexOf` then
      // finds the added point by identity, even if another has equal values.
      points = [...curve, added].sort((a, b) => a.x - b.x);
      index = points.indexOf(added);
      // Reported at once, so a press without any movement also adds the point.
      report(points);
    }
    // Every move is computed from `points` as they stood after the press, so `index` keeps naming
    // the same point for the whole drag. Taking the drag back restores the curves from before the
    // press, which also removes a point added by it.
    followPointer(press, {
      move: (_dx, _dy, event) => report(moveCurvePoint(points, index, levelsAt(event, square))),
      end: () => undefined,
      takeBack: () => onChange(curves),
    });
  };
  const remove = (click: MouseEvent) => {
    const index = hitAt(levelsAt(click, click.currentTarget.getBoundingClientRect()));
    // Skips a miss (-1) and both end points. In a curve of three points only index 1 can be
    // removed.
    if (index > 0 && index < curve.length - 1) report(curve.toSpliced(index, 1));
  };

  // The group's matrix maps y to 255 - y, so grid, curve and points can all be given in levels
  // with 0 at the bottom. Each entry of the lookup table becomes a point with its index as x.
  return (
    <>
      <SegmentedControl
        value={channel}
        onChange={setChannel}
        options={(Object.keys(CHANNELS) as (keyof CurveSet)[]).map((value) => ({
          value,
          label: t(`channel_${value}`, CHANNELS[value].label),
          icon: <i className="image-dot" style={{ background: CHANNELS[value].color }} />,
        }))}
      />
      <svg
        className="image-curve mx-auto cursor-crosshair touch-none overflow-visible bg-[#0b1220] select-none"
        width={SIZE}
        height={SIZE}
        viewBox="0 0 255 255"
        onPointerDown={drag}
        onDoubleClick={remove}
        onContextMenu={(event) => event.preventDefault()}
      >
        <g transform="matrix(1 0 0 -1 0 255)" fill="none" strokeWidth={PX}>
          <path
            d={[63.75, 127.5, 191.25].map((at) => `M${at} 0V255M0 ${at}H255`).join('')}
            stroke="#fff"
            opacity={0.08}
          />
          <path d="M0 0L255 255" stroke="#fff" opacity={0.15} />
          <path
            d={lineThrough(Array.from(buildLut(curve), (y, x) => ({ x, y })))}
            stroke={color}
            strokeWidth={1.5 * PX}
          />
          {curve.map(({ x, y }, index) => (
            <circle key={index} cx={x} cy={y} r={4 * PX} fill="#fff" stroke={color} strokeWidth={2 * PX} />
          ))}
        </g>
      </svg>
      <div className="flex items-center justify-between">
        <span className="text-xs text-accent">{isCurvesActive(curves) && t('active', '已激活')}</span>
        <StudioButton size="compact" onClick={() => report(DEFAULT_CURVE)}>
          {t('reset_channel', '复位当前通道')}
        </StudioButton>
      </div>
      <p className="image-hint">{t('tips', '点击空白新增点 · 拖拽控制点 · 双击中间点删除')}</p>
    </>
  );
}
