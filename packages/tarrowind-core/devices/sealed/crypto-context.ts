import type { AgentStore } from '../../agent/store/agent-store.ts';
import type { DeviceRegistry, OwnIdentity } from './identity.ts';
import type { SodiumPrimitives } from './sodium.ts';

/** An account's encrypted store, as devices and workflows use it. */
export type Persistence = Pick<AgentStore, 'read' | 'write' | 'exclusive'>;

/** What sealed workflow and child records are made with. */
export interface DeviceCryptoContext {
  identity: OwnIdentity;
  sodium: SodiumPrimitives;
  persistence: Persistence;
  registry: DeviceRegistry;
  /** Fails when the work may no longer go on. It runs before and after each step. */
  authorize(): Promise<unknown>;
  /** Of a stage and its children, the service's: its own records keep each of their messages from counting twice. */
  now(): number;
}
