/** Writes an amount of credits: whole amounts without decimals, others with two, those below 0.01 with four. */
export function formatCreditsAmount(credits: number): string {
  if (!Number.isFinite(credits)) return '0';
  const amount = Math.round(credits * 10_000) / 10_000;
  if (Number.isInteger(amount)) return amount.toFixed(0).replace(/^-0$/, '0');
  return amount.toFixed(Math.abs(amount) < 0.01 ? 4 : 2);
}

/** Writes a balance, always with two decimals. */
export const formatBalance = (credits: number): string => (Math.round(credits * 100) / 100).toFixed(2);

export const formatYuan = (priceCents: number): string =>
  `¥${(Math.max(0, priceCents) / 100).toFixed(priceCents % 100 === 0 ? 0 : 2)}`;
