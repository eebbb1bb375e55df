import { readFile } from 'node:fs/promises';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { apiBaseUrl } from '../../engine/account/account-config.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import { accessTokenForConfig } from '../../engine/account/token-store.ts';
import { networkFailureError } from '../../engine/api/errors.ts';

const TIMEOUT_MS = 240_000;
const FINAL_STATUSES = [400, 413, 422];

/** Sending this payload again would fail again. */
export class HopelessUpload extends Error {}

/** Nothing is wrong, but it may not be sent now. */
export class HeldBack extends Error {}

/** Sends a payload as the worker left it, to the scanner, which lies outside the versioned API. */
export async function sendPayload(source: LocalSource, payloadFile: string, stop: AbortSignal): Promise<void> {
  const context = await openApiContext({ cwd: source.root });
  if (!context) throw new Error('Vextal sign-in is unavailable');
  if (context.privateSession) throw new HeldBack('Private mode is on. The scan is sent once it is off.');
  const url = `${apiBaseUrl(context.config).replace(/(\/api\/v1)?\/?$/, '')}/api/scanner/graph/local`;
  const headers = {
    'content-type': 'application/json',
    'content-encoding': 'gzip',
    authorization: `Bearer ${await accessTokenForConfig(context.config)}`,
    'vextal-account-id': source.accountId,
    'user-agent': `vextal-tarrowind/${process.env.VEXTAL_AGENT_VERSION ?? appVersion}`,
  };
  const body = await readFile(payloadFile).catch((error) => {
    throw errorCode(error) === 'ENOENT' ? new HopelessUpload('The prepared scan is gone. Scan again.') : error;
  });

  const signal = AbortSignal.any([stop, AbortSignal.timeout(TIMEOUT_MS)]);
  const { ok, status, text } = await serviceFetch(url, { method: 'POST', headers, body, redirect: 'error', signal })
    .then(async (reply) => ({ ok: reply.ok, status: reply.status, text: await reply.text() }))
    .catch((cause) => {
      throw networkFailureError(url, cause, TIMEOUT_MS);
    });
  if (ok) return;
  const refusal = parseJson(text);
  const detail = isRecord(refusal) && typeof refusal.error === 'string' ? refusal.error : text;
  const message = `Vextal rejected the safe scan (${status}): ${firstUnits(detail, 200)}`;
  throw FINAL_STATUSES.includes(status) ? new HopelessUpload(message) : new Error(message);
}
