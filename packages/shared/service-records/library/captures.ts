/** How a source, such as a web page or a text, is captured into the library and placed on a thought. */
import { z } from 'zod';
import {
  BoundedUrl,
  CanvasPosition,
  ClientKey,
  closed,
  list,
  refuse,
  Sha256Hex,
  text,
  trimmedText,
  Uuid,
} from '../../contracts/fields.ts';
import { hasConsistentHome, PROJECT_HOME_MESSAGE, UploadHome } from '../../contracts/library-originals.ts';

/**
 * Checks the fields first by their own limits, then the rules that tie fields together. Those
 * rules are independent: each adds its own issue and none returns early, so one request can be
 * told several faults at once. Extractors are bounded in number only, so the same one may be
 * listed twice.
 */
export const CaptureRequest = closed({
  version: z.literal(2),
  idempotency_key: ClientKey,
  home: UploadHome.extend({ scope: z.enum(['private', 'project', 'team']) }),
  source: closed({
    kind: z.enum(['text', 'markdown', 'webpage', 'youtube', 'pdf', 'document', 'image', 'audio', 'video']),
    title: trimmedText(1, 500),
    uri: BoundedUrl.optional(),
  }),
  original: closed({
    upload_id: Uuid.optional(),
    content: text(0, 1_000_000).optional(),
    sha256: Sha256Hex.optional(),
  }),
  rights_basis: trimmedText(1, 512),
  license: trimmedText(0, 512).nullish(),
  extractors: list(z.enum(['text', 'ocr', 'transcript', 'keyframes', 'structure']), 0, 5),
  thought_id: Uuid.optional(),
  /** The workspace of that thought. */
  root_thought_id: Uuid.optional(),
  position: CanvasPosition.optional(),
}).superRefine((capture, context) => {
  const { source, original, thought_id } = capture;
  // Compares with undefined because empty content is still an inline original. A truthiness test
  // would treat an empty note as having no original and ask for a URI.
  const inline = original.content !== undefined;
  const scheme = URL.parse(source.uri ?? '')?.protocol;
  // A hash alone does not count as an original, but a source URI does. A URI may also accompany an
  // upload or inline content.
  if (!original.upload_id && !inline && !source.uri) refuse(context, [], 'original or source URI required');
  if (original.upload_id && inline) refuse(context, [], 'choose one original');
  if (inline && source.kind !== 'text' && source.kind !== 'markdown') {
    refuse(context, [], 'inline originals require text or markdown');
  }
  if (!hasConsistentHome(capture)) refuse(context, [], PROJECT_HOME_MESSAGE);
  // This rule and the next go one way: a thought may be named without its workspace or a position,
  // but neither of those may come without the thought.
  if (capture.root_thought_id && !thought_id) refuse(context, [], 'workspace requires a selected Thought');
  if (capture.position && !thought_id) refuse(context, [], 'position requires a Thought');
  if (scheme && scheme !== 'http:' && scheme !== 'https:') refuse(context, [], 'source URI must use HTTP or HTTPS');
});
export type CaptureRequest = z.output<typeof CaptureRequest>;

export const CaptureReceipt = closed({
  id: Uuid,
  resource_id: Uuid,
  status: z.enum(['pending', 'processing', 'complete', 'partial', 'unavailable', 'failed']),
  /** The idempotency key was known, and this is the earlier result. */
  replayed: z.boolean(),
  result: z.unknown().optional(),
  placement_receipt: z.unknown().optional(),
});
export type CaptureReceipt = z.output<typeof CaptureReceipt>;
