/** Ids for new records of the story: a prefix and random digits, never one of `usedIds`. */
export function makeIdFactory(usedIds: Pick<Set<string>, 'has'>): (prefix: string, length?: number) => string {
  const made = new Set<string>();
  return (prefix, length = 7) => {
    let id;
    do id = `${prefix}-${randomDigits(length)}`;
    while (usedIds.has(id) || made.has(id));
    made.add(id);
    return id;
  };
}

/** Returns random base-36 digits, `length` at most. */
export function randomDigits(length: number): string {
  return Math.random()
    .toString(36)
    .slice(2, 2 + length);
}

/** Numbers for new nodes, each a tenth above the last. */
export function makeNumbering(nodes: readonly { number: string }[]): () => string {
  const numbers = nodes.map(({ number }) => Number.parseFloat(number)).filter(Number.isFinite);
  let tenths = Math.round(numbers.reduce((highest, number) => Math.max(highest, number), numbers[0] ?? 1) * 10);
  return () => (++tenths / 10).toFixed(1);
}
