import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { serveStandIn } from '@tarrowind/stand-ins/service/stand-in.ts';
import { connectStandIn } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { expect, onTestFinished, test } from 'vitest';

/** Types once the phone has said hello. */
function typeAtPhone(trialFolder: string, lines: () => Promise<string>) {
  const env = { ...process.env, VEXTAL_STAND_IN: '', VEXTAL_TRIAL_FOLDER: trialFolder };
  // Never rejects: a failing exit is a result to check, and without an error the code is 0.
  return new Promise<{ code: unknown; stdout: string; stderr: string }>((resolve) => {
    const phone = execFile(
      process.execPath,
      [join(import.meta.dirname, 'phone.ts')],
      { env },
      (error, stdout, stderr) => resolve({ code: error?.code ?? 0, stdout, stderr }),
    );
    // The first output shows that the phone is paired and reading. Without a trial nothing reaches
    // stdout, so the lines are never asked for.
    phone.stdout?.once('data', async () => phone.stdin?.end(await lines()));
  });
}

test('without a trial, the phone says how to start one', async () => {
  expect(await typeAtPhone(temporaryFolder(), async () => '')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('npm start'),
  });
});

test('the phone pairs with the trial’s account, outlives a restart of the trial, and leaves no live device behind', async () => {
  const folder = temporaryFolder();
  const serve = async () => {
    const { address, close } = await serveStandIn(join(folder, 'service'));
    return { standIn: await connectStandIn(address, folder), close };
  };
  let trial = await serve();
  // The restart falls between the greeting and the first command, so both commands must reach the
  // service at its new address.
  const { code, stdout } = await typeAtPhone(folder, async () => {
    await trial.close();
    trial = await serve();
    return 'devices\nfolders\n';
  });
  // Registered only now, when the variable holds the second trial; the first was closed above.
  onTestFinished(trial.close);
  expect(stdout).toMatch(/^ {2}[\w-]{43}$.*Pair the computer first.\nNo computer has switched phone access on.\n$/ms);
  expect([code, await trial.standIn.read('devices')]).toMatchObject([
    0,
    [{ label: 'Phone', revoked_at: expect.any(String) }],
  ]);
});
