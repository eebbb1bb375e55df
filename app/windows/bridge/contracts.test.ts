/*
 * Checks the windows' contracts both as objects and as types: merging areas must lose no member,
 * channels must not collide, and a page's arguments must reach the shell in the agreed form.
 * Structural tests flatten a contract with `membersOf`, while request tests give `requestReader` a
 * member's path and the passed values. The `expectTypeOf` lines do nothing at run time and fail
 * only under type checking. The last test holds the fake bridge to the behaviour that page tests
 * rely on.
 */
import { readdirSync } from 'node:fs';
import type { DeviceTable } from '@tarrowind/core/devices/requests/table.ts';
import { describe, expect, expectTypeOf, test } from 'vitest';
import type { agentPage } from './areas/agent.ts';
import {
  type ManagerBridge,
  type ManagerPushes,
  managerContract,
  onboardingContract,
  rememberContract,
  setupContract,
} from './contracts.ts';
import type { Answers, asksOf, Bridge, Contract } from './define.ts';
import { fakeBridge } from './testing/fake-bridge.ts';
import { bridgeTree, membersOf, requestReader } from './wiring.ts';

const fromManager = requestReader(managerContract);

/**
 * Maps each member's path to its channel. Pushes are left out because they have none; replies
 * stay, since their ticket comes back as a request.
 */
function channelsOf(contract: Contract): Map<string, string> {
  return new Map(
    [...membersOf(contract)].flatMap(([path, member]) => (member.kind === 'listen' ? [] : [[path, member.channel]])),
  );
}

describe('the bridges', () => {
  test('lose no member to a name that two areas share', async () => {
    const folder = new URL('areas/', import.meta.url);
    // Importing the whole folder covers a new area file without listing it here.
    const files = await Promise.all(readdirSync(folder).map((file) => import(new URL(file, folder).href)));
    const { signIn, capture, ...areas }: Record<string, Contract> = Object.assign({}, ...files);
    // Members are compared by identity, not by name: when two spread areas share a name, the
    // overwritten member's object is missing from this set.
    const given = new Set<unknown>(membersOf(managerContract).values());
    const missing = Object.entries(areas).flatMap(([area, members]) =>
      Object.keys(members)
        .filter((name) => !given.has(members[name]))
        .map((name) => `${area}.${name}`),
    );
    // These two are for the setup window alone.
    expect(missing).toEqual(['setup.reviewAccount', 'setup.finishSetup']);
    // A partial match, because the sign-in window also gets `ready` and two links.
    expect(onboardingContract).toMatchObject(signIn!);
    expect(rememberContract).toBe(capture);
  });

  test('give each request of the manager a channel of its own', () => {
    const channels = [...channelsOf(managerContract).values()];
    expect(new Set(channels).size).toBe(channels.length);
  });

  test('share a request by its name, except for signing out', () => {
    const manager = channelsOf(managerContract);
    // Paths that the manager lacks are skipped. Setup's own `openAgentInstall` passes, since it
    // reuses the manager's channel and differs only in shape.
    const differing = [...channelsOf(setupContract), ...channelsOf(onboardingContract)]
      .filter(([path, channel]) => manager.has(path) && manager.get(path) !== channel)
      .map(([path]) => path);
    expect(differing).toEqual(['signOut']);
  });

  test('tell the desktop layer what each member is', () => {
    expect(bridgeTree(managerContract)).toMatchObject({
      ready: 'call',
      onNavigate: 'listen',
      nativeAgent: { status: 'call', onFlushLocalView: 'reply' },
      feryl: { onReport: 'listen' },
    });
  });

  test('carry their types to pages and shell', () => {
    expectTypeOf<ManagerBridge['setAutostart']>().toEqualTypeOf<(enabled: boolean) => Promise<boolean>>();
    // A reply's push carries just the ticket; the callback's result travels back in the request.
    expectTypeOf<ManagerPushes['nativeAgent.onFlushLocalView']>().toEqualTypeOf<[string]>();
    expectTypeOf<ManagerPushes['onSetupChanged']>().toEqualTypeOf<[]>();
    expectTypeOf<Answers<typeof agentPage>>().toEqualTypeOf<{
      hasActiveTasks: boolean;
      copyText: { copied: true };
      onFlushLocalView: { accepted: boolean };
    }>();
  });
});

test('a request cannot be passed as values that lack one of its members', () => {
  type Table = Pick<DeviceTable, 'remoteSet'>;
  type Given<Values extends readonly string[]> = ReturnType<typeof asksOf<Table, { remoteSet: { values: Values } }>>;
  expectTypeOf<Parameters<Bridge<Given<['cwd', 'enabled']>>['remoteSet']>>().toEqualTypeOf<[string, boolean]>();
  // Without `enabled` among the values the picked fields do not satisfy the request, so `Passed`
  // gives never.
  expectTypeOf<Parameters<Bridge<Given<['cwd']>>['remoteSet']>>().toBeNever();
});

describe('a request', () => {
  // Each row holds the path, what the page passes and what is sent. Empty optional values
  // (`false`, `''`) drop their field, whereas null in a required field is kept. For a flush, only
  // a literal `true` counts as saved.
  test.each([
    ['linkProject', ['/work', 'a', 'p'], ['/work', 'a', 'p']],
    ['openAgentInstall', ['codex', 'cli'], ['codex', 'cli']],
    ['openAgentInstall', ['codex', 'CLI'], ['codex']],
    ['setPrivateMode', ['1h'], ['1h', 'private']],
    ['setPrivateMode', ['1h', 'read_only'], ['1h', 'read_only']],
    ['nativeAgent.status', ['run', '/work'], [{ runId: 'run', cwd: '/work' }]],
    ['nativeAgent.localRuntimes', ['/work', false], [{ cwd: '/work' }]],
    ['nativeAgent.localRuntimes', ['/work', 'codex'], [{ cwd: '/work', recheck: 'codex' }]],
    ['nativeDevices.workflowRetry', ['/work', ''], [{ cwd: '/work' }]],
    ['nativeDevices.workflowStatus', ['/work', 'id'], [{ cwd: '/work', approvalId: 'id' }]],
    ['nativeDevices.renew', ['/work', 'request id'], [{ cwd: '/work' }]],
    ['feryl.setAgentsMdDelivery', [null], [{ enabled: null }]],
    ['nativeAgent.onFlushLocalView', ['id', { saved: true, more: 1 }], [{ requestId: 'id', saved: true }]],
    ['nativeAgent.onFlushLocalView', ['id', { saved: 'true' }], [{ requestId: 'id', saved: false }]],
    ['nativeAgent.onFlushLocalView', ['id', null], [{ requestId: 'id', saved: false }]],
    ['nativeAgent.onFlushLocalView', ['id'], [{ requestId: 'id', saved: false }]],
  ])('%s with %j sends %j', (member, passed, sent) => {
    // Strict equality also rejects a key whose value is undefined, so a dropped field must be
    // truly absent.
    expect(fromManager(member, passed).args).toStrictEqual(sent);
  });

  test('from setup never asks for the command-line install page', () => {
    expect(requestReader(setupContract)('openAgentInstall', ['codex', 'cli']).args).toEqual(['codex']);
  });

  // In turn: a request of setup alone, a push, a group, a name inherited from Object.prototype,
  // and a path into a member's own fields.
  test.each(['finishSetup', 'onNavigate', 'feryl', 'constructor', 'ready.shape'])(
    'named %s is none of the manager’s',
    (member) => {
      expect(() => fromManager(member, [])).toThrow('not available from this window');
    },
  );
});

test('the fake bridge answers, records, pushes and unsubscribes as the real one does', async () => {
  const { bridge, calls, push } = fakeBridge(managerContract, { feryl: { openWeb: () => ({ ok: true }) } });
  await expect(bridge.feryl.openWeb('plans')).resolves.toEqual({ ok: true });
  await expect(bridge.nativeAgent.preview()).rejects.toThrow('no answer to nativeAgent.preview');
  // The fake records the values as the page passed them, not the `{ tab: 'plans' }` that the shape
  // would send.
  expect(calls[0]).toEqual({ member: 'feryl.openWeb', args: ['plans'] });

  const listener = (view: string) => view;
  const unsubscribe = bridge.onNavigate(listener);
  bridge.onNavigate(listener);
  unsubscribe();
  unsubscribe();
  // The same listener was added twice and one subscription was ended twice. The second
  // `unsubscribe` must not remove the other, so exactly one result comes back.
  expect(push('onNavigate', 'help')).toEqual(['help']);
});
