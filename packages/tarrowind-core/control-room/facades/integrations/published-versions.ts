/*
 * Tells which version is published for a host, and remembers answers for thirty minutes. Two hosts
 * have requests of their own; the other two search one cached catalog, so asking for both within
 * that time costs one request.
 */
import { ageOf } from '@tarrowind/shared/age.ts';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type { IntegrationManager } from '../../../integrations/integration-manager.ts';

const CACHE_LIFE_MS = 30 * 60_000;

/** The versions that the service publishes. Callers share a request and its answer, but never its failure afterwards. */
export class PublishedVersions {
  readonly #versionOf: Record<IntegrationHostId, () => Promise<string | undefined>>;

  constructor(manager: IntegrationManager) {
    const catalog = cached(() => manager.publishedIntegrationCatalog());
    // A host that the catalog does not list gives undefined, just as a failed request does.
    const inCatalog = (hostId: IntegrationHostId) => async () =>
      (await catalog()).artifacts.find(({ host }) => host === hostId)?.version;
    this.#versionOf = {
      'claude-code': cached(() => manager.publishedNativeVersion('claude-code')),
      codex: cached(() => manager.publishedNativeVersion('codex')),
      cursor: inCatalog('cursor'),
      antigravity: inCatalog('antigravity'),
    };
  }

  /** Nothing when the service cannot tell. */
  of(hostId: IntegrationHostId): Promise<string | undefined> {
    return this.#versionOf[hostId]().catch(() => undefined);
  }
}

function cached<Value>(request: () => Promise<Value>): () => Promise<Value> {
  let last: { at: number; value: Promise<Value> } | undefined;
  return () => {
    if (last && ageOf(last.at) < CACHE_LIFE_MS) return last.value;
    const value = request();
    // The promise is stored before it settles, so callers that come meanwhile join it. Its age
    // counts from the start of the request.
    last = { at: Date.now(), value };
    value.catch(() => {
      // A slow request that fails late must not clear a newer one that took its place.
      if (last?.value === value) last = undefined;
    });
    return value;
  };
}
