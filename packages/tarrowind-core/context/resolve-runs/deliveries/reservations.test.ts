/*
 * Follows a phase from its reservation to the report that it was shown, through the coordinator of
 * scripted runs. A reservation yields a token, and the commit has to present that token with the
 * documents shown. The tests check who may hold a claim and for how long, what a commit changes
 * for the other phase, and which earlier run a late delivery picks. Time is moved by hand, since
 * both the claims and the window for late deliveries run out.
 */
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { describe, expect, test, vi } from 'vitest';
import { completeReceipt, documentOf, payloadOf } from '../../bundle/testing/payloads.ts';
import { scriptedRuns } from '../testing/scripted-runs.ts';

/**
 * Moves only the date that the code reads. No pending timer fires because of it.
 */
const later = (ms: number) => vi.setSystemTime(Date.now() + ms);

describe('a reservation', () => {
  test('is exclusive, also against the other phase, until it is released or runs out', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.finished();
    // Both ask at the same moment, so the claim has to be taken before the second request is
    // judged. The first caller wins.
    const [mine, theirs] = await Promise.all([runs.reserve(ref, 'hot'), runs.reserve(ref, 'hot', { owner: 'mcp' })]);
    expect(mine).toMatchObject({ status: 'reserved', reservation_token: expect.stringMatching(/^[\w-]{43}$/) });
    expect(theirs).toMatchObject({ status: 'busy', phase: null, result: null });
    expect(theirs.retry_after_ms).toSatisfy((ms) => ms >= 1 && ms <= 20_000);
    // The same owner asking again with the same request gets the same answer, token included, and
    // not busy.
    expect(await runs.reserve(ref, 'hot')).toEqual(mine);
    expect((await runs.reserve(ref, 'full')).status).toBe('busy');
    // While a claim is held, a report without its token is turned down, even for the other phase.
    expect(await runs.coordinator.reportDelivery({ ...ref, phase: 'full', outcome: 'inline_full' })).toBe(false);

    const release = (reservation_token: unknown) =>
      runs.coordinator.releaseDelivery({ ...ref, phase: 'hot', reservation_token });
    // A wrong token of the right length releases nothing; the right one below still works.
    expect(await release('x'.repeat(43))).toBe(false);
    expect(await release(mine.reservation_token)).toBe(true);
    expect((await runs.reserve(ref, 'full')).status).toBe('reserved');
    expect((await runs.reserve(ref, 'hot')).status).toBe('busy');
    // The full claim was never released. After 20 seconds it has run out and no longer blocks the
    // hot phase.
    later(20_000);
    expect((await runs.reserve(ref, 'hot')).status).toBe('reserved');
  });

  test('outlives a restart, and is not given when it cannot be written', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.finished();
    // Each disk effect now fails, so the claim cannot be stored. The hook's reservation further
    // down succeeds, which shows that the failed one left no hold behind.
    watchEffects(() => Promise.reject(new Error('disk full')));
    expect((await runs.reserve(ref, 'hot', { owner: 'mcp' })).status).toBe('unavailable');
    watchEffects();
    const given = await runs.reserve(ref, 'hot');
    await runs.restart();
    await runs.start();
    // The token is the same as before the restart, so a holder can still commit with it.
    expect(await runs.reserve(ref, 'hot')).toEqual({ ...given, status: 'reserved' });
  });

  test('needs a phase that is there and a sound request', async () => {
    const runs = await scriptedRuns();
    const turn = await runs.begin();
    await turn.hot();
    // A blank id and one of 161 characters fall outside the limits. The phase 'constructor' is a
    // name that plain objects inherit, so a careless property lookup would find something under
    // it.
    const unsound = [{ request_id: ' ' }, { request_id: 'x'.repeat(161) }, { owner: 7 }, { phase: 'constructor' }];
    for (const changes of [{ phase: 'full' }, { phase: 'failed' }, ...unsound]) {
      expect((await runs.reserve(turn.ref, 'hot', changes)).status).toBe('unavailable');
    }
    expect((await runs.reserve(turn.ref, 'hot', { request_id: 'x' })).status).toBe('reserved');
  });
});

describe('a commit', () => {
  // The full phase holds core, a and b until the hot one is committed. As the hot phase has
  // already shown core, only a and b are left, and both the rendered text and the bundle lose it.
  test('of the fast phase takes its documents out of the full one', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.finished();
    expect((await runs.coordinator.join(ref)).phase?.rendered).toContain('Body of core');
    expect(await runs.deliver(ref, 'hot')).toBe(true);
    expect((await runs.reserve(ref, 'hot')).status).toBe('delivered');

    const { phase, result } = await runs.reserve(ref, 'full');
    expect(phase?.visible_document_ids).toEqual(['a', 'b']);
    expect(phase?.rendered).not.toContain('Body of core');
    expect(result?.bundle.required_core).toEqual([]);
    // A plain join gives the same shortened phase as the reservation, so the two ways to read it
    // agree.
    expect((await runs.coordinator.join(ref)).phase).toEqual(phase);
  });

  test('must say exactly what was shown, and counts once', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.finished();
    // The first token has 43 characters but 86 bytes in UTF-8, so a comparison of bytes meets
    // unequal lengths and must still answer false. The other cases name too few or wrong
    // documents, or an outcome that does not fit the phase or the documents listed.
    for (const wrong of [
      { reservation_token: 'é'.repeat(43) },
      { visible_document_ids: ['core', 'a'] },
      { visible_document_ids: ['core', 'a', 'c'] },
      { outcome: 'inline_hot' },
      { outcome: 'pending', visible_document_ids: [] },
      { outcome: 'failed' },
    ]) {
      expect(await runs.deliver(ref, 'full', wrong), JSON.stringify(wrong)).toBe(false);
    }
    const { reservation_token } = await runs.reserve(ref, 'full');
    // Order, repeats and the empty id do not matter, because the ids are cleaned before they are
    // compared: what counts is the set of core, a and b.
    const right = { reservation_token, outcome: 'background_full', visible_document_ids: ['b', 'a', 'core', 'a', ''] };
    expect(await runs.deliver(ref, 'full', right)).toBe(true);
    expect(await runs.deliver(ref, 'full', right)).toBe(false);
    // The full phase covers the hot one, so once it is shown there is nothing left to reserve
    // there.
    expect((await runs.reserve(ref, 'hot')).status).toBe('delivered');
  });

  test('of a capped phase can only say that it was not shown', async () => {
    const runs = await scriptedRuns();
    const turn = await runs.begin();
    // A body of 5000 characters is too long for the hot phase, which is therefore capped.
    const required_core = [documentOf('core', { body: 'x'.repeat(5000) })];
    await turn.hot(payloadOf({ required_core, required_core_status: completeReceipt('core') }));
    await turn.full();
    expect(await runs.deliver(turn.ref, 'hot')).toBe(false);
    const notShown = { outcome: 'failed', visible_document_ids: [], output_capped: false };
    expect(await runs.deliver(turn.ref, 'hot', notShown)).toBe(true);
    // The claim is settled although nothing was shown, and the status for that is also
    // 'delivered'. The full phase keeps core, since the model has not seen it.
    expect((await runs.reserve(turn.ref, 'hot')).status).toBe('delivered');
    expect((await runs.reserve(turn.ref, 'full')).phase?.rendered).toContain('Body of core');
    // The caller said output_capped: false, but the report carries what is known of the phase
    // itself.
    await expect.poll(runs.reports).toMatchObject([{ detail: { output_capped: true, required_core_complete: false } }]);
  });
});

describe.each(['in memory', 'on disk'])('a late delivery from a run %s', (where) => {
  test('gives the newest full phase of this session that nobody has shown', async () => {
    const runs = await scriptedRuns();
    await runs.finished({ turn_id: 'too old' });
    // With the seconds added below, the first run is more than ten minutes old when the late
    // delivery is asked for, and so outside the window.
    later(10 * 60_000);
    const earlier = [];
    for (const changes of [
      { turn_id: 'older' },
      { turn_id: 'newer' },
      { turn_id: 'shown' },
      { turn_id: 'elsewhere', cwd: '/other' },
      { turn_id: 'of another', session_id: 's2' },
    ]) {
      // A second between the runs gives them distinct creation times, on which the order from
      // newest to oldest rests.
      later(1000);
      earlier.push((await runs.finished(changes)).ref);
    }
    await runs.deliver(earlier[2]!, 'full');
    // Restarting before the current run begins means that the earlier ones have to be found in
    // their stored form.
    if (where === 'on disk') await runs.restart();
    const { ref } = await runs.finished({ turn_id: 'now' });
    later(1000);
    // This run is newer than the asking one and must not be offered to it.
    await runs.finished({ turn_id: 'next' });

    const late = (owner = 'hook') => runs.coordinator.reserveLateDelivery({ ...ref, owner, request_id: 'request-1' });
    // The newer run comes first. Once it is committed, its reservation answers 'delivered' and the
    // search moves on to the older one. A busy answer ends the search instead, so the second owner
    // is told of the same source and not given the next run.
    for (const source of [earlier[1]!, earlier[0]!]) {
      expect(await late()).toMatchObject({ status: 'reserved', source, phase: { turn_id: source.turn_id } });
      expect(await late('mcp')).toMatchObject({ status: 'busy', source });
      expect(await runs.deliver(source, 'full')).toBe(true);
    }
    // What remains is ruled out one by one: shown already, another directory, another session, too
    // old or too new.
    expect(await late()).toMatchObject({ status: 'unavailable', source: null });
  });
});
