import { mkdirSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { pretendWindow } from '../../testing/pretend-window.ts';
import { startShell } from '../../testing/start-shell.ts';

/**
 * Expected where a refusal has no sentence of its own, as with status 400 below.
 */
const FALLBACK = 'Tarrowind couldn’t load or update this project. Try again.';

/** Signed in, in a home and with folders whose names would each give a reason, if names counted. */
async function managerAmongNames() {
  // Paths below this folder carry all three words, so a lookup that searched a message for them
  // would settle on the wrong sentence.
  const home = join(temporaryFolder(), 'network lock catalog');
  mkdirSync(home);
  process.env.HOME = home;
  const { shell, engine, standIn } = await startShell();
  const send = pretendWindow(shell, 'manager');
  const { accountId, projects } = standIn.demo;
  // Gives undefined when nothing was refused, which is how the link to `network` shows below that
  // it worked.
  const read = async (member: string, ...args: unknown[]) => {
    const { refused } = (await send(member, ...args)) as { refused?: string };
    return refused && TarrowindCopy.error(refused, { fallback: FALLBACK });
  };
  const link = (folder: string) => read('linkProject', folder, accountId, projects[0].id);
  // Reads the refusal of the confirmation and not that of the discovery, so a folder that fails in
  // the discovery has to be asked for directly, as `gone` is below.
  const addSource = async (folder: string) => {
    const { planId } = (await send('discoverLocalSources', folder)) as { planId: string };
    return read('confirmLocalSources', { planId, accountId, projectId: projects[0].id });
  };
  return { home, engine, standIn, accountId, send, read, link, addSource };
}

test('why a folder is refused reaches the person, whatever it is called', async () => {
  const { home, read, link, addSource } = await managerAmongNames();
  // Each folder brings its own cause: a `.git` file that names no repository, a plain file at
  // `.vextal` that blocks the link, and two ordinary folders for the later steps.
  writeFiles(home, { 'project name/.git': 'nonsense', 'lock/.vextal': '', 'catalog/a.ts': '', 'network/a.ts': '' });
  const at = (name: string) => join(home, name);

  expect(await link(at('project name'))).toBe(projectFailures.gitUnreadable);
  expect(await link(at('gone'))).toBe(projectFailures.folderGone);
  expect(await link(at('lock'))).toBe(projectFailures.linkFileBlocked);
  expect(await link(home)).toBe(projectFailures.folderTooBroad);
  expect(await addSource(dirname(home))).toBe(projectFailures.folderTooBroad);
  expect(await read('discoverLocalSources', at('gone'))).toBe(projectFailures.folderGone);
  expect(await read('unlinkProject', at('gone'))).toBe(projectFailures.linkedFolderGone);

  for (const [code, sentence] of [
    ['EROFS', appFailures.notPermitted],
    ['ENOSPC', appFailures.diskFull],
  ] as const) {
    // Fails effects on paths under `catalog` and lets others through. The message repeats the path
    // with its misleading words, so the sentence can come right only by way of `code`.
    watchEffects(({ path }) => {
      if (path.startsWith(at('catalog'))) throw Object.assign(new Error(`${code}: ${path}`), { code });
    });
    expect(await link(at('catalog'))).toBe(sentence);
    expect(await addSource(at('catalog'))).toBe(sentence);
  }
  // Ends the pretended disk failures, since `catalog` is asked about once more below.
  watchEffects();

  // This link has to succeed first: `network/lock` then has one by inheritance but none of its own
  // to end.
  expect(await link(at('network'))).toBeUndefined();
  mkdirSync(at('network/lock'));
  expect(await read('unlinkProject', at('network/lock'))).toBe(projectFailures.linkInherited);
  expect(await read('unlinkProject', at('catalog'))).toBe(projectFailures.noLinkOfItsOwn);
  expect(await read('forgetMissingProject', at('network'))).toBe(projectFailures.folderStillThere);
  expect(await read('forgetMissingProject', at('gone'))).toBe(projectFailures.alreadyForgotten);
});

test('what the service refuses is told by its meaning, never by its words', async () => {
  const { home, engine, standIn, accountId, send, read, link, addSource } = await managerAmongNames();
  const create = () => read('createSetupProject', accountId, 'Lighthouse');
  const folder = join(home, 'lock');
  mkdirSync(folder);

  await standIn.update('accounts', accountId, { private_until: 'infinity' });
  expect([await create(), await addSource(folder)]).toEqual([memoryFailures.paused, memoryFailures.paused]);
  // Lifts the pause before the loop, so that the sentences there follow from the status.
  await standIn.update('accounts', accountId, { private_until: null });
  for (const [status, sentence] of [
    [401, appFailures.signInEnded],
    [403, appFailures.notPermitted],
    [400, FALLBACK],
  ] as const) {
    // The body is the same in each round, so the status alone tells the cases apart; 400 has no
    // sentence and ends in the fallback.
    await standIn.fault({ path: '/me', status, body: { error: 'network lock' } });
    expect([await create(), await link(folder)]).toEqual([sentence, sentence]);
    // The catalog is answered even when it can't be read, with the failure in a field, and that
    // must lead to the same sentence as a refusal.
    const { catalogError } = (await send('getProjectCatalog')) as { catalogError: string };
    expect(TarrowindCopy.error(catalogError, { fallback: FALLBACK })).toBe(sentence);
    await standIn.clearFaults();
  }

  await engine.account.signOut();
  expect(await link(folder)).toBe(projectFailures.signedOut);
  expect(await addSource(folder)).toBe(projectFailures.sourcesSignedOut);
});

test('whoever is signed in is not asked to sign in, only because an outage keeps the sign-in from being renewed', async () => {
  const { home, standIn, accountId, send, read, link, addSource } = await managerAmongNames();
  const folder = join(home, 'lock');
  mkdirSync(folder);
  const all = async () => {
    const { catalogError } = (await send('getProjectCatalog')) as { catalogError: string };
    return [
      catalogError,
      await read('createSetupProject', accountId, 'Pier'),
      await link(folder),
      await addSource(folder),
    ];
  };
  // An expired sign-in has to be renewed before the service can be asked, which brings the fault
  // at the token address into play.
  await standIn.signIn({ expired: true });
  await standIn.fault({ path: '/oauth/token', status: 503 });
  expect(await all()).toEqual(Array(4).fill(appFailures.outage));

  await standIn.clearFaults();
  // In OAuth, `invalid_grant` says that the grant itself no longer holds, so here, unlike with the
  // 503, signing in again is the right advice.
  await standIn.fault({ path: '/oauth/token', status: 403, body: { error: 'invalid_grant' } });
  // The host that has just failed is left alone, but only with that sign-in.
  await standIn.signIn({ expired: true });
  const { signedOut, sourcesSignedOut } = projectFailures;
  expect(await all()).toEqual([signedOut, signedOut, signedOut, sourcesSignedOut]);
});

test('the page shows a refusal of phone access as it comes, so that is always a sentence', async () => {
  const { home, send } = await managerAmongNames();
  writeFiles(home, { 'lock/a.ts': '', 'network/a.ts': '' });
  // A link to itself can't be resolved, a cause without a sentence of its own, so the general one
  // is expected.
  symlinkSync('loop', join(home, 'loop'));
  // Skips the copy lookup of the other tests, because the page shows this refusal unchanged.
  const refusal = async (name: string) => send('setRemoteControlWorkspace', join(home, name), true);
  expect(await refusal('gone')).toEqual({ refused: projectFailures.folderGone });
  expect(await refusal('lock')).toEqual({ refused: projectFailures.phoneNeedsLink });
  expect(await refusal('loop')).toEqual({ refused: 'Tarrowind couldn’t finish this action. Try again.' });
});
