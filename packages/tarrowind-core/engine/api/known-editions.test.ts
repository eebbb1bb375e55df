/*
 * Checks what is remembered on disk about each account's edition. Replies to `ferylStatus` are the
 * only source of news, and `knownEdition` reads the result back without a request.
 */
import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { knownEdition } from './known-editions.ts';
import { recordingService, reply } from './testing/recording-service.ts';

const edition = { enrolled: true, active: true, project_id: 'p' };
/**
 * A function, because the path depends on `HOME`, which the last test changes.
 */
const file = () => userConfigPath('known-editions.json');
const told = (status: object) => reply(200, { feryl: status });

test('the last word on an account holds for it alone until the next, and only news is written', async () => {
  // One reply for each `ferylStatus` call below, in order. The two with `writes` differ only in
  // that member, which isn't kept, so the second is no news.
  const { client } = await recordingService(
    reply(404),
    told({ enrolled: false, active: false, project_id: null }),
    told({ ...edition, writes: 1 }),
    told({ ...edition, writes: 2 }),
    reply(503),
    told(edition),
    reply(404),
  );
  const api = client();
  await api.ferylStatus();
  await api.ferylStatus();
  expect(existsSync(file()), 'an ordinary account leaves a file').toBe(false);

  await api.ferylStatus();
  const { ino } = statSync(file());
  await api.ferylStatus();
  await expect(api.ferylStatus()).rejects.toThrow('503');
  expect([await knownEdition('own'), await knownEdition('other')]).toEqual([edition, undefined]);
  // A file replaced by a new one would have another inode.
  expect(statSync(file()).ino).toBe(ino);

  await api.ferylStatus('other');
  await api.ferylStatus();
  // The final 404 makes `own` forgotten and leaves `other` untouched.
  expect([await knownEdition('own'), await knownEdition('other')]).toEqual([undefined, edition]);
});

test('neither a damaged file nor one that cannot be written keeps anybody from the answer', async () => {
  const { client } = await recordingService(told(edition));
  writeFiles(userConfigPath(), { 'known-editions.json': '{"own":' });
  expect(await knownEdition('own')).toBeUndefined();
  expect(await client().ferylStatus()).toEqual(edition);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual({ own: edition });

  process.env.HOME = userConfigPath('another-home');
  // A folder in the file's place makes writing fail.
  mkdirSync(file(), { recursive: true });
  expect(await client().ferylStatus()).toEqual(edition);
});
