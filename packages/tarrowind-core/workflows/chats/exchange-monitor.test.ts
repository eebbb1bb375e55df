/*
 * Checks when two messages count as the same, how repeats add up to a stop, and what a stop does
 * to an agent's chat tools. The first table compares fingerprints directly. The monitor tests then
 * feed messages and artifacts into one stored conversation and follow its count, also through a
 * second monitor on the same store. The last group wraps real channel tools with the monitor, so
 * that sending and reading through the wrapped tools drive the count.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test, vi } from 'vitest';
import { callerOf, temporaryStore } from '../testing/call-tools.ts';
import { PeerExchangeMonitor } from './exchange-monitor.ts';
import { messageFingerprint, nearIdentical } from './fingerprint.ts';
import { guardPeerTools } from './guard-tools.ts';
import { twoAgents } from './testing/two-agents.ts';

const LONG = 'please look once more at the failing build and tell me which of those tests you could mend today';

// LONG has 19 different words, enough for the fuzzy comparison. One changed word leaves 18 shared
// of 20 in the union, 0.9, which reaches the 0.85 share; three changed words leave 16 of 22, about
// 0.73, which does not. Short messages must match exactly once normalized, and the unspaced
// Japanese text counts as a single word.
test.each([
  ['numbers, case and punctuation', 'Is step 1 done?', 'is STEP ２２ done!!', true],
  ['ids and hashes', `See ${randomUUID()} at ${'ab'.repeat(8)}`, `See ${randomUUID()} at ${'c'.repeat(40)}`, true],
  ['one word of a short message', 'The build passed', 'The build failed', false],
  ['one word of a long message', LONG, LONG.replace('today', 'tonight'), true],
  ['three words of a long message', LONG, LONG.replace('could mend today', 'have broken lately'), false],
  ['words of another script', 'テストは成功', 'テストは失敗', false],
])('two messages that differ in %s', (_, one, other, areSame) => {
  expect(nearIdentical(messageFingerprint(one), messageFingerprint(other))).toBe(areSame);
});

describe('the monitor', () => {
  function watching() {
    const options = { persistence: temporaryStore(), scope: 'flow' };
    const monitor = new PeerExchangeMonitor(options);
    // Each call gets a new id unless one is passed, so equal words count as separate messages by
    // default.
    const say = (content: string, messageId: string = randomUUID()) =>
      monitor.observe('ben', { messageId, direction: 'out', content });
    return { options, monitor, say };
  }

  test('counts a message once, and starts again at new words or a new artifact', async () => {
    const { monitor, say } = watching();
    // The awaits run in order. Repeating the id 'twice' leaves the count at 1, and the first
    // artifact resets it to 0. The last words are still remembered, so the next 'Done?' gives 1
    // again; the known artifact then changes nothing.
    const steps = [
      await say('Done?'),
      await say('Done?', 'twice'),
      await say('Done?', 'twice'),
      await monitor.progress('ben', 'artifact'),
      await say('Done?'),
      await monitor.progress('ben', 'artifact'),
      await say('Something else'),
    ];
    expect(steps.map(({ repeats }) => repeats)).toEqual([0, 1, 1, 0, 1, 1, 0]);
  });

  test('stops one conversation at the seventh message, for good and beyond a restart', async () => {
    const { options, monitor, say } = watching();
    // The numbers normalize away, so all seven read alike. The first counts 0 and the seventh
    // reaches 6.
    const seven = await Promise.all([1, 2, 3, 4, 5, 6, 7].map((count) => say(`Try ${count}`)));
    expect(seven.findIndex(({ stopped }) => stopped)).toBe(6);
    // New words and a new artifact would both reset an open conversation; here the count must stay
    // at 6.
    await say('Something else');
    await monitor.progress('ben', 'artifact');
    const restarted = new PeerExchangeMonitor(options);
    expect(await restarted.status('ben')).toEqual({ repeats: 6, limit: 6, stopped: true });
    expect(await restarted.status('cleo')).toMatchObject({ stopped: false });
  });

  test('does not take a damaged record for an open conversation', async () => {
    const { options, say } = watching();
    // The key has to match the one that the monitor builds, or it would find no record and start
    // afresh.
    await options.persistence.write('native-agent:peer-exchange:["flow","ben"]', { version: 1, repeats: -1 });
    await expect(say('Hello')).rejects.toThrow('Native agent fleet operation is unavailable.');
  });
});

describe('guarded chat tools', () => {
  function guarded() {
    const agents = twoAgents();
    const monitor = new PeerExchangeMonitor({ persistence: agents.store, scope: 'flow' });
    const onStop = vi.fn();
    return { ...agents, onStop, call: callerOf(guardPeerTools(agents.ann.channel.tools(), { monitor, onStop })) };
  }

  test('the seventh message of an exchange is not sent, and the run is told once', async () => {
    const { flow, ann, ben, fromBen, call, onStop } = guarded();
    const say = (count: number) => call('send_message', { recipientId: ben.id, body: `Is step ${count} done?` });
    for (const count of [1, 3, 5]) {
      await say(count);
      // Ben's message goes to the channel directly, so the monitor learns of it when the guarded
      // read returns it.
      await ann.channel.receive(fromBen({ body: `Is step ${count + 1} done?` }));
      await call('read_channel');
    }
    expect(onStop).not.toHaveBeenCalled();
    expect(await say(7)).toMatchObject({ status: 'stopped', message: expect.stringContaining('exchanged 6 messages') });
    expect(await say(8)).toMatchObject({ status: 'stopped' });
    // Three sends went out before the stop; the seventh and eighth messages add nothing to the
    // relay.
    expect(flow.relayed).toHaveLength(3);
    expect(onStop.mock.calls).toEqual([[{ kind: 'repeated_steps', limit: 'repeated_steps', count: 6 }]]);
  });

  test('what is said to the person is never counted; what is heard is, and is still shown', async () => {
    const { ann, fromBen, call, onStop } = guarded();
    for (let count = 0; count < 7; count++) {
      expect(await call('send_message', { recipientId: 'human', body: 'Still working' })).toMatchObject({
        status: 'saved',
      });
      await ann.channel.receive(fromBen());
    }
    expect(onStop).not.toHaveBeenCalled();
    // Seven messages fit on one page of eight, so a single read both shows them all and reaches
    // the limit.
    expect((await call('read_channel')).messages).toHaveLength(7);
    expect(onStop).toHaveBeenCalledOnce();
  });
});
