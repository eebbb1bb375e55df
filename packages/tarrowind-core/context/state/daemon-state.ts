/** `daemon-state.json`: how far the plans of each account and project have been pulled. Only a sync pass writes it. */
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { writeStateFile } from './state-file.ts';

export interface DaemonState {
  /** By group key: when the last complete pull began. */
  plan_cursors: Record<string, string>;
  /** By group key: when the last complete pull without a cursor began. */
  full_pulls: Record<string, string>;
  /** These two are only carried through. */
  notified: Record<string, unknown>;
  installation_id?: string;
}

const daemonStatePath = () => process.env.VEXTAL_DAEMON_STATE_FILE || userConfigPath('daemon-state.json');

/** Whatever is missing or malformed reads as empty, which costs no more than a full pull. */
export async function readDaemonState(): Promise<DaemonState> {
  const stored = await readJsonFile(daemonStatePath());
  const { plan_cursors, full_pulls, notified, installation_id } = fieldsOf(stored);
  return {
    plan_cursors: timesIn(plan_cursors),
    full_pulls: timesIn(full_pulls),
    notified: fieldsOf(notified),
    ...(typeof installation_id === 'string' && installation_id !== '' && { installation_id }),
  };
}

export function writeDaemonState(state: DaemonState): Promise<void> {
  return writeStateFile(daemonStatePath(), state, { flush: false });
}

function timesIn(map: unknown): Record<string, string> {
  const isTime = (entry: [string, unknown]): entry is [string, string] =>
    typeof entry[1] === 'string' && !Number.isNaN(Date.parse(entry[1]));
  return Object.fromEntries(Object.entries(fieldsOf(map)).filter(isTime));
}
