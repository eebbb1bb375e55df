/** A task's credit records. Each is made once, before its call is sent, so that no call is ever paid for twice. */
import type { CreditUsageView } from '@tarrowind/shared/agent/views/run-status.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { CreditGateway } from '../../engine/identity/folder-identity.ts';
import type { AgentStore } from '../store/agent-store.ts';
import { type CreditRecord, dispatchedRecord } from './call-state.ts';
import { creditUsageView } from './notices.ts';

const PREFIX = 'credit:';
const MAX_ARTIFACTS = 1024;

/** What the agent service lends to the credit work of one task. */
export interface CreditTaskHost {
  taskId: string;
  /** The task's own list of the keys of its records, to which a new one is added. */
  artifacts(): string[];
  firstModelRunId: string;
  localOnly: boolean;
  store: AgentStore;
  save(): Promise<void>;
  /** Fails when the capture mode forbids writing. */
  assertWritable(): void;
  setSummary(view: CreditUsageView, records: CreditRecord[]): void;
  notice(): Sentence | undefined;
  gateway(): Promise<CreditGateway | undefined>;
  /** The waits between two looks at a call whose credit is still held. */
  inspectDelaysMs: readonly number[];
}

/** A key that is listed without a record belongs to a call that may have been sent. */
export function listCreditRecords(host: CreditTaskHost): Promise<CreditRecord[]> {
  const read = async (key: string) =>
    (await host.store.read<CreditRecord>(key)) ?? dispatchedRecord(key.slice(PREFIX.length), host.firstModelRunId);
  return Promise.all(
    host
      .artifacts()
      .filter((key) => key.startsWith(PREFIX))
      .map(read),
  );
}

export function writeCreditRecord(
  host: CreditTaskHost,
  record: CreditRecord,
  { create, current }: { create?: boolean; current?: string } = {},
): Promise<void> {
  const key = PREFIX + record.invocationId;
  return host.store.exclusive(PREFIX + host.taskId, async () => {
    if (create) await register(host, key);
    else if (!host.artifacts().includes(key)) return;
    host.assertWritable();
    await host.store.write(key, { ...record, updatedAt: new Date().toISOString() });
    const records = await listCreditRecords(host);
    host.setSummary(creditUsageView(records, current), records);
    await host.save();
  });
}

async function register(host: CreditTaskHost, key: string): Promise<void> {
  const earlier = await host.store.read<CreditRecord>(key);
  // What the gateway refused never reached a model.
  if (earlier?.state === 'refused') return;
  if (earlier || host.artifacts().includes(key)) {
    throw new Error('This model call was already sent. It is never sent twice.');
  }
  if (host.artifacts().length >= MAX_ARTIFACTS) throw new Error('This run reached its local artifact limit');
  host.artifacts().push(key);
  await host.save();
}
