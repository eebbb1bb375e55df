import { rmSync } from 'node:fs';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { classifyApiFailure } from '../api/errors.ts';
import { createAccountApiClient, resolveApiBaseUrl } from './account-clients.ts';
import { accountConfigPath, readAccountConfig, writeAccountConfig } from './account-config.ts';
import { openApiContext, requireApiContext } from './api-context.ts';
import { publishSignIn } from './sign-in/account-setup.ts';
import { madeUpSignIn } from './testing/made-up-sign-in.ts';
import { writeTokenFile } from './token-file.ts';

/**
 * Signed in by writing the files directly, for tests that need no running service.
 */
const ada = madeUpSignIn('ada');

test("a bound folder acts for its binding's account and project, an unbound one for the configuration's", async () => {
  const standIn = await startStandIn();
  // A project is set here so that the bound context's null project can be told from one inherited
  // from the configuration.
  const saved = { ...(await standIn.signIn()).config, project_id: 'default project' };
  await writeAccountConfig(saved);
  const cwd = temporaryFolder();
  expect(await openApiContext({ cwd })).toMatchObject({ config: saved, workspaceBound: false, workspaceRoot: null });

  const team = await standIn.seed('accounts', { name: 'Team' });
  // The null project is deliberate: it must reach the context as null instead of falling back to
  // the configuration's default.
  await writeWorkspaceBinding(cwd, { account_id: team.id, project_id: null, account_name: 'Team' });
  const context = await openApiContext({ cwd });
  await context!.api.listProjects();

  expect(context).toMatchObject({
    config: { account_id: team.id, project_id: null },
    workspaceBound: true,
    workspaceRoot: cwd,
    workspaceAccountName: 'Team',
  });
  // Shows that the binding's account is what is sent, not just what the context reports.
  expect((await standIn.requests())[0]?.headers['vextal-account-id']).toBe(team.id);
  // Opening a bound folder must leave the shared configuration as it was.
  expect(await readAccountConfig()).toEqual(saved);
});

test('after a refusal no call leaves the machine, until a binding is written', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  const team = await standIn.seed('accounts', { name: 'Team' });
  // With no members left, the service refuses the signed-in user for this account.
  await standIn.update('accounts', team.id, { members: {} });
  const cwd = temporaryFolder();
  await writeWorkspaceBinding(cwd, { account_id: team.id });
  // Opens a new context for each call, so a refusal has to be remembered outside the client.
  const listProjects = async () => (await openApiContext({ cwd }))!.api.listProjects();

  await expect(listProjects()).rejects.toMatchObject({ status: 403, code: 'not_member' });
  // Membership is back, so the next failure can come only from the remembered refusal.
  await standIn.update('accounts', team.id, { members: team.members });
  await expect(listProjects()).rejects.toThrow('recently refused');
  // The one request is the refused call. The second attempt failed without sending anything.
  expect(await standIn.requests()).toHaveLength(1);

  // The binding has the same content as before: writing it again is what lifts the refusal.
  await writeWorkspaceBinding(cwd, { account_id: team.id });
  expect(await listProjects()).toEqual([]);
});

test("the session's mode reaches the client", async () => {
  await publishSignIn(ada.config, ada.token);
  // Set before the context is opened, which is where the mode is read into it.
  process.env.VEXTAL_PRIVATE = 'read-only';
  const context = await openApiContext({ cwd: temporaryFolder() });
  expect(context).toMatchObject({ privateSession: false, readOnlySession: true });
  await expect(context!.api.request('POST', '/memory/remember', {})).rejects.toMatchObject({ code: 'read_only_mode' });
});

test('there is no context, and an earlier client sends nothing, unless both files name the same user', async () => {
  await publishSignIn(ada.config, ada.token);
  // Both clients are made while the two files still agree, one through a context and one directly.
  const clients = [(await openApiContext())!.api, await createAccountApiClient('team')];

  // Only the token file changes, so the configuration still names the first user.
  await writeTokenFile(madeUpSignIn('bob').token);
  expect(await openApiContext()).toBeNull();
  for (const api of clients) await expect(api.me()).rejects.toThrow('does not match the saved token');

  // A blank user id counts as not filled in, so the configuration names nobody.
  await publishSignIn({ ...ada.config, user_id: ' ' }, ada.token);
  expect(await openApiContext()).toBeNull();
  rmSync(accountConfigPath());
  // The same client failed above over the token. Now it reports the missing configuration, because
  // it reads the file anew for each request.
  await expect(clients[1]!.me()).rejects.toThrow('Vextal account identity is not configured.');
});

// Both cases must end alike: an unreachable host and a 503 from the sign-in host are outages, not
// the end of the sign-in.
test.each([
  ['there is no network', (standIn: StandIn) => standIn.stop()],
  ['the sign-in host fails', (standIn: StandIn) => standIn.fault({ path: '/oauth/token', status: 503 })],
])('a token that expired while %s leaves the context, whose requests show the outage', async (_, disturb) => {
  const standIn = await startStandIn();
  await standIn.signIn({ expired: true });
  await disturb(standIn);
  // The context opens although the token has expired and can't be renewed. The failure comes with
  // the first request.
  const { api } = (await openApiContext())!;
  const failure = await api.me().catch((error) => error);
  expect([sentenceOf(failure), classifyApiFailure(failure)?.kind]).toEqual([appFailures.outage, 'network']);
  // Unlike openApiContext, this one rejects when the token can't be refreshed.
  await expect(requireApiContext(projectFailures.signedOut)).rejects.toThrow('access token refresh failed');
});

test("the base address is the environment's, else the configuration's, else the built-in one", async () => {
  // A blank value is trimmed to nothing and so counts as unset. With no configuration written
  // either, the built-in address is left.
  process.env.VEXTAL_API_URL = ' ';
  expect(await resolveApiBaseUrl()).toBe('https://api.vextal.example/api/v1');
  // The variable is still blank, so the configuration's address wins, without its outer spaces.
  await writeAccountConfig({ ...ada.config, api_url: ' https://own.example/api ' });
  expect(await resolveApiBaseUrl()).toBe('https://own.example/api');
  // Now both are set, and the environment goes first.
  process.env.VEXTAL_API_URL = 'https://test.example ';
  expect(await resolveApiBaseUrl()).toBe('https://test.example');
});
