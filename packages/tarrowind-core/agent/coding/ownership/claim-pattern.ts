/** The path patterns of other agents' claims. Not as regular expressions, which a pattern can make run for hours. */

const TOKENS = /\*\*\/|\*\*|./gsu;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const UNSUPPORTED = /^\/|[\\\x00-\x1f\x7f{}()[\]!]/;

export function isClaimPattern(pattern: string): boolean {
  return pattern !== '' && pattern.length <= 1000 && !UNSUPPORTED.test(pattern) && !pattern.split('/').includes('..');
}

/** Whether a pattern names the path or a folder above it. */
export function patternCovers(pattern: string, path: string): boolean {
  const letters = [...path];
  // The places in the path that the tokens so far can have led to, in rising order.
  let places = [0];
  for (const [token] of pattern.replace(/\/$/, '').matchAll(TOKENS)) {
    places = advance(token, letters, places);
    if (places.length === 0) return false;
  }
  return places.some((place) => place === letters.length || letters[place] === '/');
}

function advance(token: string, letters: readonly string[], from: readonly number[]): number[] {
  if (!token.startsWith('*')) {
    const fits = (letter: string | undefined) => (token === '?' ? !!letter && letter !== '/' : letter === token);
    return from.filter((place) => fits(letters[place])).map((place) => place + 1);
  }
  const places: number[] = [];
  let isRunning = false;
  for (let place = 0, next = 0; place <= letters.length; place++) {
    const isStart = from[next] === place;
    const isAfterSlash = letters[place - 1] === '/';
    if (isStart) next++;
    isRunning = isStart || (isRunning && !(token === '*' && isAfterSlash));
    if (isStart || (isRunning && (token !== '**/' || isAfterSlash))) places.push(place);
  }
  return places;
}
