import { expect, test } from 'vitest';
import { choicesFrom } from '../store/state.ts';
import { watchedFolders } from './watched-folders.ts';

test('only the folders of what is included are watched', () => {
  const watched = (choices: object) =>
    watchedFolders({ home: '/h', ferylRoot: '/h/shop', projectId: null }, choicesFrom(choices));
  expect(watched({})).toEqual([
    '/h/.claude/plans',
    '/h/.claude/projects/-h-shop/memory',
    '/h/.codex/plans',
    '/h/.cursor/plans',
    '/h/shop/.cursor/plans',
  ]);
  const hosts = { claude: { included: false }, codex: { included: true } };
  expect(watched({ hosts, plansEnabled: false })).toEqual(['/h/.codex/memories']);
});
