/** A number with its noun: "1 folder", "3 folders", "0 folders". */
export function formatCount(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
