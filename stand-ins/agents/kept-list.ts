/** The list of an agent's plugins, kept as a script by which the shell (`answer-or-run.sh`) says it again. */
import { renameSync, statSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

/** The longest time within which a file system gives two changes the same time. */
const TICK_MS = 10;

const paths = new Set<string>();

/** Whatever decides how a list turns out has its path noted here, even if there is nothing. */
export function noted(path: string): string {
  paths.add(path);
  return path;
}

/** It counts for as long as nothing changes that was read for it. */
export async function keepList(
  file: string,
  list: (args: string[]) => string | undefined | Promise<string | undefined>,
): Promise<void> {
  // By then this command's own changes are old enough to be told from later ones.
  await sleep(2 * TICK_MS);
  const begun = Date.now();
  paths.clear();
  const answer = await Promise.try(list, []).catch(() => undefined);
  const found = [...paths].flatMap((path) => statSync(path, { bigint: true, throwIfNoEntry: false }) ?? []);
  if (!answer || found.some(({ ctimeMs }) => Number(ctimeMs) > begun - TICK_MS)) return;
  const state = found.map(({ size, ctimeNs }) => `${size} ${String(ctimeNs).replace(/\d{9}$/, '.$&')}`).join('\n');
  const stat = ['stat', '-Lc', '%s %.9Z', ...paths].map(quoted).join(' ');
  writeFileSync(`${file}.${process.pid}`, `[ "$(${stat} 2>&-)" = ${quoted(state)} ] && answer=${quoted(answer)}\n`);
  renameSync(`${file}.${process.pid}`, file);
}

function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
