/*
 * Runs a Node program as a child process and tells how long it took, how much memory it held at
 * its peak and how it ended. A scan is measured on top of this: a job file is written to a fresh
 * folder, the worker runs on it, and the payload that it leaves is unpacked to count the analysed
 * components.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gunzipSync } from 'node:zlib';
import type { ScanPayload } from '@tarrowind/core/scan-worker/records.ts';

export const WORKER = fileURLToPath(import.meta.resolve('@tarrowind/core/scan-worker/main.ts'));

export interface Run {
  ms: number;
  /** Of the program and all that it starts. */
  peakMegabytes: number;
  /**
   * Null when a signal ended the program.
   */
  code: number | null;
}

/**
 * The child is detached, which makes it the leader of a group whose id is its own pid. That is
 * what lets `ps -g` find it together with the processes it starts.
 */
export async function measuredRun(args: string[], env: NodeJS.ProcessEnv = {}): Promise<Run> {
  const began = performance.now();
  const child = spawn(process.execPath, args, {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'ignore', 'inherit'],
    detached: true,
  });
  let peakMegabytes = 0;
  // Memory is sampled four times a second, so a shorter peak can be missed, and a run that ends
  // within the first 250 ms reports 0.
  const sampling = setInterval(() => {
    execFile('ps', ['-o', 'rss=', '-g', String(child.pid)], (_error, sizes) => {
      // `ps` gives one size in KB on each line: 51200 and 20480 add up to 71680, which is 70 MB.
      // The empty piece after the last newline counts as 0.
      peakMegabytes = Math.max(peakMegabytes, sizes.split('\n').reduce((sum, size) => sum + Number(size), 0) / 1024);
    });
  }, 250);
  const [code] = await once(child, 'exit');
  clearInterval(sampling);
  return { ms: performance.now() - began, peakMegabytes, code };
}

/** One run of the real worker. It fails when fewer components were analysed than it should, since that would be quick. */
export async function measuredScan(root: string, analyzed: number, polyglot = false): Promise<Run> {
  const queue = mkdtempSync(join(homedir(), 'queue-'));
  const files = { payloadFile: join(queue, 'payload.gz'), resultFile: join(queue, 'result.json') };
  writeFileSync(join(queue, 'job.json'), JSON.stringify({ root, displayName: 'bench', git: {}, ...files }));
  const run = await measuredRun([WORKER, join(queue, 'job.json')], { POLYGLOT_GRAPH_ENABLED: String(polyglot) });
  // The payload can be read only now, since the worker writes it during the run.
  const { componentFacts }: ScanPayload = JSON.parse(gunzipSync(readFileSync(files.payloadFile)).toString());
  const count = componentFacts.filter(({ status }) => status === 'analyzed').length;
  if (count < analyzed) throw new Error(`Only ${count} of ${analyzed} components of ${root} were analysed.`);
  return run;
}
