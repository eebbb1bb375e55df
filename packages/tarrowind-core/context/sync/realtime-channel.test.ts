/*
 * Drives `TableChannel` with a fake client and fake timers, without a network. Each subscription
 * adds its handlers to `joins`, through which a test speaks as the feed, to the newest channel or
 * to one already replaced. The waits are measured on the fake clock and compared with the exact
 * delays.
 */
import type { ChannelStatus, SystemEvent } from '@tarrowind/platform/realtime/protocol.ts';
import type { RealtimeChannel, RealtimeClient } from '@tarrowind/platform/realtime/realtime-client.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test, vi } from 'vitest';
import { TableChannel } from './realtime-channel.ts';

interface Joined {
  status(status: ChannelStatus): void;
  system(event: SystemEvent): void;
}

/** A channel on a feed that the test speaks for, under a test clock. */
function scriptedChannel(moment = 0) {
  vi.useFakeTimers();
  const joins: Joined[] = [];
  const join = (): RealtimeChannel => {
    const joined = {} as Joined;
    // `Object.assign` returns an object, which is truthy, so the expression gives `made` and the
    // calls can be chained.
    const note = (handlers: Partial<Joined>) => Object.assign(joined, handlers) && made;
    const made: RealtimeChannel = {
      onChange: () => made,
      onSystem: (system) => note({ system }),
      subscribe: (status) => note({ status }),
    };
    joins.push(joined);
    return made;
  };
  const client = { channel: join, removeChannel: async () => {} } as object as RealtimeClient;
  const onChange = vi.fn();
  const channel = new TableChannel(client, 'account', 'plans', moment, recordingLogger(), onChange);

  // By default drops the newest channel. The next timer due is then the reconnect, so moving to it
  // both measures the wait and makes the new subscription.
  function waitAfterDrop(drop = () => joins.at(-1)!.status('CLOSED')): number {
    const droppedAt = Date.now();
    drop();
    vi.advanceTimersToNextTimer();
    return Date.now() - droppedAt;
  }
  return { channel, joins, onChange, waitAfterDrop };
}

test('the wait doubles up to a minute, and starts anew only after half a minute live', () => {
  const { joins, waitAfterDrop } = scriptedChannel();
  // With a moment of 0 there is no jitter. After 32 seconds the doubled 64 is capped at 60.
  expect(Array.from({ length: 8 }, () => waitAfterDrop() / 1000)).toEqual([1, 2, 4, 8, 16, 32, 60, 60]);
  for (const [liveMs, waitMs] of [
    [29_999, 60_000],
    [30_000, 1000],
  ] as const) {
    // A drop at 29,999 ms clears the stability timer before it fires, so the delay stays at a
    // minute. At 30,000 ms it has fired, and the delay is back at one second.
    joins.at(-1)!.status('SUBSCRIBED');
    vi.advanceTimersByTime(liveMs);
    expect(waitAfterDrop()).toBe(waitMs);
  }
});

test('the jitter stays below 30 %, and is up to five seconds longer only for a live channel without a sleep', () => {
  const { channel, joins, waitAfterDrop } = scriptedChannel(0.9999);
  // 1000 + floor(0.9999 × 300) = 1299. The channel was not live yet, so no extra jitter is added.
  expect(waitAfterDrop()).toBe(1299);
  joins.at(-1)!.status('SUBSCRIBED');
  // A direct `reconnect` passes no extra jitter even though the channel is live: 2000 +
  // floor(0.9999 × 600) = 2599.
  expect(waitAfterDrop(() => channel.reconnect('wake'))).toBe(2599);
  joins.at(-1)!.status('SUBSCRIBED');
  // A live drop adds the 5000 to the jitter: 4000 + floor(0.9999 × 6200) = 10,199.
  expect(waitAfterDrop()).toBe(4000 + 1199 + 5000);
});

test('two drops make one reconnect, and a replaced or closed channel is not heard', () => {
  const { channel, joins, onChange } = scriptedChannel();
  joins[0]!.status('SUBSCRIBED');
  joins[0]!.system({ status: 'error' });
  expect(channel.live).toBe(false);
  // The error above has already armed the reconnect, so this second drop finds it pending and adds
  // none.
  joins[0]!.status('CLOSED');
  vi.runAllTimers();
  joins[1]!.status('SUBSCRIBED');
  joins[0]!.status('TIMED_OUT');
  // The feed says so after each new token.
  joins[1]!.system({ status: 'ok' });
  // The two calls of `onChange` come from the two subscriptions; the `ok` event causes none.
  expect([channel.live, joins.length, onChange.mock.calls.length]).toEqual([true, 2, 2]);

  channel.reconnect('wake');
  channel.close();
  joins[1]!.status('CLOSED');
  // `close` clears the pending reconnect and the stability timer, and the late `CLOSED` is from a
  // channel that is no longer current, so it arms nothing.
  expect(vi.getTimerCount()).toBe(0);
});
