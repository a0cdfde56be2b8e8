import { type ChangeEvent, type CompositionEvent, useState } from 'react';

type TextElement = HTMLInputElement | HTMLTextAreaElement;

/** Handlers that pass on a field's text at each input, and whether an input method is still composing it. */
export const textInput = (onText: (text: string, isComposing: boolean) => void) => ({
  onChange: ({ target, nativeEvent }: ChangeEvent<TextElement>) =>
    onText(target.value, (nativeEvent as InputEvent).isComposing),
  onCompositionEnd: ({ currentTarget }: CompositionEvent<TextElement>) => onText(currentTarget.value, false),
});

/** For a field whose owner reacts to each key. A word composed by an input method is passed on when it is complete. */
export function useComposedText(value: string, onChange: (text: string) => void) {
  const [composed, setComposed] = useState<string | null>(null);
  return {
    value: composed ?? value,
    ...textInput((text, isComposing) => {
      setComposed(isComposing ? text : null);
      if (!isComposing) onChange(text);
    }),
  };
}
