/**
 * Loaded into the app before its own code (`--import`): notes which file of ours set each timer that fires, and which
 * requests and disk writes follow from it. SIGUSR2 writes the notes down, and begins anew.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { subscribe } from 'node:diagnostics_channel';
import { writeFileSync } from 'node:fs';
import type { ClientRequest } from 'node:http';
import { relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';

/** How often each file of ours caused each thing. */
export type Notes = Record<'timers' | 'requests' | 'writes', Record<string, number>>;

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
/** Helpers that set a timer for somebody else. */
const HELPERS = /bench\/|shared\/async\//;

const causedBy = new AsyncLocalStorage<string>();
let notes: Notes = { timers: {}, requests: {}, writes: {} };

function note(what: keyof Notes, detail = ''): void {
  const cause = `${causedBy.getStore() ?? 'the start, the change feed or a file watcher'}${detail}`;
  notes[what][cause] = (notes[what][cause] ?? 0) + 1;
}

/** The nearest file of ours on the stack. */
function caller(): string {
  const files = new Error().stack!.match(/file:[^\s)]+?\.ts(?=:)/g) ?? [];
  const ours = files.map((url) => relative(ROOT, fileURLToPath(url)).replaceAll(sep, '/'));
  return ours.find((path) => !HELPERS.test(path)) ?? 'a library';
}

/** Each timer runs as its own cause: what it sets off is not also its creator's. */
function watched(set: (callback: () => void, ms: number) => unknown, every: string) {
  return (callback: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
    const cause = `${caller()}, ${every} ${ms < 1000 ? `${Math.round(ms)} ms` : `${Math.round(ms / 100) / 10} s`}`;
    return set(() => {
      causedBy.run(cause, () => {
        note('timers');
        callback(...args);
      });
    }, ms);
  };
}

if (process.argv[1]?.endsWith('altered-main.ts')) {
  Error.stackTraceLimit = 20;
  Object.assign(globalThis, { setTimeout: watched(setTimeout, 'after'), setInterval: watched(setInterval, 'every') });
  subscribe('http.client.request.start', (message) => {
    const { request } = message as { request: ClientRequest };
    note('requests', ` → ${request.method} ${request.path.replace(/\?.*/, '').replace(/[0-9a-f-]{32,}/g, '…')}`);
  });
  watchEffects(({ kind, path }) => note('writes', ` → ${kind} ${path.split(sep).slice(-2).join('/')}`));
  process.on('SIGUSR2', () => {
    writeFileSync(process.env.IDLE_NOTES!, JSON.stringify(notes));
    notes = { timers: {}, requests: {}, writes: {} };
  });
}
