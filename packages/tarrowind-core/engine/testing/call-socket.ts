import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';

/**
 * Calls a method on the control socket of the current home. Unlike the plugins' client it also works inside the
 * engine's own process, and a refusal is an error that names its status: "503 not signed in".
 */
export function callSocket<Reply = unknown>(method: string, body: unknown = {}): Promise<Reply> {
  return new Promise((resolve, reject) => {
    const options = { socketPath: tarrowindSocketPath(), method: 'POST', path: `/v1/${method}`, agent: false };
    const call = request(options, (response) => {
      json(response).then((reply) => {
        if (response.statusCode === 200) resolve(reply as Reply);
        else reject(new Error(`${response.statusCode} ${(reply as { error: string }).error}`));
      }, reject);
    });
    call.on('error', reject).end(JSON.stringify(body));
  });
}
