/** Models, other programs and damaged files all hand in text that may be no JSON: that gives undefined. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
