/*
 * Draws a row of mode chips and, for a countdown, preset seconds with a number field. The mode
 * isn't stored: each render derives it from the seconds, and each choice is turned back into
 * seconds before it goes to onChange. Only the last countdown is component state, because a stored
 * -1 or 0 has no room for it.
 */
import { useState } from 'react';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type FieldControlProps, firstNumber } from './fieldControl.ts';
import { PresetChipRow } from './PresetChipRow.tsx';
import {
  resolveCountdownSeconds,
  TIMEOUT_COUNTDOWN_PRESETS,
  type TimeoutMode,
  timeoutModeToSeconds,
  timeoutSecondsToMode,
} from './timeout.ts';

/** Edits how long an interaction waits for the viewer: without limit, not at all, or for a number of seconds. */
export function TimeoutModeControl({ schema, value, disabled, onChange, context: { t } }: FieldControlProps) {
  // If neither the value nor the default is a number, -1 makes the mode unlimited.
  const stored = firstNumber(value, schema.defaultValue, -1);
  const mode = timeoutSecondsToMode(stored);
  const isCountdown = mode === 'countdown';

  // Keeps the seconds, so that they are back when the author tries another mode and returns.
  const [lastCountdown, setLastCountdown] = useState(() => resolveCountdownSeconds(stored));
  // After 15 seconds were stored, a switch to auto stores 0, but this stays 15, so choosing the
  // countdown again sends 15.
  const countdown = isCountdown ? stored : lastCountdown;
  // Setting state while rendering makes React render again at once. The condition ends that, as
  // the next pass finds both numbers equal.
  if (countdown !== lastCountdown) setLastCountdown(countdown);

  const modes: { label: string; value: TimeoutMode }[] = [
    { label: t('inspector.interaction.timeout_mode_unlimited', '不限时'), value: 'unlimited' },
    { label: t('inspector.interaction.timeout_mode_auto', '自动分流'), value: 'auto' },
    { label: t('inspector.interaction.timeout_mode_countdown', '倒计时'), value: 'countdown' },
  ];
  const unit = t('common.unit_seconds', '秒');
  // The conversion turns a number that isn't above 0 into 10; a plain 0 would read back as auto
  // and hide this field.
  const setCountdown = (seconds: number) => onChange(timeoutModeToSeconds('countdown', seconds));
  return (
    <PropertyRow label={schema.label} tooltip={schema.tooltip}>
      <PresetChipRow
        options={modes}
        isActive={(option) => option === mode}
        onSelect={(option) => onChange(timeoutModeToSeconds(option, countdown))}
        disabled={disabled}
      />
      {isCountdown && (
        <div className="prop-control">
          <PresetChipRow
            options={TIMEOUT_COUNTDOWN_PRESETS.map((seconds) => ({ label: `${seconds}${unit}`, value: seconds }))}
            isActive={(seconds) => Math.abs(seconds - countdown) < 0.001}
            onSelect={setCountdown}
            disabled={disabled}
          />
          <span className="prop-measure">
            <DebouncedNumberField
              className="unity-input"
              value={countdown}
              onCommit={setCountdown}
              min={1}
              max={120}
              ariaLabel={schema.label}
              disabled={disabled}
            />
            <span className="unity-unit">{unit}</span>
          </span>
        </div>
      )}
    </PropertyRow>
  );
}
