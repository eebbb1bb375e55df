import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { startPhoneAccess } from '@tarrowind/core/devices/phone-access/testing/start-phone-access.ts';
import { startDevices } from '@tarrowind/core/devices/testing/start-devices.ts';
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { expect, onTestFinished, test } from 'vitest';
import { standInAgents } from '../../agents/testing/stand-in-agents.ts';
import type { StandIn } from '../../service/testing/start-stand-in.ts';
import { startPhone } from '../paired-phone.ts';
import { PhoneAccessClient } from '../phone-access-client.ts';
import { PhoneTerminal } from './terminal.ts';

/** `type` gives what was printed for these lines. */
async function openTerminal(standIn: StandIn) {
  const phone = await startPhone(standIn, 'Phone');
  const printed: string[] = [];
  // Looks every 50 milliseconds, not every second, to keep the tests short.
  const terminal = new PhoneTerminal(phone, new PhoneAccessClient(standIn), (text) => printed.push(text), 50);
  onTestFinished(() => terminal.close());
  const type = async (...lines: string[]) => {
    for (const line of lines) await terminal.type(line);
    // `splice(0)` empties the list, so each call gives only what was printed since the last one,
    // including what the follower printed in between.
    return printed.splice(0).join('\n');
  };
  return { phone, type };
}

test('a person pairs, starts a task, allows one step and stops it', async () => {
  standInAgents();
  const { standIn, devices, cwd, saveCliAgent, keepTicking } = await startDevices();
  const { phone, type } = await openTerminal(standIn);
  const agent = await saveCliAgent('codex');
  keepTicking();

  // The escape sequence and the bell are typed inside the name. They must be gone from the refusal
  // that repeats it, which leaves "hey".
  expect(await type('he\u001b[2J\u0007y')).toBe('There is no "hey". Type "help".');
  expect(await type('projects')).toBe('This phone trusts no computer yet.');
  // Drops a single request, so the failure shows up as the app's sentence for that code and the
  // next command works again.
  await standIn.fault({ path: '/agent/native/devices', drop: true, times: 1 });
  expect(await type('devices')).toBe(deviceCodeMessages.NATIVE_DEVICE_NETWORK_UNAVAILABLE);
  expect(await type(`trust ${phone.fingerprint}`)).toContain('No other device');
  expect(await type(`trust ${(await devices.status({ cwd })).fingerprint}`, 'devices')).toContain('Laptop (trusted)');
  // Trust is needed in both directions, so the computer now enters the fingerprint that the
  // phone's own command prints.
  await devices.trust({ cwd, deviceId: phone.identity.deviceId, fingerprint: await type('fingerprint') });
  await devices.remoteSet({ cwd, enabled: true });
  expect(await type('projects', 'agents')).toBe(`  1  shop (shop)\n  1  ${agent.name} in shop: ready`);
  // None of these lines starts a task: there is no role, no second agent, no task after "start 1",
  // and no open question.
  expect(await type('roles', 'start 2 say: no', 'start 1', 'allow')).toMatch(
    /no role.*\n.*"agents" lists them.\nType: start <agent> <task>\nNothing waits/,
  );

  // The doubled backslash types a backslash and an n, which the terminal turns into a new line, so
  // the agent gets three steps. The last keeps the task running, so that there is something to
  // stop.
  const asked = await type('start 1 say: walrus\\nrun: echo a > a.txt\\nwait: 60', 'wait');
  expect(asked).toMatch(/^Started.\nwalrus\nIt asks: .*echo a > a.txt/s);
  await type('allow');
  // The agent runs the step in its own time after the answer, hence the polling.
  await expect.poll(() => existsSync(join(cwd, 'a.txt'))).toBe(true);
  expect(await type('stop', 'wait')).toContain('The task has ended: aborted.');
});

test('a person sends a task to a folder with phone access, and denies a step', async () => {
  const { standIn, agents, cwd, tick } = await startPhoneAccess();
  const { type } = await openTerminal(standIn);
  const ticker = setInterval(tick, 100);
  onTestFinished(() => clearInterval(ticker));

  expect(await type('folders', 'send 1 vi say: no')).toMatch(/^ {2}1 {2}shop\nName one of codex/);
  expect(await type('send 1 claude-code run: date > a.txt\\nsay: walrus', 'wait')).toMatch(/It asks: .*date > a.txt/s);
  expect(await type('deny', 'wait')).toMatch(/walrus.*The task has ended/s);
  // The agent went on to say "walrus" after the refusal, so a missing file means that the step was
  // skipped and not that it was still to come.
  expect(existsSync(join(cwd, 'a.txt'))).toBe(false);

  agents.codex.set({ signedIn: false });
  // Holds the events back for half a second, so that the command's result can arrive first. The
  // end must still wait for the event that gives the reason.
  await standIn.fault({ path: '/agent-control/worker/events', delayMs: 500 });
  expect(await type('send 1 codex say: no', 'wait')).toMatch(/Sign in.*The task has ended: error/s);
});
