/*
 * Edits a colour as CSS text through a swatch, a popover with a picker, a text field and presets.
 * The panel works on a local copy, so it follows the pointer at once, while the owner hears of
 * drags and typing only after a short pause. Presets and the buttons for no colour or transparency
 * commit immediately. Every commit passes one filter, which in opaque mode rewrites or drops the
 * text. Values that come from elsewhere replace the local copy.
 */
import { Popover } from '@base-ui/react/popover';
import clsx from 'clsx';
import { type CSSProperties, memo, useState } from 'react';
import { RgbaColorPicker, RgbColorPicker } from 'react-colorful';
import { useLanguage } from '#studio/i18n/language.tsx';
import { resolvePopupZIndex } from '../dropdown/popupLayer.ts';
import { StudioButton } from '../StudioButton.tsx';
import { popupHost, useWindowDocument } from '../windowDocument.ts';
import { useTrailingCommit } from './bufferedEdit.ts';
import { parseToRgba, type RgbaColor, rgbaToCss } from './colors.ts';

/**
 * Each entry holds a translation key, the fallback name and the CSS colour. The colour must be
 * spelled as it should be committed, since a preset is marked as active only if the local text
 * equals it exactly.
 */
const PRESET_SWATCHES = [
  ['color.transparent', '透明', 'transparent'],
  ['color.white', '纯白', '#ffffff'],
  ['color.light_grey', '浅灰', '#e5e5ea'],
  ['color.graphite', '深石墨', '#28282a'],
  ['color.black', '极黑底', '#121214'],
  ['color.green', '成功绿', '#30d158'],
  ['color.yellow', '警告黄', '#ffd60a'],
  ['color.red', '危险红', '#ff453a'],
] as const;

export interface ColorPickerInputProps {
  value: string;
  onChange: (color: string) => void;
  disabled?: boolean;
  /** Allows only opaque colours, written as "#rrggbb". With 'or-none' also the empty text. */
  opaque?: boolean | 'or-none';
  /**
   * The pause in milliseconds before a drag or typed text is committed. Presets don't wait.
   */
  debounceMs?: number;
  className?: string;
  style?: CSSProperties;
}

/** The picker's colour and its text. Both are kept, since the text "transparent" loses red, green and blue. */
interface LocalColor {
  text: string;
  rgba: RgbaColor;
}

/**
 * Trims only what is parsed. The text stays as typed, so the field doesn't change under the
 * author's hands.
 */
const localColor = (text: string): LocalColor => ({ text, rgba: parseToRgba(text.trim()) });

/** Writes a visible colour as "#rrggbb". Undefined for an unreadable text, such as a half-typed one. */
function toOpaque(text: string, mayBeNone: boolean): string | undefined {
  // Empty text means no colour and passes only with 'or-none'. Among the others, a half
  // transparent red becomes "#ff0000", while "transparent" has an alpha of 0 and is refused.
  if (text === '') return mayBeNone ? text : undefined;
  const rgba = parseToRgba(text.trim());
  // Parsing yields a colour object even for unreadable text, so the browser decides whether the
  // text is a colour at all.
  return CSS.supports('color', text) && rgba.a > 0 ? rgbaToCss({ ...rgba, a: 1 }) : undefined;
}

/** A swatch that opens a panel with a colour picker, a text field and the usual colours. */
export const ColorPickerInput = memo(function ColorPickerInput({
  value,
  onChange,
  disabled = false,
  opaque = false,
  debounceMs = 120,
  className,
  style,
}: ColorPickerInputProps) {
  const { t } = useLanguage();
  const { document } = useWindowDocument();
  const [open, setOpen] = useState(false);
  const [local, setLocal] = useState(() => localColor(value));
  const trailing = useTrailingCommit(debounceMs);

  // The picker's own commits come back as `value`. They are ignored, since the author may have dragged on.
  const [seen, setSeen] = useState(value);
  const [sent, setSent] = useState<string>();
  // Say the author drags to red, which is committed, and on to blue. When red comes back it equals
  // `sent`, and the local blue stays. A value from elsewhere, such as an undo, differs from `sent`
  // and replaces the local colour. Setting state while rendering lets React start over before it
  // shows the old colour.
  if (value !== seen) {
    setSeen(value);
    if (value !== sent) setLocal(localColor(value));
  }

  const commit = (typed: string) => {
    const text = opaque ? toOpaque(typed, opaque === 'or-none') : typed;
    // Refused text isn't reported, so the owner keeps the last good colour while the field still
    // shows what was typed.
    if (text === undefined) return;
    setSent(text);
    onChange(text);
  };
  // The local colour changes at once and only the commit waits, so the picker's handle never lags
  // behind the pointer.
  const commitSoon = (next: LocalColor) => {
    setLocal(next);
    trailing.schedule(() => commit(next.text));
  };
  // Keeps the colour as picked instead of parsing its text again, so dragging the alpha to 0 and
  // back doesn't lose the hue.
  const pick = (rgba: RgbaColor) => commitSoon({ rgba, text: rgbaToCss(rgba) });
  const commitNow = (text: string) => {
    // A commit still waiting from a drag would otherwise arrive after the preset and overwrite it.
    trailing.clear();
    setLocal(localColor(text));
    commit(text);
  };
  const changeOpen = (next: boolean) => {
    // Settles a waiting commit first, so closing the panel right after a drag doesn't leave its
    // last colour pending.
    trailing.flush();
    // Each opening starts from the owner's value, which discards text that was refused the last
    // time.
    if (next) setLocal(localColor(value));
    setOpen(next);
  };

  // While the panel is open the swatch previews the local colour. Once closed it shows the owner's
  // value, so refused text leaves no trace on it.
  const swatch = { '--swatch': rgbaToCss(parseToRgba(open ? local.text : value)) } as CSSProperties;
  return (
    <Popover.Root open={open} onOpenChange={changeOpen}>
      <Popover.Trigger
        className={clsx('color-swatch', className)}
        style={{ ...swatch, ...style }}
        disabled={disabled}
        title={value || t('stage.inspector.color_picker_title', '点击选择颜色与透明度')}
      />
      <Popover.Portal container={popupHost(document)}>
        <Popover.Positioner sideOffset={6} align="start" collisionPadding={8} style={{ zIndex: resolvePopupZIndex() }}>
          <Popover.Popup className="popover-panel color-panel" initialFocus={false}>
            {opaque ? (
              <RgbColorPicker color={local.rgba} onChange={(rgb) => pick({ ...rgb, a: 1 })} />
            ) : (
              <RgbaColorPicker color={local.rgba} onChange={pick} />
            )}
            <input
              className="studio-input"
              placeholder={opaque ? '#000000' : '#000000 / rgba(...) / transparent'}
              value={local.text}
              onChange={(event) => commitSoon(localColor(event.target.value))}
              spellCheck={false}
            />
            <div className="color-presets">
              {PRESET_SWATCHES.filter(([, , preset]) => !opaque || preset !== 'transparent').map(
                ([key, name, preset]) => (
                  <button
                    key={preset}
                    type="button"
                    className={clsx('color-preset', preset === local.text && 'is-active')}
                    style={{ '--swatch': preset } as CSSProperties}
                    title={t(key, name)}
                    aria-label={t(key, name)}
                    onClick={() => commitNow(preset)}
                  />
                ),
              )}
            </div>
            <div className="color-actions">
              {opaque !== true && (
                <StudioButton size="compact" onClick={() => commitNow('')}>
                  {t('inspector.interaction.layout_color_none', '无颜色')}
                </StudioButton>
              )}
              {!opaque && (
                <StudioButton size="compact" onClick={() => commitNow('transparent')}>
                  {t('inspector.interaction.layout_color_transparent', '透明')}
                </StudioButton>
              )}
              <StudioButton size="compact" variant="primary" onClick={() => changeOpen(false)}>
                {t('inspector.interaction.layout_done', '完成')}
              </StudioButton>
            </div>
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
});
