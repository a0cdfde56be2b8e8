export const randomLetters = (count: number): string =>
  Math.random()
    .toString(36)
    .slice(2, 2 + count);

export const newAgentId = (prefix: string, letters = 6): string => `${prefix}_${Date.now()}_${randomLetters(letters)}`;
