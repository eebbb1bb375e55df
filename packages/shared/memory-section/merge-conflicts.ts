/** What Git leaves in a file that two branches changed, on byte text. */

/** Those of a merge within a merge are longer. */
const MARKER = /^([<|=>])\1{6,}(?=[ \r\n]|$)/;

/** @example conflictMarker('<<<<<<< HEAD') // '<<<<<<<' */
export function conflictMarker(line: string): string | undefined {
  return MARKER.exec(line)?.[0];
}

/** Puts its first side in the place of each conflict of which `mayGo` says so, given what stands between its markers. */
export function settleConflicts(lines: readonly string[], mayGo: (lines: string[]) => boolean): string[] {
  const settled: string[] = [];
  let from = -1;
  for (const line of lines) {
    settled.push(line);
    const marker = conflictMarker(line);
    if (marker === '<<<<<<<') from = settled.length - 1;
    if (marker !== '>>>>>>>' || from < 0) continue;
    const between = settled.slice(from + 1, -1);
    const split = between.findIndex(conflictMarker);
    if (split >= 0 && mayGo(between.filter((each) => !conflictMarker(each)))) {
      settled.length = from;
      for (const kept of between.slice(0, split)) settled.push(kept);
    }
    from = -1;
  }
  return settled;
}
