import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';
import { allPlays } from '@tarrowind/stand-ins/models/plays/all-plays.ts';
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import { PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { startModelAgent } from '../../../testing/start-model-agent.ts';

const KEY = 'zebra-striped-0123456789';
const PHRASE = 'purple armadillo';

const holding = (files: Record<string, string>, text: string) =>
  Object.keys(files).filter((path) => files[path]!.includes(text));

test.each(PROTOCOLS)('over %s a key goes into the header of its own address only', async (protocol) => {
  const elsewhere = await startModels();
  const plays: Record<string, Play> = {
    ...allPlays,
    'leads-away': () => ({ fault: { redirect: `${elsewhere.url}/v1/chat/completions` } }),
  };
  const agent = await startModelAgent({ server: { key: KEY, plays } });
  const { models, standIn } = agent;
  const tried = ['says-hello', 'leads-away', 'redirects', 'rejects-the-key', 'reports-an-error', 'sends-garbage'];
  const selections = [];
  for (const play of tried) selections.push(await agent.selection(play, { protocol }));
  // The server quotes a wrong key.
  const endpointId = await agent.connect(models.endpoint(protocol), `${KEY}-wrong`);
  selections.push({ endpointId, model: models.model('says-hello', protocol, { endpointId }) });
  const shown = [];
  for (const selection of selections) shown.push(await agent.ended(await agent.startRun({ models: [selection] })));

  // Six plays and the wrong key make seven runs: the first completes and the other six need
  // attention.
  expect(shown.map(({ state }) => state)).toEqual(['completed', ...Array(6).fill('needs_attention')]);
  expect(JSON.stringify(models.requests[0]!.headers)).toContain(KEY);
  expect(elsewhere.requests).toEqual([]);
  const sent = models.requests.map(({ path, query, text }) => [path, query, text]);
  // Headers are left out of `sent`, as the key belongs there. The wrong key begins with KEY, so a
  // quoted copy of it would be found here too.
  expect(JSON.stringify([shown, sent, agent.log.lines, await standIn.requests()])).not.toContain(KEY);
  expect(holding(readFiles(homedir()), KEY)).toEqual([]);
});

test('neither task nor answer can be read on the disk, in the log or at the service', async () => {
  const agent = await startModelAgent();
  const task = `tool: vextal_search {"query":"${PHRASE}"}\nsay: A ${PHRASE}.`;
  const status = await agent.ended(await agent.startTask(await agent.agentPlaying(), task));
  expect(status).toMatchObject({ state: 'completed', text: expect.stringContaining(PHRASE) });

  expect(holding(readFiles(homedir()), PHRASE)).toEqual([]);
  // One word of the phrase is looked for, so that a part of it is found as well.
  expect(JSON.stringify([agent.log.lines, await agent.standIn.requests()])).not.toContain('armadillo');
  if (process.platform === 'win32') return;
  const entries = Object.values(pictureOf(join(homedir(), '.config', 'vextal', 'native-agent')));
  // The set folds equal entries together, so a single folder or file with other permissions adds a
  // member and fails the test.
  expect(new Set(entries.map((entry) => entry.split(' ', 2).join(' ')))).toEqual(new Set(['folder 700', 'file 600']));
});
