/*
 * Checks that an environment made for another home drops settings that point to the person's own
 * places and keeps unrelated ones.
 */
import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { environmentWithHome } from './home-environment.ts';

test("no setting of the person's leads a trial back to their own sign-in, files or running app", () => {
  const names = [
    'XDG_CONFIG_HOME',
    'VEXTAL_TOKEN_FILE',
    'VEXTAL_RESOLVE_RUN_DIR',
    'VEXTAL_TARROWIND_SOCKET',
    'CODEX_HOME',
  ];
  const env = { ...Object.fromEntries(names.map((name) => [name, '/own'])), VEXTAL_DEBUG: '1' };
  const trial = environmentWithHome(env, '/trial');
  expect(Object.values(trial)).not.toContain('/own');
  expect(trial).toMatchObject({ HOME: '/trial', VEXTAL_DEBUG: '1' });
  // With the person's real home nothing is redirected, so their own settings have to come through
  // unchanged.
  expect(environmentWithHome(env, homedir())).toEqual(env);
});
