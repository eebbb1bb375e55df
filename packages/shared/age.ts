/**
 * Ages by the time of day, for what is stored or may be kept while the computer sleeps. How long to wait is counted with
 * `performance.now`, which nobody sets.
 */

/**
 * How many milliseconds ago something happened. Of a time that lies ahead nobody knows: the clock was set back since. It
 * counts as endlessly long ago, or an answer would be kept, and a pause would last, until the clock catches up.
 */
export function ageOf(at: number, now = Date.now()): number {
  return at <= now ? now - at : Number.POSITIVE_INFINITY;
}

/**
 * The same for the date of a file. A new one may lie a little ahead, by rounding or by a file server's clock, so only one
 * that lies far ahead counts as old.
 */
export function fileAgeOf(modifiedAt: number | bigint): number {
  return Math.abs(Date.now() - Number(modifiedAt));
}
