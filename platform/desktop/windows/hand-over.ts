import { connect } from 'node:net';

/**
 * Gives a command line to the browser that runs with this profile, just as a second start of it would, but without the
 * fifth of a second that such a start takes. Resolves to false where the browser is gone or declines.
 */
export function handOver(socket: string, profile: string, commandLine: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    connect(socket)
      .on('data', (reply) => resolve(reply.toString() === 'ACK'))
      .on('error', () => resolve(false))
      .on('close', () => resolve(false))
      .end(['START', profile, ...commandLine].join('\0'));
  });
}
