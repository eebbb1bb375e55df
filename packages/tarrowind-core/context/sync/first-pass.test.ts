import { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readDaemonState, writeDaemonState } from '../state/daemon-state.ts';
import { SyncEngine } from './sync-engine.ts';

// In a file of its own: only a process that has heard nothing from the service yet goes by this clock.
test('a cursor of this clock, which is an hour fast, skips no change once the service has told its time', async () => {
  const { standIn, close } = await spawnStandIn(temporaryFolder());
  onTestFinished(close);
  const began = Date.now();
  // Only `Date` is faked, so timers and requests run on in real time.
  vi.useFakeTimers({ toFake: ['Date'], now: began + 3_600_000 });
  await standIn.switches({ tokenLifetimeSeconds: 86_400 });
  const { token } = await standIn.signIn();
  await standIn.fault({ path: '/realtime/config', status: 403 });
  // A minute before the fast clock's now is still 59 minutes ahead of the real time, so a listing
  // from there on would miss recent changes.
  const times = { [`${demo.accountId}:`]: new Date(Date.now() - 60_000).toISOString() };
  await writeDaemonState({ plan_cursors: times, full_pulls: times, notified: {} });
  const log = recordingLogger();
  const sync = new SyncEngine(log, { list: () => [], syncGroups: () => [] }, new Notifier(log, () => {}));
  sync.start();
  onTestFinished(() => sync.stop());

  sync.onTokenChanged(token.access_token);
  await sync.syncNow('first');
  const listings = await standIn.requests({ path: '/plans' });
  // The first listing still sends the stored cursor; the second sends none and so asks for
  // everything.
  expect(listings.map(({ query }) => query.updated_after)).toEqual([expect.any(String), undefined]);
  const [cursor] = Object.values((await readDaemonState()).plan_cursors);
  // `began` was read before the clock was faked. A cursor taken from the fast clock would be about
  // 3,600,000 ms away.
  expect(Math.abs(Date.parse(cursor!) - began)).toBeLessThan(60_000);
});
