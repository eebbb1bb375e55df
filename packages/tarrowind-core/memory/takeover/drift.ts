/** When the agent's memory is not as the user's last choice left it, and the one notice that says so. */
import type { ClaudeMemoryScan, NativeMemoryDrift } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

export function driftOf(managed: boolean, { liveDirs, archivedDirs }: ClaudeMemoryScan): NativeMemoryDrift | null {
  const dirs = (managed ? liveDirs : archivedDirs).toSorted();
  return dirs.length > 0 ? { kind: managed ? 'managed-with-live-memory' : 'unmanaged-with-archives', dirs } : null;
}

/** Tells of each distinct drift once, across restarts. A notice that did not go out is tried again the next time. */
export async function maybeNotify(drift: NativeMemoryDrift, notifier: Notifier): Promise<void> {
  const signature = `${drift.kind}:${sha256Hex(drift.dirs.join('\n')).slice(0, 16)}`;
  const path = userConfigPath('native-memory-watch.json');
  const stored = await readJsonFile(path);
  const notified = fieldsOf(fieldsOf(stored).notified);
  if (signature in notified) return;
  if (!(await notifier.notify({ kind: 'native_memory_drift', signature, ...noticeTexts(drift) }))) return;
  const file = { schemaVersion: 1, notified: { ...notified, [signature]: new Date().toISOString() } };
  await replaceFile(path, `${JSON.stringify(file, null, 2)}\n`, { flush: false });
}

function noticeTexts({ kind, dirs }: NativeMemoryDrift): { title: string; body: string } {
  if (kind === 'unmanaged-with-archives') {
    return {
      title: 'Native memory is back on',
      body: "Vextal archived this machine's native auto-memory earlier, but the editor's native memory is ON again. Open Memory to restore or re-run the takeover.",
    };
  }
  return {
    title: 'Native memory needs attention',
    body: `${dirs.length} project(s) still keep native memory on disk — open Memory in the Tarrowind.`,
  };
}
