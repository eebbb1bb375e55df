import { isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { CURSOR_PATHS, writeCleanCursor, writeLegacyCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { agentsScene } from '../../../../testing/agents-scene.ts';
import { pictureOfHome } from '../../../../testing/home-picture.ts';
import { spawnManager } from '../../../../testing/spawn-manager.ts';
import { inspect } from '../../../../testing/test-manager.ts';

const FOR_EVER = 10 * 60_000;
const PATIENTLY = { timeout: 150_000 };

describe.skipIf(process.platform === 'win32')("Cursor's command that outlives the app", () => {
  it.each([
    { fault: { delayBeforeMs: FOR_EVER }, reaches: 'start', isMigrated: false },
    { fault: { delayAfterMs: FOR_EVER }, reaches: 'effect', isMigrated: true },
  ] as const)('is waited for, and what it did decides: $reaches', async ({ fault, reaches, isMigrated }) => {
    const { home, manager } = await agentsScene();
    const { cursor } = standInAgents();
    writeCleanCursor(home);
    writeLegacyCursor(home);
    cursor.fault('--uninstall-extension', fault);
    const before = pictureOfHome(home);

    const app = spawnManager('apply', 'cursor', 'update');
    const command = () =>
      cursor.log().find(({ event, detail }) => event === reaches && detail.args[0] === '--uninstall-extension');
    // Null means that the command got as far as the awaited event. An outcome means that the app
    // ended first, and then there would be nothing left to kill.
    const tooSoon = await Promise.race([app.outcome, vi.waitUntil(command, PATIENTLY).then(() => null)]);
    expect(tooSoon).toBeNull();
    const { pid } = command()!;
    let hasEnded = false;
    const endCommand = () => {
      // The flag keeps the second call, from onTestFinished, from killing an unrelated process
      // that has been given the same id since.
      if (!hasEnded && isProcessAlive(pid)) process.kill(pid, 'SIGKILL');
      hasEnded = true;
    };
    onTestFinished(endCommand);
    await app.kill();

    const meanwhile = pictureOfHome(home);
    const trouble = async () => (await inspect(manager, 'cursor')).inspectionError;
    expect(await trouble()).toMatch(/needs attention: An earlier Cursor command \(process \d+\) is still running/);
    expect(pictureOfHome(home)).toEqual(meanwhile);

    endCommand();
    await expect.poll(trouble, PATIENTLY).toBeFalsy();
    const after = pictureOfHome(home);
    expect(Object.keys(after).filter((name) => name.includes('tarrowind'))).toEqual([]);
    expect(CURSOR_PATHS.plugin in after).toBe(isMigrated);
    // A rolled back home has its old hooks file again, byte for byte; a migrated one must differ
    // from it.
    expect(after['.cursor/hooks.json'] === before['.cursor/hooks.json']).toBe(!isMigrated);
  });
});
