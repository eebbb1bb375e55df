import { randomUUID } from 'node:crypto';
import type {
  LocalSource,
  LocalSourceCandidate,
  LocalSourceLinkRequest,
  LocalSourceLinkResult,
  LocalSourcePlan,
} from '@tarrowind/shared/app-records/local-sources.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import {
  isTooBroadForWorkspaceBinding,
  refuseUnbindable,
  writeWorkspaceBinding,
} from '@tarrowind/shared/workspace/binding.ts';
import { requireApiContext } from '../../engine/account/api-context.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import type { LinkedSources } from '../../engine/api/operations/account.ts';
import { discoverLocalSourceCandidates, resolveLocalSourceRoot } from '../identity/candidates.ts';
import type { SourceStore } from '../source-store.ts';

const LINK_PLAN_TTL_MS = 300_000;

/** Hears also whether the source has come to this folder only now. */
type OnLinked = (source: LocalSource, isNewThere: boolean) => Promise<void>;

/** Shows what linking a folder would do, and then does just that: registers its sources and binds their folders. */
export class SourceLinker {
  readonly #store: SourceStore;
  readonly #onLinked: OnLinked;
  readonly #plans = new Map<string, LocalSourcePlan>();

  constructor(store: SourceStore, onLinked: OnLinked) {
    this.#store = store;
    this.#onLinked = onLinked;
  }

  async discover(chosen: string): Promise<LocalSourcePlan> {
    await this.#store.load();
    this.#prunePlans();
    const selectedRoot = await resolveLocalSourceRoot(chosen);
    const candidates = await discoverLocalSourceCandidates(selectedRoot, this.#store.state.installationId);
    const plan = {
      planId: randomUUID(),
      selectedRoot,
      candidates,
      bindingFiles: candidates.map(({ bindingFile }) => bindingFile),
      expiresAt: new Date(Date.now() + LINK_PLAN_TTL_MS).toISOString(),
    };
    this.#plans.set(plan.planId, plan);
    return structuredClone(plan);
  }

  /** After a failure the preview can be confirmed again; what was linked before the failure stays. */
  async confirmLink(request: LocalSourceLinkRequest): Promise<LocalSourceLinkResult> {
    const { planId, accountId } = request;
    this.#prunePlans();
    const candidates = this.#plans.get(planId)?.candidates;
    if (!candidates) {
      const message = 'Local source preview is missing or expired. Choose the folder again.';
      throw new Failure(appFailures.previewExpired, message);
    }
    const { project_id: projectId, sources: registered } = await register(request, candidates);

    // By id: the service may take two clones of one remote for one source, and then the later one is it.
    const linked = new Map<string, LocalSource>();
    try {
      for (const candidate of candidates) {
        const entry = registered.find(({ client_key }) => client_key === candidate.clientKey);
        if (!isUuid(entry?.id)) throw new Failure(UNEXPLAINED, `Vextal did not register ${candidate.displayName}.`);
        await writeWorkspaceBinding(candidate.root, { account_id: accountId, project_id: projectId });
        const names = { sourceId: entry.id, accountId, projectId, displayName: entry.display_name };
        linked.set(entry.id, await this.#record(names, candidate));
      }
      this.#plans.delete(planId);
    } finally {
      if (linked.size > 0) await this.#store.persist();
    }
    return { projectId, sources: structuredClone([...linked.values()]) };
  }

  async #record(
    names: Pick<LocalSource, 'sourceId' | 'accountId' | 'projectId' | 'displayName'>,
    { root, sourceType, provider, remoteIdentity, fingerprint }: LocalSourceCandidate,
  ): Promise<LocalSource> {
    const earlier = this.#store.find(names.sourceId);
    // Without its consent, the next sync would write over what was changed at the service.
    const kept = earlier?.accountId === names.accountId && earlier.projectId === names.projectId ? earlier : undefined;
    const source: LocalSource = {
      autoRefresh: false,
      lastScanAt: null,
      documents: [],
      consent: {},
      ...kept,
      ...names,
      root,
      sourceType,
      provider,
      remoteIdentity,
      fingerprint,
      lastChangedAt: null,
    };
    this.#store.state.sources[source.sourceId] = source;
    await this.#onLinked(source, earlier?.root !== root);
    return source;
  }

  #prunePlans(): void {
    for (const { planId, expiresAt } of this.#plans.values()) {
      if (Date.parse(expiresAt) <= Date.now()) this.#plans.delete(planId);
    }
  }
}

async function register(
  { accountId, projectId = null, projectName }: LocalSourceLinkRequest,
  candidates: readonly LocalSourceCandidate[],
): Promise<LinkedSources> {
  if (!isUuid(accountId)) throw new Failure(UNEXPLAINED, 'Invalid Vextal account identifier.');
  if (projectId !== null && !isUuid(projectId)) throw new Failure(UNEXPLAINED, 'Invalid Vextal project identifier.');
  for (const { root, displayName } of candidates) {
    if (await isTooBroadForWorkspaceBinding(root)) {
      const message = `${displayName} is your home folder or above it. Choose a project folder inside it instead.`;
      throw new Failure(projectFailures.folderTooBroad, message);
    }
    await refuseUnbindable(root);
  }
  const { api } = await requireApiContext(projectFailures.sourcesSignedOut);

  const sources = candidates.map((candidate) => ({
    client_key: candidate.clientKey,
    display_name: candidate.displayName,
    source_type: candidate.sourceType,
    provider: candidate.provider,
    remote_identity: candidate.remoteIdentity,
    fingerprint: candidate.fingerprint,
  }));
  const name = projectId === null && projectName ? { project_name: projectName.trim() } : {};
  return api.linkLocalSources({ project_id: projectId, ...name, sources }, { accountId }).catch((cause) => {
    const isGone = apiErrorStatus(cause) === 404;
    throw isGone ? new Failure(projectFailures.projectNotYours, errorMessage(cause), { cause }) : cause;
  });
}
