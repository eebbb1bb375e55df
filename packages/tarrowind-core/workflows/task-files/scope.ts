import type { Persistence } from '../../devices/sealed/crypto-context.ts';
import type { DeviceIdentity } from '../../devices/sealed/identity.ts';

/** The stage that files are returned from and pages are shown to. */
export interface StageScope {
  accountId: string;
  projectId: string;
  runId: string;
  handoffId: string;
  stepId: string;
  /** The device of the person who reviews the stage. */
  peer: DeviceIdentity;
  persistence: Persistence;
  signal: AbortSignal;
  /** Fails when the role or the handoff no longer holds. */
  authorize(): Promise<void>;
}

export async function assertReady({ signal, authorize }: StageScope): Promise<void> {
  signal.throwIfAborted();
  await authorize();
  signal.throwIfAborted();
}
