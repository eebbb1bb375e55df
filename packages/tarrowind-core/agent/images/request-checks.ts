/** The requests for image operations as they come from a window or the control socket. */
import { isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { isProviderKey } from '../providers/provider-key.ts';
import { requireUuid } from './library-upload.ts';
import { type ImageRequest, imageRefusal } from './operation-record.ts';

const MAX_PROMPT_LENGTH = 8192;
const MAX_TITLE_LENGTH = 180;

/** A request that names an operation, and has no members but the further ones given. */
export function checkRequest<Key extends string>(value: unknown, ...further: Key[]) {
  const allowed = ['cwd', 'requestId', ...further];
  if (!isRecord(value) || typeof value.cwd !== 'string') throw imageRefusal();
  if (Object.keys(value).some((key) => !allowed.includes(key))) throw imageRefusal();
  return { ...(value as Record<Key, unknown>), cwd: value.cwd, requestId: requireUuid(value.requestId) };
}

export function checkImageRequest(value: unknown): ImageRequest {
  const { cwd, requestId, endpointId, model, prompt, title } = checkRequest(
    value,
    'endpointId',
    'model',
    'prompt',
    'title',
  );
  if (!mayBeSent(prompt, MAX_PROMPT_LENGTH) || prompt.includes('\0')) throw imageRefusal();
  if (!mayBeSent(title, MAX_TITLE_LENGTH) || /[\r\n\0]/.test(title)) throw imageRefusal();
  if (typeof model !== 'string') throw imageRefusal();
  return { cwd, requestId, endpointId: requireUuid(endpointId), model, prompt, title };
}

export function checkProviderKey(key: string | null | undefined): string {
  if (isProviderKey(key)) return key;
  throw new Error('Configure the selected provider key in Tarrowind first.');
}

function mayBeSent(text: unknown, maxLength: number): text is string {
  return isFilled(text) && text.length <= maxLength && !redactSecrets(text).changed;
}
