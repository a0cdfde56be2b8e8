/*
 * Draws the bar above the simulated device and holds no simulator settings itself: what is shown
 * comes in as props, and a choice goes back out through a callback. Both size fields report
 * through the same callback, each sending its own new side together with the other side unchanged.
 * A size field keeps text being typed to itself until it loses focus, so a half-typed number
 * doesn't resize the device. Props that the bar doesn't use itself go on to the debug menu.
 */
import { Maximize, Minimize, RotateCw } from 'lucide-react';
import { useState } from 'react';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { SimulatorDebugConfigMenu, type SimulatorDebugConfigMenuProps } from './DebugMenu.tsx';
import { DEVICE_PRESETS, devicePresetName } from './device-shell/devices.ts';
import type { ScaleMode } from './device-shell/geometry.ts';
import { readDeviceSide } from './settings.ts';

export interface SimulatorToolbarProps extends SimulatorDebugConfigMenuProps {
  selectedPresetId: string;
  onPresetChange: (presetId: string) => void;
  /** The screen's size, after any rotation. */
  width: number;
  height: number;
  onSizeChange: (width: number, height: number) => void;
  scaleMode: ScaleMode;
  onScaleModeChange: (mode: ScaleMode) => void;
  /** The scale in use, automatic or fixed. */
  currentScalePercentage: number;
  onRotate: () => void;
  isFullscreen: boolean;
  onToggleFullscreen: () => void;
}

/**
 * Factors rather than percentages: 0.25 is passed on as it is and labelled 25%.
 */
const SCALES = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2];

/** Chooses the simulated device, its zoom and the debug options. */
export function SimulatorToolbar({
  selectedPresetId,
  onPresetChange,
  width,
  height,
  onSizeChange,
  scaleMode,
  onScaleModeChange,
  currentScalePercentage,
  onRotate,
  isFullscreen,
  onToggleFullscreen,
  ...debugging
}: SimulatorToolbarProps) {
  const { t } = useLanguage();
  const text = (key: string) => t(`simulator.toolbar.${key}`);
  // Text that gives no usable number falls back to this device's side, not to the side shown
  // before: "abc" as the width of a 1280 pixel screen gives 390.
  const [firstDevice] = DEVICE_PRESETS;
  // Names what a click will do, not the present state. It serves as the key of the label and, with
  // "_hint" added, of the tooltip.
  const fullscreen = isFullscreen ? 'exit_fullscreen' : 'fullscreen';
  return (
    <div className="simulator-toolbar">
      <div className="simulator-tools">
        <RowSelect
          className="is-device"
          ariaLabel={text('device')}
          value={selectedPresetId}
          options={DEVICE_PRESETS.map((device) => ({ value: device.id, label: devicePresetName(t, device) }))}
          onChange={onPresetChange}
        />
        <SizeField
          title={text('width')}
          value={width}
          fallback={firstDevice.width}
          onCommit={(next) => onSizeChange(next, height)}
        />
        <span>×</span>
        <SizeField
          title={text('height')}
          value={height}
          fallback={firstDevice.height}
          onCommit={(next) => onSizeChange(width, next)}
        />
        <StudioButton variant="ghost" size="compact" title={text('rotate_hint')} onClick={onRotate}>
          <RotateCw />
          <span className="simulator-tool-name">{text('rotate')}</span>
        </StudioButton>
      </div>
      <div className="simulator-tools">
        <RowSelect<'fit' | number>
          className="is-scale"
          ariaLabel={text('zoom')}
          menuMinWidth={112}
          value={scaleMode}
          options={[
            {
              value: 'fit',
              label: t('simulator.toolbar.fit', '自适应 ({percent}%)', { percent: Math.round(currentScalePercentage) }),
            },
            ...SCALES.map((scale) => ({ value: scale, label: `${scale * 100}%` })),
          ]}
          onChange={onScaleModeChange}
        />
        <StudioButton
          variant="ghost"
          size="compact"
          title={text(`${fullscreen}_hint`)}
          aria-pressed={isFullscreen}
          onClick={onToggleFullscreen}
        >
          {isFullscreen ? <Minimize /> : <Maximize />}
          <span className="simulator-tool-name">{text(fullscreen)}</span>
        </StudioButton>
      </div>
      <SimulatorDebugConfigMenu {...debugging} />
    </div>
  );
}

interface SizeFieldProps {
  title: string;
  value: number;
  fallback: number;
  onCommit: (value: number) => void;
}

/** A field for the screen's width or height. Leaving the field applies its text, and shows the resulting size. */
function SizeField({ title, value, fallback, onCommit }: SizeFieldProps) {
  // Null means that nothing has been typed since the last commit, so the field shows the value
  // from the props. An empty string is a draft too, which lets the author clear the field.
  const [draft, setDraft] = useState<string | null>(null);
  const [shown, setShown] = useState(value);
  // A size that changes elsewhere, for instance by rotating, replaces unfinished text. Setting
  // state during rendering makes React render again at once, so the old draft isn't painted beside
  // the new size.
  if (shown !== value) {
    setShown(value);
    setDraft(null);
  }
  const commit = () => {
    if (draft === null) return;
    // Cleared even if the size stays the same. Typing "390px" over 390 calls no callback, yet the
    // field must go back to showing 390.
    setDraft(null);
    const side = readDeviceSide(draft, fallback);
    if (side !== value) onCommit(side);
  };
  return (
    <input
      className="studio-input is-side"
      title={title}
      aria-label={title}
      inputMode="numeric"
      value={draft ?? value}
      onChange={({ target }) => setDraft(target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        // Enter only takes the focus away, and the blur handler commits, so there is one path for
        // both. While an input method is composing, Enter belongs to the composition and must not
        // end the editing.
        if (event.key === 'Enter' && !isComposing(event)) event.currentTarget.blur();
      }}
    />
  );
}
