/*
 * Turns a refused reply into a coded error that callers can tell apart. Sign-in and access
 * statuses are settled by the status alone. For the others the body is read up to a limit and
 * compared with the known refusals, and whatever matches none ends as a plain status error.
 */
import { codedError, nativeCodeError, nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { inventoryFailureMessages } from '@tarrowind/shared/failures/task-context.ts';
import { fieldsOf, isKeyOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import { isSessionPath, readNativeJson } from './reply-reader.ts';

const REFUSAL_LIMIT = 16_384;
const SWITCHABLE_PATH = /^\/agent\/native\/(?:devices|endpoints|pairing|pairing\/confirm|relay)$/;

/** The error to throw for a refusal of the service's agent endpoints. Uses up the reply's body. */
export async function nativeHttpFailure(reply: ServiceResponse, path: string): Promise<Error> {
  const { status } = reply;
  if (status === 401 || status === 403 || status === 423) {
    // The body is not needed, so it is given up unread. A failure to cancel must not hide the
    // refusal itself.
    await reply.body?.cancel().catch(() => {});
    return nativeStatusError(status);
  }
  // A body that is too long or not JSON counts as no details, and the status then decides.
  const read = await readNativeJson(reply, REFUSAL_LIMIT).catch(() => undefined);
  const { code, ready, reason, capabilities } = fieldsOf(read);
  const [route = ''] = path.split('?', 1);

  if (status === 503 && SWITCHABLE_PATH.test(route) && code === 'native_capability_disabled') {
    return codedError('NATIVE_CAPABILITY_DISABLED', 'This native capability is not enabled.', { status });
  }
  if (isKeyOf(inventoryFailureMessages, code)) {
    // Session paths accept each known inventory code. The inventory route itself accepts them too,
    // except those that begin with `native_receipt_`.
    const counts =
      isSessionPath(path) || (route === '/agent/native/context-inventory' && !code.startsWith('native_receipt_'));
    if (counts) return codedError('NATIVE_INVENTORY_FAILURE', inventoryFailureMessages[code], { status, reason: code });
  }
  const lacksSchema =
    ready === false && reason === 'schema-unavailable' && isRecord(capabilities) && capabilities.harness === false;
  if (status === 503 && path === '/agent/native/status' && lacksSchema) {
    return Object.assign(nativeCodeError('NATIVE_SCHEMA_UNAVAILABLE'), { status });
  }
  return nativeStatusError(status);
}
