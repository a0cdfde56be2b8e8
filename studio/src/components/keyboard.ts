/** True while an input method is composing text: its Enter and Escape belong to the method, not to the field. */
export function isComposing(event: { keyCode: number; isComposing?: boolean; nativeEvent?: KeyboardEvent }): boolean {
  return event.keyCode === 229 || Boolean((event.nativeEvent ?? event).isComposing);
}

/** Digits and points as they are meant, for input methods also type them wide: "２。５". */
export const toHalfWidth = (text: string): string => text.normalize('NFKC').replaceAll('。', '.');
