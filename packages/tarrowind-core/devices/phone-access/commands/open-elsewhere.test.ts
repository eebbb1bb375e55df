/*
 * Starts real shell processes whose arguments imitate agents' command lines, then asks both checks
 * whether they find the conversation in the process list. Each table row asks twice: with no pid
 * excluded, and with the process's own pid excluded, which must turn a find into false.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { claudeOpenElsewhere, cursorOpenElsewhere } from './open-elsewhere.ts';

/**
 * `read line` blocks on the open stdin pipe, so the process stays listed until the test's end
 * kills it. The words are mere arguments and never run.
 */
async function processWith(words: string): Promise<number> {
  const child = spawn('sh', ['-c', 'read line', ...words.split(' ')]);
  onTestFinished(() => void child.kill());
  await once(child, 'spawn');
  return child.pid!;
}

test.each([
  ['claude --resume $id', claudeOpenElsewhere, true],
  ['Claude -r $ID --verbose', claudeOpenElsewhere, true],
  ['claude --session-id=$id', claudeOpenElsewhere, true],
  ['claude --resume $id0', claudeOpenElsewhere, false],
  ['less -r $id', claudeOpenElsewhere, false],
  ['claude --resume $id from Vextal. Work only in the selected workspace.', claudeOpenElsewhere, false],
  ['cursor-agent --resume=$id', cursorOpenElsewhere, true],
  ['/home/robin/.local/bin/agent --resume $id', cursorOpenElsewhere, true],
  ['/home/robin/.local/bin/agents --resume $id', cursorOpenElsewhere, false],
])('%s', async (words, isOpen, expected) => {
  vi.stubEnv('COLUMNS', '20');
  const id = randomUUID();
  // `$id0` becomes the id with a 0 behind it, which must not match.
  const pid = await processWith(words.replace('$id', id).replace('$ID', id.toUpperCase()));
  expect([await isOpen(id, []), await isOpen(id, [pid])]).toEqual([expected, false]);
});

test("a chat's id is no pattern", async () => {
  await processWith(`cursor-agent --resume ${randomUUID()}`);
  expect([await cursorOpenElsewhere('.*', []), await cursorOpenElsewhere('(', [])]).toEqual([false, false]);
});
