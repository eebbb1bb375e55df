import { readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { END_MARKER, START_MARKER } from '@tarrowind/shared/memory-section/managed-section.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { link, linkedSource, scanToRest, startCoordinator } from '../testing/linked-source.ts';
import { readEligibleDocument } from './eligible-document.ts';

const NOTHING = { synced: [], unchanged: [], missing: [], failed: [] };

/**
 * `private.md` is offered like the others but selected by no test, so its text can be searched for
 * in what was sent.
 */
async function scannedSource() {
  const linked = await linkedSource({ 'a.md': 'A', 'docs/b.md': 'B', 'private.md': 'Not chosen' });
  await scanToRest(linked.coordinator, linked.sourceId);
  // Sorted by title, so that a test can take the first entry for `a.md`.
  const atService = async () =>
    (await linked.standIn.read('documents', { source: 'sync' })).toSorted((a, b) => a.title.localeCompare(b.title));
  const select = (...paths: string[]) => linked.coordinator.setDocumentSelection(linked.sourceId, paths);
  return { ...linked, atService, select };
}

test('chosen documents follow each scan, but a change at the service stands, also after linking again', async () => {
  const { standIn, coordinator, sourceId, root, atService, select } = await scannedSource();
  // `a.md` is passed twice but listed once, as the paths become a set.
  expect(await select('a.md', 'docs/b.md', 'a.md')).toEqual({ ...NOTHING, synced: ['a.md', 'docs/b.md'] });
  const [a] = await atService();
  // The service now has version 2 where the last sync recorded 1. That alone makes `a.md` a
  // conflict, while `docs/b.md` still matches its record and may be written.
  await standIn.update('documents', a!.id, { body: 'Theirs', version_number: 2 });
  writeFiles(root, { 'a.md': 'Ours', 'docs/b.md': 'B2' });

  // The recorded versions must outlive this. Without them `a.md` would count as never sent, and be
  // written without a comparison.
  await link(coordinator, root);
  expect((await scanToRest(coordinator, sourceId)).message).toBe(
    'Local scan completed; 1 selected knowledge file need review',
  );
  expect(await atService()).toMatchObject([
    { body: 'Theirs' },
    { path: `local-sources/${sourceId}/docs/b.md`, body: 'B2', version_number: 2 },
  ]);
  expect(JSON.stringify(await standIn.requests())).not.toContain('Not chosen');
});

test('a document that was changed at the service syncs again once both texts are the same', async () => {
  const { standIn, coordinator, sourceId, root, atService, select } = await scannedSource();
  await select('a.md');
  const [a] = await atService();
  await standIn.update('documents', a!.id, { body: 'One\nTheirs', version_number: 2 });
  expect(await select('a.md')).toMatchObject({ failed: ['a.md'] });
  expect((await scanToRest(coordinator, sourceId)).message).toContain('need review');

  // As an editor on Windows saves what was copied from the service.
  writeFiles(root, { 'a.md': 'One\r\nTheirs\r\n' });
  // Line ends are made equal and the end is trimmed before comparing, so both sides read
  // `One\nTheirs`. The sync then records version 2 as its own starting point.
  expect(await select('a.md')).toMatchObject({ unchanged: ['a.md'] });
  expect(coordinator.status(sourceId)[0]?.message).toBe('Local scan completed');
  writeFiles(root, { 'a.md': 'One\r\nOurs\r\n' });
  expect(await select('a.md')).toMatchObject({ synced: ['a.md'] });
  // Written over version 2, which the step before took over, and into the same document, not a new
  // one.
  expect(await atService()).toMatchObject([{ id: a!.id, body: 'One\r\nOurs\r\n', version_number: 3 }]);
});

test('two requests at once write a document once, and a path that was not offered changes nothing', async () => {
  const { coordinator, atService, select } = await scannedSource();
  // Selections of one source take turns. The second starts after the first has recorded its write,
  // and finds the same text at the service.
  expect(await Promise.all([select('a.md'), select('a.md')])).toMatchObject([
    { synced: ['a.md'] },
    { unchanged: ['a.md'] },
  ]);
  // Paths are checked before any flag changes, so the refused request leaves `a.md` selected.
  await expect(select('../a.md')).rejects.toThrow('Document is not in the latest local preview: ../a.md');
  expect([(await atService()).length, coordinator.list()[0]?.consent['a.md']?.selected]).toEqual([1, true]);
  // An empty selection clears every flag but syncs nothing, hence four empty lists.
  expect(await select()).toEqual(NOTHING);
  expect(coordinator.list()[0]?.documents.filter(({ selected }) => selected)).toEqual([]);
});

test('a key in the heading or the text of a document stays here, and its next sync finds it unchanged', async () => {
  const { standIn, coordinator, sourceId, root, atService, select } = await scannedSource();
  const key = `AKIA${'Q7'.repeat(8)}`;
  writeFiles(root, { 'a.md': `# ${'x'.repeat(105)} ${key}\n\nDeploy with ${key}.` });
  await scanToRest(coordinator, sourceId);
  // The key is cut out before texts are compared. Were the raw file compared with the redacted
  // copy, the second sync would see a difference each time.
  expect([await select('a.md'), await select('a.md')]).toMatchObject([{ synced: ['a.md'] }, { unchanged: ['a.md'] }]);
  expect(await atService()).toMatchObject([
    { body: expect.stringMatching(/Deploy with \[REDACTED-aws-access-key-id]\.$/) },
  ]);
  // The first eight characters are enough to search for, so a key cut short in a title would be
  // found too.
  expect(JSON.stringify(await standIn.requests())).not.toContain(key.slice(0, 8));
});

test('shared memories in a chosen document stay here, and the next scan takes them out of what was sent before', async () => {
  const section = (note: string) => `${START_MARKER}\n### Notes\n- ${note} (id a1)\n${END_MARKER}\n`;
  const files = {
    'AGENTS.md': `Use tabs.\n\n${section('My salary')}`,
    'CLAUDE.md': 'Test first.',
    'web/AGENTS.md': section('b'),
    'web/package.json': '{}',
  };
  const { standIn, coordinator, sourceId, root } = await linkedSource(files);
  await scanToRest(coordinator, sourceId);
  const offered = coordinator.list()[0]!.documents.toSorted((a, b) => a.path.localeCompare(b.path));
  // The size counts what is left without the section: `Use tabs.` and its line end make 10.
  // `web/AGENTS.md` holds nothing but a section, and is not offered.
  expect(offered.map(({ path, size, preview }) => [path, size, preview])).toEqual([
    ['AGENTS.md', 10, 'Use tabs.'],
    ['CLAUDE.md', 11, 'Test first.'],
  ]);
  const paths = ['AGENTS.md', 'CLAUDE.md'];
  await coordinator.setDocumentSelection(sourceId, paths);
  const atService = () => standIn.read('documents', { source: 'sync' });
  expect((await atService()).map(({ body }) => body)).toEqual(['Use tabs.\n', 'Test first.']);
  // On another branch a person may have none, and the memory sync then makes one.
  writeFiles(root, { 'AGENTS.md': `Use tabs.\n\n${section('Another')}`, 'CLAUDE.md': section('b') });
  // In `AGENTS.md` only the section changed, which is not compared. `CLAUDE.md` has nothing
  // besides one, so it counts as missing.
  expect(await coordinator.setDocumentSelection(sourceId, paths)).toEqual({
    ...NOTHING,
    unchanged: ['AGENTS.md'],
    missing: ['CLAUDE.md'],
  });

  // As an earlier version left them.
  await coordinator.stop();
  const state = userConfigPath('local-sources.json');
  // Text and hash are changed together and the version stays 1, so the sync takes the old text for
  // its own write and may replace it. With the hash left alone it would report a conflict.
  for (const { id, body } of await atService()) {
    const sent = `${body}\n\n${section('My salary')}`;
    await standIn.update('documents', id, { body: sent, version_number: 1 });
    writeFileSync(state, readFileSync(state, 'utf8').replace(sha256Hex(body), sha256Hex(sent)));
  }
  await scanToRest(await startCoordinator(), sourceId);
  // `CLAUDE.md` counts as missing here, yet its copy is cleaned too: the new text is then made
  // from the service's own, less the section.
  expect((await atService()).map(({ body }) => body.trim())).toEqual(['Use tabs.', 'Test first.']);
});

test('private and read-only mode refuse the sync as a whole: no file needs review for that', async () => {
  const { standIn, atService, select } = await scannedSource();
  await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity', private_level: 'read_only' });
  // The refusal has to reject the whole selection both times, not put `a.md` among the failed.
  for (const _toldOrKnown of [1, 2])
    await expect(select('a.md')).rejects.toHaveProperty('sentence', memoryFailures.readOnly);
  await standIn.update('accounts', standIn.demo.accountId, { private_until: null });
  expect(await atService()).toEqual([]);
});

test('a synced document that is gone stays listed; one never synced does not', async () => {
  const { standIn, coordinator, sourceId, root, select } = await scannedSource();
  await select('a.md');
  for (const path of ['a.md', 'docs/b.md']) rmSync(join(root, path));
  // With the file gone, a failing answer about its copy must not turn `missing` into `failed`.
  // `docs/b.md` has no copy to ask about.
  await standIn.fault({ method: 'GET', path: '/documents/*', status: 500 });
  expect((await select('a.md', 'docs/b.md')).missing).toEqual(['a.md', 'docs/b.md']);
  await scanToRest(coordinator, sourceId);
  // The array must match in length, so this also shows that `docs/b.md` is gone from the list.
  expect(coordinator.list()[0]?.documents).toMatchObject([
    { path: 'private.md' },
    { path: 'a.md', size: 0, selected: true, missing: true },
  ]);
});

// Each row meets another check, in the order the reader makes them, save that `link.md` and
// `large.md` share one and its message. Backslashes split a path as slashes do, so `..` is found
// in the second row on any system.
test.each([
  ['Contract.md', 'not eligible'],
  ['docs\\..\\a.md', 'not eligible'],
  ['link.md', 'regular, non-symlink'],
  ['large.md', 'within the size limit'],
  ['docs/secret.md', 'resolves outside'],
  ['binary.md', 'not a supported UTF-8'],
  ['latin.md', 'not valid'],
])('%s never leaves the computer', async (path, reason) => {
  const [root, outside] = [temporaryFolder(), temporaryFolder()];
  // One byte over the limit of 51,200. `Contract.md` does exist, so it is refused for its name
  // alone.
  writeFiles(root, { 'Contract.md': 'x', 'large.md': 'x'.repeat(51_201), 'binary.md': 'a\0' });
  writeFiles(outside, { 'secret.md': 'x' });
  // In Latin-1 this is the single byte E9, which is no complete character in UTF-8, so the strict
  // decoder throws.
  writeFileSync(join(root, 'latin.md'), 'é', 'latin1');
  symlinkSync('Contract.md', join(root, 'link.md'));
  // The file behind this link is a regular one and passes that check; only its resolved path shows
  // that it lies outside.
  symlinkSync(outside, join(root, 'docs'));
  await expect(readEligibleDocument(root, path)).rejects.toThrow(reason);
});
