import { type Ask, type Bridge, type Contract, isMember, type Member, type Push, type Reply } from '../define.ts';

/** How a test answers the requests that it cares about. Answers may be given at once or later. */
export type FakeAnswers<C> = {
  [M in keyof C]?: C[M] extends Ask<infer Args, infer Answer>
    ? (...args: Args) => Answer | Promise<Answer>
    : C[M] extends Push | Reply
      ? never
      : FakeAnswers<C[M]>;
};

export interface FakeBridge<C> {
  bridge: Bridge<C>;
  /** Read at each request, so a test can change an answer as it goes. */
  answers: FakeAnswers<C>;
  /** Every request so far, in order, with the arguments as the page passed them. */
  calls: { member: string; args: unknown[] }[];
  /** Calls the page's listeners of a member, such as "feryl.onReport", and gives their results. */
  push(member: string, ...payload: unknown[]): unknown[];
}

type Callback = (...values: unknown[]) => unknown;

/**
 * A bridge with no shell behind it, for the tests of a page. A request that the test does not answer fails.
 *
 * @example
 * const { bridge, push } = fakeBridge(managerContract, { getAutostart: () => true });
 * push('onNavigate', 'settings');
 */
export function fakeBridge<C extends Contract>(contract: C, answers: NoInfer<FakeAnswers<C>> = {}): FakeBridge<C> {
  const calls: FakeBridge<C>['calls'] = [];
  const listeners = new Set<{ member: string; callback: Callback }>();

  function fakeMember(member: string, { kind }: Member) {
    if (kind === 'call') {
      return async (...args: unknown[]) => {
        calls.push({ member, args });
        const answer = member.split('.').reduce<unknown>((group, name) => Object(group)[name], answers);
        if (typeof answer !== 'function') throw new Error(`The test gives no answer to ${member}.`);
        // A real answer is a copy too: the page never shares a record with whoever answers.
        return structuredClone(await answer(...args));
      };
    }
    return (callback: Callback) => {
      const listener = { member, callback };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    };
  }

  function fakeGroup(group: Contract, prefix: string): object {
    const members = Object.entries(group).map(([name, entry]) => [
      name,
      isMember(entry) ? fakeMember(prefix + name, entry) : fakeGroup(entry, `${prefix}${name}.`),
    ]);
    return Object.freeze(Object.fromEntries(members));
  }

  return {
    bridge: fakeGroup(contract, '') as Bridge<C>,
    answers,
    calls,
    push: (member, ...payload) =>
      [...listeners].filter((listener) => listener.member === member).map(({ callback }) => callback(...payload)),
  };
}
