import { failureFacts, isContextChanged } from '@tarrowind/shared/agent/errors.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { SOON_MS } from '../../outages.ts';
import { type HostedContext, resolveHostedContext } from '../../run-context/hosted-context.ts';
import { type InventorySelection, type Lookup, selectFromInventory } from '../../run-context/inventory-selection.ts';
import type { StageMarker } from '../../run-context/read-back.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import type { CliRun, NativeRun } from '../run/run.ts';

/** What changed while it was being read: the project's inventory, or a document after it was listed. */
export type Unsteady = 'inventory' | 'version';

/** One piece of work on a run's context, which knows the stage that it has reached. Who does it repeats it in an outage. */
export class ContextReader {
  readonly run: NativeRun;
  readonly marker: StageMarker = { stage: 'identity' };
  readonly #authority: LiveAuthority;

  constructor(run: NativeRun, authority: LiveAuthority) {
    this.run = run;
    this.#authority = authority;
  }

  /** Every stage begins with a check of the run's authority. */
  async enter(stage: StageMarker['stage']): Promise<FolderIdentity> {
    this.marker.stage = 'identity';
    const identity = await this.#authority.check(this.run);
    this.marker.stage = stage;
    return identity;
  }

  /** Tries for some seconds, since a model's task gives up its session when this fails. */
  send(stage: StageMarker['stage'], path: string, body: object): Promise<unknown> {
    const send = async () => (await this.enter(stage)).request(path, body);
    return this.#authority.throughOutage(this.run, send, SOON_MS);
  }

  async select(lookup?: Lookup): Promise<InventorySelection> {
    const identity = await this.enter('list');
    const query = `project_id=${encodeURIComponent(identity.projectId)}${lookup ? '&recall=search' : ''}`;
    const inventory = () => identity.request(`/agent/native/context-inventory?${query}`, undefined, 'GET');
    return selectFromInventory({ ...this.#scope(identity), lookup, inventory, diagnostic: this.marker });
  }

  async resolve({ provider }: CliRun): Promise<HostedContext> {
    const { snapshot, cwd, request } = this.run;
    const scope = this.#scope(await this.enter('resolve'));
    return resolveHostedContext({ ...scope, provider, runId: snapshot.id, cwd, maxTokens: request.budget.maxTokens });
  }

  /** Undefined when the last step failed for another reason than a change. */
  whatChanged(failure: unknown): Unsteady | undefined {
    if (isContextChanged(failure)) return 'inventory';
    const { code, status } = failureFacts(failure);
    return this.marker.stage === 'version' && code === undefined && status === undefined ? 'version' : undefined;
  }

  #scope({ api, accountId, projectId }: FolderIdentity) {
    const { run } = this;
    const check = () => this.#authority.check(run);
    return { api, accountId, projectId, check, task: run.request.task, signal: run.attempt.controller.signal };
  }
}
