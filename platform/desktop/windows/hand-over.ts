import { connect } from 'node:net';
import { join } from 'node:path';

/**
 * Gives a command line to the browser that runs with this profile, just as a second start of it would, but without the
 * fifth of a second that such a start takes. Resolves to false where the browser has no such socket or declines.
 */
export function handOver(profile: string, commandLine: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    connect(join(profile, 'SingletonSocket'))
      .on('data', (reply) => resolve(reply.toString() === 'ACK'))
      .on('error', () => resolve(false))
      .on('close', () => resolve(false))
      .end(['START', profile, ...commandLine].join('\0'));
  });
}
