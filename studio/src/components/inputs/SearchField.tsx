/*
 * Renders a search box with a clear button that is there only while the owner's text isn't empty.
 * The owner holds the text; `useComposedText` shows a word that is still being composed and passes
 * it on once complete. Escape and the button both go through `clear`.
 */
import clsx from 'clsx';
import { Search, X } from 'lucide-react';
import { type ComponentProps, useRef } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isComposing } from '../keyboard.ts';
import { IconButton } from '../StudioButton.tsx';
import { useComposedText } from './composedText.ts';

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'ref' | 'onChange'> {
  value: string;
  placeholder: string;
  clearLabel?: string;
  onChange: (value: string) => void;
}

/** A search field. Escape first empties it; in an empty field, Escape closes the dialog or menu around it. */
export function SearchField({ value, clearLabel, onChange, onKeyDown, className, ...input }: SearchFieldProps) {
  const { t } = useLanguage();
  const field = useRef<HTMLInputElement>(null);
  const typing = useComposedText(value, onChange);
  const clear = () => {
    onChange('');
    // The button disappears together with the text, so the focus must move to the field or it
    // would be lost.
    field.current?.focus();
  };
  return (
    <div className={clsx('search-field', className)}>
      <Search aria-hidden />
      <input
        aria-label={input.placeholder}
        spellCheck={false}
        {...input}
        ref={field}
        className="studio-input"
        {...typing}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          // During a composition Escape belongs to the input method. Returning early leaves the
          // event untouched, so it can bubble to whatever surrounds the field.
          if (event.key !== 'Escape' || !value || isComposing(event.nativeEvent)) return;
          event.preventDefault();
          event.stopPropagation();
          clear();
        }}
      />
      {value && (
        <IconButton label={clearLabel ?? t('common.clear', '清空')} onClick={clear}>
          <X />
        </IconButton>
      )}
    </div>
  );
}
