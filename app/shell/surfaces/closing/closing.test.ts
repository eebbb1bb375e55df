/*
 * Runs the close guard and the quit approval against fake windows on a fake clock. The guards are
 * real, so the quit test covers how both classes work together: a request makes each guard ask its
 * page, and the test answers for the page or lets the time run out.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { DraftCloseGuard } from './draft-close-guard.ts';
import { QuitApproval } from './quit-approval.ts';

beforeEach(() => void vi.useFakeTimers());

/** A guard whose page is silent until the test answers for it, and whose user answers as given. */
function guarded(user: () => Promise<boolean>) {
  const window = {
    sender: 'manager',
    requestFlush: vi.fn<(requestId: string) => void>(),
    isDestroyed: () => false,
    close: vi.fn(),
    confirmDiscard: vi.fn(user),
  };
  const guard = new DraftCloseGuard(window);
  // The guard makes a new random id for each flush, so the answer has to use the latest one sent.
  const requestId = () => window.requestFlush.mock.lastCall?.[0];
  return {
    window,
    guard,
    requestId,
    confirm: () => guard.acknowledge('manager', { requestId: requestId(), saved: true }),
  };
}

describe('a close', () => {
  test.each([
    ['keeps the window', async () => false, 0],
    ['gives the draft up', async () => true, 1],
    ['cannot be asked', () => Promise.reject(new Error('No browser.')), 0],
  ])('asks once after five silent seconds, however often it is tried, and the user %s', async (_, user, closes) => {
    const { window, guard } = guarded(user);
    const event = { preventDefault: vi.fn() };
    // Closing a window raises another close request. Feeding it back to the guard checks that the
    // approved close passes and does not start a new question.
    window.close.mockImplementation(() => guard.handleClose(event));
    guard.handleClose(event);
    guard.handleClose(event);
    // One millisecond short of the 5000 the page is given to answer.
    await vi.advanceTimersByTimeAsync(4999);
    expect(window.confirmDiscard).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(window.confirmDiscard).toHaveBeenCalledOnce();
    expect(window.close).toHaveBeenCalledTimes(closes);
    // Only the two tries above are prevented. When the user gives the draft up, the third request,
    // raised by close itself, uses the approval and goes through.
    expect(event.preventDefault).toHaveBeenCalledTimes(2);
  });

  test('takes only the exact answer of its own window', async () => {
    const { window, guard, requestId, confirm } = guarded(async () => false);
    const mayClose = guard.prepareClose();
    const answer = { requestId: requestId(), saved: true };
    expect(guard.acknowledge('other', answer)).toBe(false);
    // In turn: no record, an unknown key, a flag that is not boolean, and an id that was not asked
    // for. None of them may end the wait, or the right answer below would come too late.
    for (const wrong of [
      null,
      { ...answer, extra: 1 },
      { ...answer, saved: 'true' },
      { ...answer, requestId: 'old' },
    ]) {
      expect(guard.acknowledge('manager', wrong)).toBe(false);
    }
    expect(confirm()).toBe(true);
    expect(await mayClose).toBe(true);
    // The request is forgotten once answered, so repeating the same answer is refused.
    expect(confirm()).toBe(false);
    expect(window.confirmDiscard).not.toHaveBeenCalled();
  });

  test('goes on unasked when the window goes away meanwhile', async () => {
    const { window, guard } = guarded(async () => false);
    const mayClose = guard.prepareClose();
    // Disposing ends the flush as unsaved, yet the result is true: with the window gone there is
    // no draft left to ask about.
    guard.dispose();
    expect(await mayClose).toBe(true);
    expect(window.confirmDiscard).not.toHaveBeenCalled();
  });
});

test('a quit needs every window, drops a request that comes meanwhile, and can be tried again', async () => {
  // Both users would refuse, so a quit can succeed only through confirmed saves.
  const windows = [guarded(async () => false), guarded(async () => false)];
  const steps: string[] = [];
  const approval = new QuitApproval(
    () => windows.map(({ guard }) => guard),
    () => steps.push('quit'),
  );
  void approval.requestQuit(() => steps.push('refused'));
  windows[0]!.confirm();
  // The second page stays silent, so its user is asked and declines. One refusal stops the quit,
  // and neither callback runs.
  await vi.advanceTimersByTimeAsync(5000);
  expect(steps).toEqual([]);

  const second = approval.requestQuit(() => steps.push('relaunch'));
  void approval.requestQuit(() => steps.push('dropped'));
  // The second request sent new ids to both pages, including the one that had already confirmed in
  // the first attempt.
  for (const { confirm } of windows) confirm();
  await second;
  // The callback runs before the quit itself, and the dropped request leaves no trace.
  expect(steps).toEqual(['relaunch', 'quit']);
});
