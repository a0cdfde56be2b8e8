/*
 * Lets a number be typed or changed in steps. Typing alters only the text draft, since the
 * buffer's pause is Infinity; leaving the field, also by Enter, commits it. The buttons go through
 * `field.set`, which drops a waiting edit and commits at once.
 */
import { translate } from '#studio/i18n/language.tsx';
import { isComposing, toHalfWidth } from '../keyboard.ts';
import { StudioButton } from '../StudioButton.tsx';
import { useBufferedEdit } from './bufferedEdit.ts';

export interface UnityDurationInputProps {
  value: number;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  unit?: string;
  /** The number of decimal places. */
  precision?: number;
  title?: string;
}

/** A number field between a minus and a plus button. A typed number is committed when the field is left. */
export function UnityDurationInput({
  value,
  onChange,
  min = 0.01,
  max = Infinity,
  step = 1,
  unit,
  precision = 2,
  title = precision > 0
    ? translate('common.precise_number', '支持键盘直接输入高精度小数，失焦时自动进行 2 位小数圆整')
    : undefined,
}: UnityDurationInputProps) {
  const limit = (number: number) => Math.min(max, Math.max(min, number));
  const show = (number: number) => number.toFixed(precision);
  const field = useBufferedEdit<number, string>({
    value,
    onCommit: onChange,
    pauseMs: Infinity,
    toDraft: show,
    fromDraft: (text) => {
      const number = Number.parseFloat(toHalfWidth(text));
      // Rounds first and limits second, so the result can't fall below `min` by rounding: with
      // precision 2 and min 0.01, "0.004" becomes 0 and then 0.01.
      if (!Number.isNaN(number)) return limit(Number(show(number)));
      // Text without a number, such as an emptied field, counts as the lower limit. If that is
      // infinite, nothing is committed and the last committed value shows again.
      return Number.isFinite(min) ? min : undefined;
    },
  });
  /** Starts from the shown number, since the owner may pass the value of the last step late. */
  const move = (distance: number) => field.set(show(limit(Number(field.draft) + distance)));
  return (
    <div className="unity-stepper">
      <StudioButton
        size="compact"
        title={translate('common.decrease', '减少 {step}', { step })}
        disabled={value <= min}
        onClick={() => move(-step)}
      >
        -
      </StudioButton>
      <input
        className="studio-input"
        inputMode="decimal"
        title={title}
        value={field.draft}
        onChange={(event) => field.edit(event.target.value)}
        onBlur={field.finish}
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && event.currentTarget.blur()}
      />
      <StudioButton
        size="compact"
        title={translate('common.increase', '增加 {step}', { step })}
        disabled={value >= max}
        onClick={() => move(step)}
      >
        +
      </StudioButton>
      {unit && <span className="unity-unit">{unit}</span>}
    </div>
  );
}
