/*
 * Turns the result of an endpoint check into one line of advice and a tone for the status line. A
 * healthy result is judged by how many models it lists, an unhealthy one by its failure code, its
 * HTTP status and whether the connection uses a key. No state is kept, so the same result gives
 * the same text.
 */
import type { EndpointHealth, ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { Status } from '../folder/status-lines.ts';

const NO_SERVER =
  'The model server did not answer at this address. Start the server on that computer, confirm its address and port, then check again.';

/** What a check found, and what to do about it. */
export function checkStatus(health: EndpointHealth, { auth, kind }: Pick<ModelEndpoint, 'auth' | 'kind'>): Status {
  if (!health.healthy) return { text: failureText(health, auth !== 'none'), tone: 'danger' };
  if (health.models.length > 0) return { text: `Connected. ${health.models.length} models available.`, tone: 'ok' };
  // `kind` matters only here, where the check passed and the list is empty: a provider's user is
  // sent to the key, a local server's user to the model server.
  const text =
    kind === 'provider'
      ? 'Connected, but no models were listed for this key. Confirm the key’s model access, then check again.'
      : 'Connected, but the server lists no models. Download or load a model in the model server, then check again.';
  return { text, tone: 'warn' };
}

function failureText({ failure, status = 0 }: EndpointHealth, keyed: boolean): string {
  // A missing status becomes 0, and whatever is outside 100 to 599 leaves the suffix empty, so the
  // sentences below still read whole. 401 gives " (HTTP 401)".
  const suffix = Number.isInteger(status) && status >= 100 && status <= 599 ? ` (HTTP ${status})` : '';
  switch (failure) {
    case 'unreachable':
      return keyed
        ? 'No answer from this address, so the API key was not tested. Confirm the server address and this computer’s network connection, then check again.'
        : NO_SERVER;
    case 'unauthorized':
      return keyed
        ? `The server answered but did not accept the API key${suffix}. Set the key again for this connection and confirm it has access to this API, then check again.`
        : `The server answered but requires a key or sign-in${suffix}. Turn off “No API key” for this connection and set its key, or turn off authentication in the model server, then check again.`;
    case 'http_error':
      // 429 and 500 upward ask for patience, as waiting may help; a 404 goes to the other text,
      // which asks for another address.
      return status === 429 || status >= 500
        ? `The server answered${suffix} but is not ready or is limiting requests. The address ${keyed ? 'and key were' : 'was'} not rejected; wait a moment, then check again.`
        : `The server answered${suffix}, so it is reachable, but this address is not its model API. Confirm the server address (for most servers it ends in /v1), then check again.`;
    case 'invalid_response':
      return 'This address answered, but not with a model list. Confirm the server address points at the model API (for most servers it ends in /v1), then check again.';
    // A missing or unknown failure code ends here. Without a key it reads the same as an
    // unreachable server.
    default:
      return keyed
        ? 'The check was not accepted. Confirm the API key and server address for this connection, then check again.'
        : NO_SERVER;
  }
}
