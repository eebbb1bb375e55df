import type { DocumentSelectionResult, LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { stripManagedSections } from '@tarrowind/shared/memory-section/managed-section.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { requireApiContext } from '../../engine/account/api-context.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { SourceStore } from '../source-store.ts';
import { readEligibleDocument } from './eligible-document.ts';

/** Keeps the documents that the person chose in step with the service, and never writes over a change made there. */
export class SelectedDocuments {
  readonly #log: Logger;
  readonly #store: SourceStore;
  /** By source: a click during a refresh would otherwise write a document twice, or be undone by it. */
  readonly #turns = new KeyedQueue();

  constructor(log: Logger, store: SourceStore) {
    this.#log = log;
    this.#store = store;
  }

  setDocumentSelection(sourceId: string, paths: readonly string[]): Promise<DocumentSelectionResult> {
    return this.#turns.run(sourceId, () => this.#select(sourceId, new Set(paths)));
  }

  /** Syncs what is selected again, and answers how many documents need the person's review. */
  refresh(sourceId: string): Promise<number> {
    return this.#turns.run(sourceId, async () => {
      const consents = Object.entries(this.#store.find(sourceId)?.consent ?? {});
      const paths = consents.filter(([, { selected }]) => selected).map(([path]) => path);
      if (paths.length === 0) return 0;
      const { failed, missing } = await this.#select(sourceId, new Set(paths));
      return failed.length + missing.length;
    });
  }

  async #select(sourceId: string, paths: ReadonlySet<string>): Promise<DocumentSelectionResult> {
    const { root, documents, consent } = this.#store.requireSource(sourceId);
    const unknown = paths.values().find((path) => !documents.some((document) => document.path === path));
    if (unknown !== undefined) {
      const message = `Document is not in the latest local preview: ${unknown}`;
      throw new Failure(projectFailures.documentNotOffered, message);
    }
    for (const [path, given] of Object.entries(consent)) given.selected = paths.has(path);
    const { api } = await requireApiContext(projectFailures.documentsSignedOut, root);

    const result: DocumentSelectionResult = { synced: [], unchanged: [], missing: [], failed: [] };
    for (const path of paths) {
      const outcome = await this.#sync(api, this.#store.requireSource(sourceId), path).catch((error) => {
        // Private and read-only mode hold for all of them, and no file needs review for that.
        if (apiErrorStatus(error) === 423) throw error;
        this.#log.debug(`local knowledge sync failed: ${scrubLocalPathError(error, root)}`);
        return 'failed' as const;
      });
      result[outcome].push(path);
    }
    for (const document of this.#store.requireSource(sourceId).documents) document.selected = paths.has(document.path);
    await this.#store.persist();
    return result;
  }

  async #sync(api: ApiClient, source: LocalSource, path: string): Promise<keyof DocumentSelectionResult> {
    let content = await readEligibleDocument(source.root, path).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    const missing = content === undefined;
    const consent = source.consent[path];
    const document = source.documents.find((offered) => offered.path === path);
    for (const record of [consent, document]) if (record) record.missing = missing;

    const account = { accountId: source.accountId };
    if (consent) {
      const sent = await api.getDocument(consent.document_id, account).catch((error) => {
        if (!missing) throw error;
      });
      if (!sent) return 'missing';
      const { content: remote, version_number } = sent;
      const remoteHash = sha256Hex(remote);
      // What is gone here stays there, but for shared memories that an earlier version sent along.
      content ??= stripManagedSections(remote);
      if (isSameText(content, remote)) {
        if (missing) return 'missing';
        // Also after a change at the service, which the person has taken over: the next edit goes on from there.
        Object.assign(consent, { version_number, content_hash: remoteHash });
        return 'unchanged';
      }
      if (version_number !== consent.version_number || remoteHash !== consent.content_hash) {
        throw new Failure(UNEXPLAINED, 'Remote document changed since the last local sync; review both versions.');
      }
    }
    if (content === undefined) return 'missing';

    // It may have been disconnected while we read and asked.
    this.#store.requireSource(source.sourceId);
    const written = serviceDocument(source, path, document?.title ?? path, content);
    const { document_id, version_number } = await api.writeDocument(written, account);
    if (!document_id || !version_number) throw new Failure(UNEXPLAINED, 'Vextal did not confirm the document.');
    const content_hash = sha256Hex(content);
    const selected_at = consent?.selected_at ?? new Date().toISOString();
    source.consent[path] = { document_id, version_number, content_hash, selected_at, selected: true, missing };
    // At once: after a kill, our own write would look like somebody else's change.
    await this.#store.persistOrLog();
    return missing ? 'missing' : 'synced';
  }
}

/** As a person sees them: each editor has its own way to end a line, and the last one. */
function isSameText(one: string, other: string): boolean {
  const seen = (text: string) => text.replaceAll('\r\n', '\n').trimEnd();
  return seen(one) === seen(other);
}

function serviceDocument({ sourceId, projectId, consent }: LocalSource, path: string, title: string, content: string) {
  const source_path = path.replaceAll('\\', '/');
  return {
    document_id: consent[path]?.document_id ?? null,
    scope: 'project',
    kind: 'memory',
    title: redactSecrets(title).redacted,
    path: `local-sources/${sourceId}/${source_path}`,
    content,
    project_id: projectId,
    commit_message: consent[path] ? 'Tarrowind local source update' : 'Tarrowind local source import',
    metadata: {
      imported_from: `local-source:${sourceId}:${source_path}`,
      custom: { managed_source: 'tarrowind-local-source', local_source_id: sourceId, source_path },
    },
  };
}
