import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { PhoneAccessClient } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { PhoneTerminal } from '@tarrowind/stand-ins/phone/terminal/terminal.ts';
import type { StandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { approve, pair } from '../../../app/testing/device-steps.ts';

/**
 * A phone that this computer and that trusts it, from the devices panel. `type` gives what it has printed since the line
 * before. `phoneClock` is against this computer's.
 */
export async function pairPhone(page: Page, standIn: StandIn) {
  const phoneClock = { aheadMs: 0 };
  const phone = await startPhone(standIn, 'Phone', () => Date.now() + phoneClock.aheadMs);
  const printed: string[] = [];
  const terminal = new PhoneTerminal(phone, new PhoneAccessClient(standIn), (text) => printed.push(text));
  onTestFinished(() => terminal.close());
  const type = (line: string) => terminal.type(line).then(() => printed.splice(0).join('\n'));
  await type(`trust ${await pair(page, 'Desk')}`);
  await approve(page, phone.fingerprint);
  await page.getByText('Device approved on this computer.', { exact: true }).waitFor();
  return { type, phone, phoneClock };
}
