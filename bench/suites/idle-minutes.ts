/** Ten real minutes in which nobody uses the app, though everything is switched on: what it does, and which file asks. */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AUTOSTART_ARGUMENT } from '../../app/shell/start-at-login/registration.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import type { Figure } from '../figure.ts';
import { bareNodeAfterOneRequest } from '../measuring/memory.ts';
import { equipHome } from '../whole-app/equipped-app.ts';
import type { Notes } from '../whole-app/idle-probe.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * The app starts with the autostart argument, settles for a minute and is then left alone for ten.
 * Its processor time and wake-ups are differences between two readings of /proc, set against a
 * bare Node that idles over the same stretch. The counts by cause come from a probe loaded into
 * the app, which hands them over in a file when signalled.
 */
const SETTLE_MS = 60_000;
const IDLE_MS = 10 * 60_000;

export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => {
    await equipHome(standIn);
    const notesFile = join(homedir(), 'idle-notes.json');
    const probe = new URL('../whole-app/idle-probe.ts', import.meta.url);
    const env = { IDLE_NOTES: notesFile, NODE_OPTIONS: `--import=${probe}` };
    // From its sources, whose names the notes give.
    const app = launchApp({ home: homedir(), args: [AUTOSTART_ARGUMENT], installation: {}, env });
    const pid = app.process.pid!;
    const takeNotes = async (): Promise<Notes> => {
      // The file's existence is the sign that new notes have come, so an earlier one must go
      // before the signal.
      rmSync(notesFile, { force: true });
      app.process.kill('SIGUSR2');
      while (!existsSync(notesFile)) await sleep(100);
      // A file can exist before all its content is written, hence one more pause before parsing.
      await sleep(100);
      return JSON.parse(readFileSync(notesFile, 'utf8'));
    };
    try {
      await app.started();
      const bare = await bareNodeAfterOneRequest();
      await sleep(SETTLE_MS);
      // The result is dropped. This call comes before the first reading and the later one after
      // the last, so neither adds its own work to the measured minutes.
      await takeNotes();
      const before = [effortOf(pid), effortOf(bare.pid)] as const;
      await sleep(IDLE_MS);
      const after = [effortOf(pid), effortOf(bare.pid)] as const;
      const notes = await takeNotes();
      bare.kill();
      const spent = (name: string, unit: 'ms' | 'wakes', kind: keyof Effort): Figure => ({
        name: `${name} of ten idle minutes`,
        unit,
        value: after[0][kind] - before[0][kind],
        reference: { name: 'bare Node', value: after[1][kind] - before[1][kind] },
      });
      return [
        spent('processor time', 'ms', 'processorMs'),
        spent('wake-ups', 'wakes', 'wakes'),
        ...byCause('timers', 'wakes', notes.timers),
        ...byCause('requests', 'requests', notes.requests),
        ...byCause('changes on the disk', 'writes', notes.writes),
      ];
    } finally {
      await app.stop();
    }
  });
}

interface Effort {
  processorMs: number;
  wakes: number;
}

/** Of all its threads. */
function effortOf(pid: number): Effort {
  const effort = { processorMs: 0, wakes: 0 };
  for (const thread of readdirSync(`/proc/${pid}/task`)) {
    const read = (file: string) => readFileSync(`/proc/${pid}/task/${thread}/${file}`, 'utf8');
    // The first field is time on the processor in nanoseconds: 2,500,000 becomes 2.5 ms.
    effort.processorMs += Number(read('schedstat').split(' ')[0]) / 1e6;
    // A voluntary switch means that the thread went to wait. The anchor with the m flag finds the
    // line inside the file and passes over the nonvoluntary count.
    effort.wakes += Number(/^voluntary_ctxt_switches:\s+(\d+)/m.exec(read('status'))![1]);
  }
  return effort;
}

/**
 * Gives one figure for each cause, largest first, beside the sum of them all: { a: 3, b: 9 } gives
 * b with 9 of 12, then a with 3 of 12. Empty counts give no figures.
 */
function byCause(what: string, unit: 'wakes' | 'requests' | 'writes', counts: Record<string, number>): Figure[] {
  const all = Object.values(counts).reduce((sum, count) => sum + count, 0);
  const sorted = Object.entries(counts).sort((a, b) => b[1] - a[1]);
  return sorted.map(([cause, value]) => ({
    name: `  ${cause}`,
    unit,
    value,
    reference: { name: `all ${what}`, value: all },
  }));
}
