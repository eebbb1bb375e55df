/*
 * Turns the raw form draft into an endpoint record, or into the text of the first problem met. The
 * name and address are checked before the rules for plain HTTP, and nothing is saved or sent here.
 */
import type { EndpointAuth, ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
import type { FormDraft } from '../form/form-draft.ts';

export const CHECK_NAME_AND_ADDRESS = 'Check the name and server address, then try again.';

/** The connection that the form describes, or why the user is not even asked to approve it. */
export function readConnection(draft: FormDraft, id: string): { endpoint: ModelEndpoint } | { problem: string } {
  const { protocol, kind, privateNetwork, localInference } = draft;
  const [name, baseUrl] = [draft.name.trim(), draft.baseUrl.trim()];
  // `URL.parse` answers null for a malformed address instead of throwing, so the next line can
  // test it together with the name.
  const address = URL.parse(baseUrl);
  if (!name || !address) return { problem: CHECK_NAME_AND_ADDRESS };
  if (address.protocol === 'http:' && !privateNetwork) {
    return { problem: 'Allow HTTP on this Mac or a private network, then review this connection.' };
  }
  // Allowing a private network is not enough: the host itself must pass too. An HTTPS address
  // skips both checks.
  if (address.protocol === 'http:' && !isPrivateNetworkHost(address.hostname)) {
    return {
      problem:
        'HTTP works only with localhost or a private IP address, such as 192.168.1.20 or 10.0.0.5. Enter the server computer’s IP address instead of its name, or use an HTTPS address.',
    };
  }
  const auth = authOf(draft);
  // `baseUrl` is the trimmed text as typed, not the form that the URL parser would give it.
  return { endpoint: { id, name, baseUrl, protocol, kind, auth, privateNetwork, localInference, models: [] } };
}

function authOf({ noKey, protocol }: FormDraft): EndpointAuth {
  if (noKey) return 'none';
  return modelProtocols[protocol].auth;
}
