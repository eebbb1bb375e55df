/** How counts, money and times are written on a task's card. */

export function count(value: number): string {
  return value.toLocaleString('en-US');
}

/** An estimate or a limit, which may be a tiny fraction of a cent. */
export function budgetAmount(usd: number): string {
  if (usd > 0 && usd < 0.000001) return '<$0.000001';
  return `$${usd.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 6 })}`;
}

/** A price or a charge in credits. */
export function creditAmount(usd: number): string {
  return `$${usd.toFixed(4).replace(/0{1,2}$/, '')}`;
}

export function seconds(milliseconds: number): string {
  return `${(milliseconds / 1000).toFixed(1)} s`;
}
