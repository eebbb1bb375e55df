/** Below this size the fixed costs of a phase outweigh those of its bytes, so less text is allowed no less time. */
const SMALLEST_BYTES = 200_000;

/** The least that can be done with the lines of an event stream: to read them and write them again. */
export function jsonReference(lines: string[]): { name: string; work(): void } {
  const copies = Math.ceil(SMALLEST_BYTES / Buffer.byteLength(lines.join('\n')));
  return {
    name: `JSON.parse and stringify${copies > 1 ? ` of ${SMALLEST_BYTES / 1000} KB` : ''}`,
    work() {
      for (let copy = 0; copy < copies; copy++) for (const line of lines) JSON.stringify(JSON.parse(line));
    },
  };
}
