import { expect, test } from 'vitest';
import { attentionPathOf } from './attention-path.ts';

const HOME = "/home/Robin O'Hara (work)";

test.each([
  [`Cursor legacy file is unsafe: ${HOME}/.cursor/my rules.mdc`, '.cursor/my rules.mdc'],
  [`Changed: ${HOME}/.cursor/mcp.json; changed too: ${HOME}/.cursor/hooks.json`, '.cursor/mcp.json'],
  [`The journal is invalid: no JSON (${HOME}/.gemini/.journal.json)`, '.gemini/.journal.json'],
  [`EACCES: permission denied, opendir '${HOME}/.cursor/plugins/cache'`, '.cursor/plugins/cache'],
  ['Cursor .cursor/hooks.json is invalid JSON; Tarrowind left it untouched', '.cursor/hooks.json'],
  ['Cursor marketplace cache entry is unsafe: /elsewhere/.cursor/x', 'the/folder'],
])('%s', async (refusal, path) => {
  expect(await attentionPathOf(refusal, HOME, 'the/folder')).toBe(`${HOME}/${path}`);
});
