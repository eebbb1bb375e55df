/** `memory.search` through the socket of a real engine, beside merely reading the same files. */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { spawnEngine } from '@tarrowind/core/testing/spawn-engine.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns, timed } from '../measuring/samples.ts';

/**
 * One engine serves all three sizes, while the set of documents in its home grows from 100 to
 * 5,000. For each size the notes and the state that lists them are written first, and their paths
 * go on to the measurement. There a search through the socket takes turns with a plain read of
 * those paths.
 */
const RUNS = 15;
const READERS = 16;
const query = 'how are partial refunds rounded at checkout';
/** Some 4 KB. */
const prose = 'Prices are kept in cents — never as floats; refunds are rounded once, at the very end.\n'.repeat(46);

export async function measure(): Promise<Figure[]> {
  const engine = await spawnEngine();
  try {
    const figures: Figure[] = [];
    for (const count of [100, 1000, 5000]) figures.push(await searching(writeDocuments(homedir(), count)));
    return figures;
  } finally {
    await engine.kill();
  }
}

/** Answers the paths of the files. */
function writeDocuments(home: string, count: number): string[] {
  // The numbering starts at 0 for each size, so the set of 1,000 includes the names of the 100
  // before it, and the home ends up with count notes rather than a sum of the sizes. The same keys
  // name the files under .claude and the entries in the state.
  const keys = Array.from({ length: count }, (_, index) => `memory/note-${index}.md`);
  const entry = { kind: 'memory', scope: 'project', version_number: 1, last_synced_at: new Date().toISOString() };
  const documents = Object.fromEntries(keys.map((key) => [key, { ...entry, document_id: crypto.randomUUID() }]));
  writeFiles(join(home, '.claude'), Object.fromEntries(keys.map((key) => [key, `# About ${key}\n${prose}`])));
  writeFiles(home, { '.config/vextal/state.json': JSON.stringify({ documents }, null, 2) });
  return keys.map((key) => join(home, '.claude', key));
}

async function searching(paths: string[]): Promise<Figure> {
  const [value, bare] = await mediansInTurns(
    RUNS,
    () => timed(search),
    () => timed(() => readAll(paths)),
  );
  // Only the size of 1,000 carries an aim. For the others the condition is false, and spreading
  // false adds no property.
  return {
    name: `memory.search, ${paths.length.toLocaleString('en-US')} documents of 4 KB`,
    unit: 'ms',
    value,
    reference: { name: `readFile alone, ${READERS} at a time`, value: bare },
    ...(paths.length === 1000 && { aim: { times: 1.3 } }),
  };
}

async function search(): Promise<void> {
  const { hits } = await callSocket<{ hits: unknown[] }>('memory.search', { query });
  if (hits.length === 0) throw new Error('The search found nothing, so its time says nothing.');
}

async function readAll(paths: string[]): Promise<void> {
  // All sixteen readers draw from this one iterator, so each path goes to a single reader, and a
  // reader that finishes takes the next path at once. An iterator for each would read every file
  // sixteen times.
  const unread = paths.values();
  const reader = async () => {
    for (const path of unread) await readFile(path, 'utf8');
  };
  await Promise.all(Array.from({ length: READERS }, reader));
}
