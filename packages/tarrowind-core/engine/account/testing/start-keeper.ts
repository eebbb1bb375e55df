import { type Notice, Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { onTestFinished } from 'vitest';
import { probeApiReachable } from '../account-clients.ts';
import { TokenKeeper } from '../token-keeper.ts';

/** A running keeper, wired as the engine wires it, with a record of all that it tells. */
export async function startKeeper() {
  const log = recordingLogger();
  const notices: Notice[] = [];
  const events = { tokens: [] as string[], signOuts: 0, wakes: 0 };
  const keeper = new TokenKeeper(log, new Notifier(log, (notice) => void notices.push(notice)), {
    onTokenChanged: (token) => events.tokens.push(token),
    onSignedOut: () => events.signOuts++,
    onWake: () => events.wakes++,
    networkUp: probeApiReachable,
  });
  onTestFinished(() => {
    // A check that outlived the test would work in the next test's home folder.
    const lastCheck = keeper.checkNow('test ended');
    keeper.stop();
    return lastCheck;
  });
  await keeper.start();
  return { keeper, log, notices, events };
}
