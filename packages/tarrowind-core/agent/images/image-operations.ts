/** One image, generated once: prepared for review, approved by its digest, retained here, then saved to the Library. */
import { randomUUID } from 'node:crypto';
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { endpointFingerprint } from '../connections/approval.ts';
import type { AgentStore } from '../store/agent-store.ts';
import { geminiImageUrl, requestGeminiImage } from './gemini-image.ts';
import { type CheckedImage, validateGeneratedImage } from './image-checks.ts';
import { type UploadApi, uploadLibraryFile } from './library-upload.ts';
import {
  type ImageOperationRecord,
  type ImageOperationView,
  type ImagePhase,
  type ImageScope,
  imageRefusal,
  reviewDigest,
  scopeOf,
  viewOf,
} from './operation-record.ts';
import { checkImageRequest, checkProviderKey, checkRequest } from './request-checks.ts';
import { addRecord, findRecord, INDEX_KEY, recordKey, writeRecord } from './retained-operations.ts';

/** A folder's identity; `cwd` is its real path. */
export interface ImageContext extends ImageScope {
  store: AgentStore;
  api: UploadApi;
  /** Fails when none is approved under this id. */
  endpoint(endpointId: string): Promise<ModelEndpoint>;
  key(endpoint: ModelEndpoint): Promise<string | null | undefined>;
  /** Fails when the folder's identity has changed or the capture policy forbids the operation. */
  assertCurrent(allowWrites: boolean): Promise<unknown>;
}

export interface ImageOperationsHost {
  /** Fails when this process no longer owns the app. */
  assertOwnership(): unknown;
  context(cwd: string): Promise<ImageContext>;
}

interface RunningTask {
  phase: ImagePhase;
  controller: AbortController;
  ended: Promise<unknown>;
}

type Purpose = 'generate' | 'save' | 'look';

export class ImageOperations {
  readonly #host: ImageOperationsHost;
  /** By upload id, which no two operations share, whatever their scopes. */
  readonly #tasks = new Map<string, RunningTask>();
  /** Not a section of a store: one generation at a time holds across identities. */
  readonly #admission = new SerialQueue();
  #stopped = false;

  constructor(host: ImageOperationsHost) {
    this.#host = host;
  }

  /** Preparing the same request again gives its present view. */
  async prepare(input: unknown): Promise<ImageOperationView> {
    const asked = checkImageRequest(input);
    const context = await this.#open(asked.cwd, 'generate');
    const endpoint = await context.endpoint(asked.endpointId);
    if (endpoint.protocol !== 'google-gemini' || endpoint.auth !== 'api_key' || endpoint.localInference) {
      throw imageRefusal();
    }
    geminiImageUrl(endpoint.baseUrl, asked.model);
    const scope = scopeOf(context);
    const request = { ...asked, cwd: context.cwd };
    const fingerprint = endpointFingerprint(endpoint);
    const digest = reviewDigest(scope, request, fingerprint);
    return context.store.exclusive(INDEX_KEY, async () => {
      if (await findRecord(context, request.requestId)) {
        return this.#settledView(context, await this.#reviewed(context, request.requestId, digest, 'generate'));
      }
      const facts = { scope, request, endpoint, fingerprint, digest, uploadId: randomUUID() };
      const record: ImageOperationRecord = { version: 1, ...facts, state: 'prepared' };
      await addRecord(context.store, record, () => this.#check(context, record, 'generate'));
      return viewOf(record);
    });
  }

  /** Answers once the request is dispatched; `status` tells how it ended. */
  async generate(input: unknown): Promise<ImageOperationView> {
    const asked = checkRequest(input, 'reviewDigest', 'approveGeneration');
    if (asked.approveGeneration !== true) throw imageRefusal();
    const context = await this.#open(asked.cwd, 'generate');
    return this.#admission.run(async () => {
      const record = await this.#reviewed(context, asked.requestId, asked.reviewDigest, 'generate');
      if (record.state !== 'prepared') return this.#settledView(context, record);
      if (this.#tasks.size > 0) throw new Error('Wait for the active image operation before generating another.');
      const key = checkProviderKey(await context.key(record.endpoint));
      const dispatch = writeRecord(context.store, { ...record, state: 'dispatching' }, () =>
        this.#check(context, record, 'generate'),
      );
      // A task from the write on: no look at it in between may take it for one that a crash left.
      this.#run(record, 'generating', async (signal) => {
        await dispatch;
        await this.#generate(context, record, key, signal).catch(() => this.#markForReview(context, record));
      });
      await dispatch;
      return viewOf(record, 'generating');
    });
  }

  async status(input: unknown): Promise<ImageOperationView> {
    const { cwd, requestId } = checkRequest(input);
    const context = await this.#open(cwd, 'look');
    const record = await findRecord(context, requestId);
    if (!record) throw imageRefusal();
    await this.#check(context, record, 'look');
    return this.#settledView(context, record);
  }

  async save(input: unknown): Promise<ImageOperationView> {
    const asked = checkRequest(input, 'reviewDigest');
    const context = await this.#open(asked.cwd, 'save');
    return context.store.exclusive(recordKey(asked.requestId), async () => {
      const record = await this.#reviewed(context, asked.requestId, asked.reviewDigest, 'save');
      if (record.state === 'saved') return viewOf(record);
      if (record.state !== 'generated' || !record.image || this.#tasks.has(record.uploadId)) throw imageRefusal();
      const image = validateGeneratedImage(record.image.data, record.image.mimeType);
      if (image.sha256 !== record.image.sha256) throw imageRefusal();
      return this.#run(record, 'saving', (signal) => this.#save(context, record, image, signal)).catch(() => {
        throw new Error(
          'Image save was not confirmed. Retry saving this same operation; it keeps the original upload ID and never generates again.',
        );
      });
    });
  }

  abortActive(): void {
    for (const { controller } of this.#tasks.values()) controller.abort();
  }

  async stop(): Promise<void> {
    this.#stopped = true;
    this.abortActive();
    await Promise.all([...this.#tasks.values()].map(({ ended }) => ended));
  }

  async #generate(context: ImageContext, record: ImageOperationRecord, key: string, signal: AbortSignal) {
    await this.#check(context, record, 'generate');
    const { model, prompt } = record.request;
    const image = await requestGeminiImage({ baseUrl: record.endpoint.baseUrl, model, prompt, key, signal });
    await this.#host.assertOwnership();
    await writeRecord(context.store, { ...record, state: 'generated', image });
  }

  /** When this fails too, the record stays dispatched, which is shown the same. */
  async #markForReview(context: ImageContext, record: ImageOperationRecord): Promise<void> {
    await this.#host.assertOwnership();
    const stored = await findRecord(context, record.request.requestId);
    if (stored?.state === 'dispatching') await writeRecord(context.store, { ...stored, state: 'attention' });
  }

  async #save(context: ImageContext, record: ImageOperationRecord, image: CheckedImage, signal: AbortSignal) {
    const { api, accountId, projectId } = context;
    const { requestId, title } = record.request;
    const check = () => this.#check(context, record, 'save');
    const { data, mimeType, byteSize, sha256 } = image;
    const fileName = `generated-${requestId}.${mimeType === 'image/png' ? 'png' : 'jpg'}`;
    const { artifact_ref } = await uploadLibraryFile({
      accountId,
      projectId,
      title,
      uploadId: record.uploadId,
      file: { fileName, kind: 'image', mimeType, byteSize, sha256, bytes: Buffer.from(data, 'base64') },
      api: {
        prepareFileUpload: (request) => check().then(() => api.prepareFileUpload(request, { accountId, signal })),
        finalizeFileUpload: (id) => check().then(() => api.finalizeFileUpload(id, { accountId, signal })),
      },
      fetch: (url, request) =>
        check().then(() =>
          serviceFetch(url, { ...request, signal: AbortSignal.any([signal, request?.signal ?? signal]) }),
        ),
    });
    const saved: ImageOperationRecord = { ...record, state: 'saved', artifact: artifact_ref };
    await writeRecord(context.store, saved);
    await check();
    return viewOf(saved);
  }

  #run<T>(
    { uploadId }: ImageOperationRecord,
    phase: ImagePhase,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const controller = new AbortController();
    const result = work(controller.signal).finally(() => this.#tasks.delete(uploadId));
    this.#tasks.set(uploadId, { phase, controller, ended: result.catch(() => {}) });
    return result;
  }

  async #open(cwd: string, purpose: Purpose): Promise<ImageContext> {
    if (this.#stopped) throw imageRefusal();
    await this.#host.assertOwnership();
    const context = await this.#host.context(cwd);
    await context.assertCurrent(purpose !== 'look');
    return context;
  }

  async #reviewed(context: ImageContext, requestId: string, digest: unknown, purpose: Purpose) {
    const record = await findRecord(context, requestId);
    if (!record || record.digest !== digest) throw imageRefusal();
    await this.#check(context, record, purpose);
    return record;
  }

  /** The endpoint matters only until the provider has been asked. */
  async #check(context: ImageContext, { request, fingerprint }: ImageOperationRecord, purpose: Purpose): Promise<void> {
    const isCurrent = async () => {
      await this.#host.assertOwnership();
      await context.assertCurrent(purpose !== 'look');
      return purpose !== 'generate' || endpointFingerprint(await context.endpoint(request.endpointId)) === fingerprint;
    };
    if (!(await isCurrent().catch(() => false)) || this.#stopped) throw imageRefusal();
  }

  /** The generation may have ended since the record was read. */
  async #settledView(context: ImageContext, record: ImageOperationRecord): Promise<ImageOperationView> {
    const phase = this.#tasks.get(record.uploadId)?.phase;
    if (phase || record.state !== 'dispatching') return viewOf(record, phase);
    return viewOf((await findRecord(context, record.request.requestId)) ?? record);
  }
}
