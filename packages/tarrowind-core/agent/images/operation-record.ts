/** One image operation as it is retained, and as it is shown. */

import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { ArtifactRef } from '@tarrowind/shared/contracts/flow-artifacts.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { type GeneratedImage, type ImageUsage, MAX_OUTPUT_TOKENS } from './gemini-image.ts';
import type { ImageFacts } from './image-checks.ts';

export interface ImageScope {
  accountId: string;
  projectId: string;
  subject: string;
  loginAccountId: string;
  cwd: string;
}

export interface ImageRequest {
  cwd: string;
  requestId: string;
  endpointId: string;
  model: string;
  prompt: string;
  title: string;
}

export interface ImageOperationRecord {
  version: 1;
  scope: ImageScope;
  request: ImageRequest;
  endpoint: ModelEndpoint;
  fingerprint: string;
  digest: string;
  /** Fixed at the start, so that every attempt to save is the same upload. */
  uploadId: string;
  /** "dispatching" is written before the provider is asked: from then on the operation never generates again. */
  state: 'prepared' | 'dispatching' | 'generated' | 'attention' | 'saved';
  image?: GeneratedImage;
  artifact?: ArtifactRef;
}

export type ImagePhase = 'generating' | 'saving';

export interface ImageOperationView {
  requestId: string;
  accountId: string;
  projectId: string;
  endpointId: string;
  destination: string;
  model: string;
  title: string;
  reviewDigest: string;
  state: keyof typeof MESSAGES;
  message: string;
  costUsd: null;
  usage: ImageUsage;
  image?: ImageFacts;
  artifact?: ArtifactRef;
}

const MESSAGES = {
  prepared:
    'Review this exact prompt, provider and project before generating. One provider request may be billed; its dollar cost is unknown.',
  generating: 'Generating one image. Check this same operation if the connection is interrupted.',
  generated:
    'Image retained securely on this computer. Save it to this project’s Library; saving does not generate again.',
  saving: 'Saving the retained image to this project’s Library.',
  saved: 'Image saved to this project’s Library.',
  attention:
    'The provider may have processed the original request. This operation will not generate again. Review it before starting any different request.',
};

export function imageRefusal(): Error {
  return new Error('This image operation is unavailable or needs review.');
}

/** Only the scope's members, in the order in which they enter the review digest. */
export function scopeOf({ accountId, projectId, subject, loginAccountId, cwd }: ImageScope): ImageScope {
  return { accountId, projectId, subject, loginAccountId, cwd };
}

/** What the user approves: who asks for what, where it goes, and how much may come back. */
export function reviewDigest(scope: ImageScope, request: ImageRequest, fingerprint: string): string {
  const limits = { maxOutputTokens: MAX_OUTPUT_TOKENS, imageCount: 1, costUsd: null };
  return sha256Hex(JSON.stringify({ version: 1, scope, request, fingerprint, ...limits }));
}

/** A dispatched operation on which nobody is working any more has an unknown outcome. */
export function viewOf(record: ImageOperationRecord, phase?: ImagePhase): ImageOperationView {
  const { scope, request, endpoint, image, artifact } = record;
  const state = phase ?? (record.state === 'dispatching' ? 'attention' : record.state);
  return {
    requestId: request.requestId,
    accountId: scope.accountId,
    projectId: scope.projectId,
    endpointId: request.endpointId,
    destination: endpoint.baseUrl,
    model: request.model,
    title: request.title,
    reviewDigest: record.digest,
    state,
    message: MESSAGES[state],
    costUsd: null,
    usage: image?.usage ?? { inputTokens: null, outputTokens: null },
    ...(image && { image: factsOf(image) }),
    ...(artifact && { artifact }),
  };
}

function factsOf({ mimeType, byteSize, sha256, width, height }: ImageFacts): ImageFacts {
  return { mimeType, byteSize, sha256, width, height };
}
