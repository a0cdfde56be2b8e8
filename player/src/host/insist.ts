const RETRY_DELAYS_MS = [300, 1500];

/** A bad line loses single files. Most of them come when they are asked for again. */
export async function insist<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await ask();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, delay));
    }
  }
  return ask();
}
