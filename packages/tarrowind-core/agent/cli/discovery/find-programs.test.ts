/*
 * Checks the search for coding CLIs against real files, links and folders made below the home
 * folder. `link` builds the layouts, and `onPath` turns folder names into the options of a search.
 * Two tests run the finders on them, and the first compares plain candidate lists.
 */
import { chmodSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scriptedProgram } from '../testing/scripted-program.ts';
import { claudeCandidates, cursorAgentCandidates, findClaude, findCodex, findCursorAgent } from './find-programs.ts';

const at = (path: string) => join(homedir(), path);
/**
 * The empty `loginDirectories` keep a CLI that is installed on the test machine from being found.
 */
const onPath = (...folders: string[]) => ({ pathEnv: folders.map(at).join(':'), loginDirectories: [] });

function link(path: string, target: string): void {
  mkdirSync(join(at(path), '..'), { recursive: true });
  symlinkSync(target, at(path));
}

test('no program is looked for in the working folder, or on Windows', () => {
  const options = { home: '/home', pathEnv: ':.:bin:/a:/home/.local/bin', loginDirectories: ['/b'] };
  // `PATH` splits into an empty entry, `.`, `bin`, `/a` and `/home/.local/bin`. The first three
  // are dropped, and the last is already listed first.
  expect(claudeCandidates(options)).toEqual(['/home/.local/bin/claude', '/a/claude', '/b/claude']);
  expect(cursorAgentCandidates({ ...options, platform: 'win32' })).toEqual([]);
});

test("what cannot be run is passed over, and a desktop app's copy unless it is Codex", async () => {
  link('a/claude', scriptedProgram(at('Claude.APP/Contents/claude')));
  mkdirSync(at('b/claude'), { recursive: true });
  chmodSync(scriptedProgram(at('c/claude')), 0o644);
  link('d/claude', scriptedProgram(at('installed/2.1')));
  link('a/codex', scriptedProgram(at('Codex.app/codex')));
  expect(await findClaude(onPath('a', 'b', 'c'))).toBeNull();
  expect(await findClaude(onPath('a', 'b', 'c', 'd'))).toBe(at('d/claude'));
  expect(await findCodex(onPath('a'))).toBe(at('a/codex'));
});

test("a program called `agent` counts only when it is Cursor's", async () => {
  // This folder's name merely begins like Cursor's, so comparing bare text prefixes would wrongly
  // accept it.
  link('.local/bin/agent', scriptedProgram(at('.local/share/cursor-agent-like/agent')));
  expect(await findCursorAgent(onPath())).toBeNull();
  rmSync(at('.local/bin/agent'));
  link('.local/bin/agent', scriptedProgram(at('.local/share/cursor-agent/1/cursor-agent')));
  expect(await findCursorAgent(onPath())).toBe(at('.local/bin/agent'));
});
