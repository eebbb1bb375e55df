/*
 * Makes one attempt to post a stored, gzipped payload to the scanner and sorts the ways it can
 * fail. The class of the error decides what the upload queue does next: HopelessUpload drops the
 * entry, while HeldBack and all other errors leave it queued for a later try. Sign-in and private
 * mode are checked before the payload is read, so neither costs the entry its place.
 */
import { readFile } from 'node:fs/promises';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { assertCheckoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { apiBaseUrl } from '../../engine/account/account-config.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import { accessTokenForConfig } from '../../engine/account/token-store.ts';
import { bearer, sendWithToken } from '../../engine/api/access-token.ts';
import { networkFailureError, VextalApiError } from '../../engine/api/errors.ts';

const TIMEOUT_MS = 240_000;
/**
 * Statuses that end an entry for good. The upload queue also compares the sentence: sourceRemoved,
 * from 404 or 410, turns off the source's automatic refresh.
 */
const FINAL_REFUSALS: Partial<Record<number, Sentence>> = {
  400: projectFailures.scanRefused,
  404: projectFailures.sourceRemoved,
  410: projectFailures.sourceRemoved,
  413: projectFailures.scanTooLarge,
  422: projectFailures.scanRefused,
};

/** Sending this payload again would fail again. */
export class HopelessUpload extends Failure {}

/** Nothing is wrong, but it may not be sent now. */
export class HeldBack extends Failure {}

/** Sends a payload as the worker left it, to the scanner, which lies outside the versioned API. */
export async function sendPayload(source: LocalSource, payloadFile: string, stop: AbortSignal): Promise<void> {
  await assertCheckoutAnswers(source.root);
  const context = await openApiContext({ cwd: source.root });
  if (!context) throw new Failure(appFailures.signInEnded, 'Vextal sign-in is unavailable');
  if (context.privateSession) throw new HeldBack(UNEXPLAINED, 'Private mode is on. The scan is sent once it is off.');
  // A base that ends in "/api/v1/", "/api/v1" or just "/" loses that ending first, so the version
  // never lands in the scanner's path.
  const url = `${apiBaseUrl(context.config).replace(/(\/api\/v1)?\/?$/, '')}/api/scanner/graph/local`;
  const getAccessToken = (rejected?: string) => accessTokenForConfig(context.config, rejected);
  const headers = {
    'content-type': 'application/json',
    'content-encoding': 'gzip',
    Authorization: bearer(await getAccessToken()),
    'vextal-account-id': source.accountId,
    'user-agent': `vextal-tarrowind/${process.env.VEXTAL_AGENT_VERSION ?? appVersion}`,
  };
  // A payload that is gone cannot come back, so the entry is given up. Other read errors pass
  // through unchanged and leave it queued.
  const body = await readFile(payloadFile).catch((error) => {
    throw errorCode(error) === 'ENOENT' ? new HopelessUpload(projectFailures.scanLost) : error;
  });

  // Made once, outside send, so the four minutes cover all attempts together, including one
  // repeated with a new token. A stop that came during the steps above makes the request fail at
  // once.
  const signal = AbortSignal.any([stop, AbortSignal.timeout(TIMEOUT_MS)]);
  // The reply's text is read inside the same chain, so a connection that breaks halfway through
  // the answer also becomes a network failure. The headers object is shared with sendWithToken, so
  // a token replaced in it reaches the next call.
  const send = () =>
    serviceFetch(url, { method: 'POST', headers, body, redirect: 'error', signal })
      .then(async (reply) => ({ ...reply, text: await reply.text() }))
      .catch((cause) => {
        throw networkFailureError(url, cause, TIMEOUT_MS);
      });
  const { ok, status, text } = await sendWithToken(headers, getAccessToken, send);
  if (ok) return;
  const refusal = parseJson(text);
  const detail = isRecord(refusal) && typeof refusal.error === 'string' ? refusal.error : text;
  const message = `Vextal rejected the safe scan (${status}): ${firstUnits(detail, 200)}`;
  const final = FINAL_REFUSALS[status];
  // For example, 413 becomes a HopelessUpload, while 503 is not in the table and becomes a
  // VextalApiError, which is tried again.
  throw final ? new HopelessUpload(final, message) : new VextalApiError(message, status);
}
