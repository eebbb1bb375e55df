import { execFile } from 'node:child_process';
import { dirname, join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';

function typeAtPhone(trialFolder: string, lines: string) {
  const env = { ...process.env, VEXTAL_STAND_IN: '', VEXTAL_TRIAL_FOLDER: trialFolder };
  return new Promise<{ code: unknown; stdout: string; stderr: string }>((resolve) => {
    const phone = execFile(
      process.execPath,
      [join(import.meta.dirname, 'phone.ts')],
      { env },
      (error, stdout, stderr) => resolve({ code: error?.code ?? 0, stdout, stderr }),
    );
    phone.stdin?.on('error', () => {}).end(lines);
  });
}

test('without a trial, the phone says how to start one', async () => {
  expect(await typeAtPhone(temporaryFolder(), '')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('npm start'),
  });
});

test('the phone pairs with the trial’s account, answers each line, and leaves no live device behind', async () => {
  const standIn = await startStandIn();
  const { code, stdout } = await typeAtPhone(dirname(standIn.file), 'devices\nfolders\n');
  expect(stdout).toMatch(/^ {2}[\w-]{43}$.*Pair the computer first.\nNo computer has switched phone access on.\n$/ms);
  expect([code, await standIn.read('devices')]).toMatchObject([
    0,
    [{ label: 'Phone', revoked_at: expect.any(String) }],
  ]);
});
