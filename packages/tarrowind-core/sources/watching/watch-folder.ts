/**
 * Tells when a file that a scan would read was added, changed or removed, once it has rested for a second. It asks the disk
 * in step: on a network drive that is away, that holds this thread, and none of those that all others share.
 */
import { existsSync, lstatSync, readdirSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { isIgnoredName, WITHOUT_COMPONENTS } from '../../scan-worker/folders/ignored-names.ts';
import { TreeWatch } from './tree-watch.ts';

const SCAN_TRIGGER_EXTENSIONS = /\.([cm]?[jt]sx?|cs|fs|vb|py|go|rs|java|kts?|rb|php|sql|md|json|ya?ml|toml)$/i;
const SETTLED_AFTER_MS = 1000;
const TESTED_EVERY_MS = 100;
/** A burst is reported as one change, so its newest few paths will do. */
const FOLLOWED_AT_ONCE = 64;

interface Seen {
  /** Size and time of change. */
  stamp: string;
  since: number;
}

/** Answers the function that ends the watch. */
export function watchFolder(root: string, onChange: () => void, onFailure: (error: unknown) => void): () => void {
  const waiting = new Map<string, Seen>();
  let timer: NodeJS.Timeout | undefined;

  const tree = new TreeWatch(root, {
    ignores: isIgnored,
    onFailure,
    onEvent(path, mayBeFolder) {
      if (!mayBeFolder && !counts(path)) return;
      waiting.delete(path);
      waiting.set(path, { stamp: '', since: performance.now() });
      const [oldest] = waiting.keys();
      if (oldest !== undefined && waiting.size > FOLLOWED_AT_ONCE) waiting.delete(oldest);
      timer ??= setTimeout(test, TESTED_EVERY_MS);
    },
  });

  function test(): void {
    const changes = [...waiting].map(([path, seen]) => hasSettledAsChange(path, seen));
    timer = waiting.size > 0 ? setTimeout(test, TESTED_EVERY_MS) : undefined;
    if (changes.includes(true)) onChange();
  }

  function hasSettledAsChange(path: string, seen: Seen): boolean {
    // The root itself may have become a link, to where the project lies now.
    const status = statusOf(join(root, path), path ? lstatSync : statSync);
    const stamp = `${status?.size} ${status?.mtimeMs}`;
    if (stamp !== seen.stamp) waiting.set(path, { stamp, since: performance.now() });
    if (stamp !== seen.stamp || performance.now() - seen.since < SETTLED_AFTER_MS) return false;
    waiting.delete(path);
    // Without its root there is nothing to scan, and its return is told of.
    if (!status) return existsSync(root);
    return status.isDirectory() ? holdsFilesThatCount(join(root, path)) : counts(path);
  }

  return () => {
    tree.close();
    clearTimeout(timer);
    // A new watch of this folder would not hear of it again.
    if (waiting.size > 0) onChange();
    waiting.clear();
  };
}

function statusOf(path: string, ask: (path: string) => Stats): Stats | undefined {
  try {
    return ask(path);
  } catch {
    return undefined;
  }
}

function holdsFilesThatCount(folder: string): boolean {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !isIgnored(name))
      .some((entry) => (entry.isDirectory() ? holdsFilesThatCount(join(folder, entry.name)) : counts(entry.name)));
  } catch {
    return false;
  }
}

/** Of what is hidden, scans read the documents in `.github`, and those at the top. */
function isIgnored(name: string): boolean {
  return name !== '.github' && !counts(name) && (isIgnoredName(name) || WITHOUT_COMPONENTS.has(name));
}

function counts(path: string): boolean {
  return SCAN_TRIGGER_EXTENSIONS.test(path);
}
