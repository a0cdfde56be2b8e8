/** Parses text that may be broken, from models, other programs or damaged files. Gives undefined if it isn't JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
