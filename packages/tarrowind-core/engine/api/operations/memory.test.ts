/*
 * Checks how native memory is sent in batches and what of a transcript may leave the machine. Both
 * suites run a real client against a recording service and judge by the requests it received as
 * well as by the result. The first controls when each batch is answered, to show that the outcome
 * follows the order of the batches and not of the replies. The second builds a bound workspace in
 * a temporary folder; there the edition is asked first, so the transcript, if sent, is the second
 * request.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { describe, expect, test } from 'vitest';
import { type Answer, recordingService, reply } from '../testing/recording-service.ts';
import type { MemoryIngest } from './memory-ingest.ts';

describe('ingesting 65 files of native memory', () => {
  // Three full batches of 20 make the first wave and the last 5 files the second. Each file is
  // named by its position, from which the service works out the batch.
  const satellites = Array.from({ length: 65 }, (_, n) => ({ name: `${n}`, content: '' }));
  // "unsent" has no file among those sent, and "64" is also the last one. The expected names
  // therefore start with these two and go on from 0 to 63, with "64" not repeated.
  const ingest = { memory_index_md: 'index', satellites, satellite_files: ['unsent', '64'], cwd: '/work' };

  /** Holds the first wave until all of it has arrived, then answers it from the last batch to the first. */
  async function service(answerOf: (batch: number) => Answer) {
    const batches: MemoryIngest[] = [];
    const held: (() => void)[] = [];
    const { client } = await recordingService((response, request) => {
      const body = request.body as MemoryIngest;
      // The batch whose first file is "40" is number 2.
      const batch = Number(body.satellites[0]!.name) / 20;
      // Filed by number rather than by arrival, so the checks don't depend on which request comes
      // first.
      batches[batch] = body;
      held[batch] = () => answerOf(batch)(response, request);
      // Batch 3 is answered at once. The first three wait for each other, so a client that sent
      // fewer at a time would hang here and fail the test by timeout.
      if (batch > 2) held[batch]();
      else if (Object.keys(held).length === 3) for (const answer of held.toReversed()) answer();
    });
    return { batches, api: client() };
  }

  test('sends four batches and sums their replies in order', async () => {
    // Batch 0 has an empty run id, so the first usable one is that of batch 1. The entries add up
    // as 0 + 1 + 2 + 3 = 6, and "many" is no number and counts as 0.
    const { api, batches } = await service((n) =>
      reply(200, { run_id: n ? `run ${n}` : '', proposal_ids: [`${n}`], entries_parsed: n, proposals_built: 'many' }),
    );
    expect(await api.ingestNativeMemory(ingest)).toMatchObject({
      run_id: 'run 1',
      proposal_ids: ['0', '1', '2', '3'],
      entries_parsed: 6,
      proposals_built: 0,
    });
    const later = '# Native memory satellite batch\n';
    expect(batches.map((batch) => batch.memory_index_md)).toEqual(['index', later, later, later]);
    expect(batches.flatMap((batch) => batch.satellites)).toEqual(satellites);
    const names = ['unsent', '64', ...satellites.slice(0, 64).map(({ name }) => name)];
    expect(batches[3]).toMatchObject({ satellite_files: names, cwd: '/work' });
  });

  test('stops after a wave with a skipped batch', async () => {
    // Batch 1 is skipped without a reason, which gives the default one. Three recorded batches
    // show that its wave was finished and the fourth never sent.
    const { api, batches } = await service((n) => reply(200, { skipped: n === 1 }));
    expect(await api.ingestNativeMemory(ingest)).toMatchObject({ skipped: true, reason: 'skipped', run_id: null });
    expect(batches).toHaveLength(3);
  });

  test('fails as the first failed batch did', async () => {
    // The replies are 200, 401 and 402, and 402 is answered first. That 401 is expected
    // nonetheless shows that the order of batches decides.
    const { api, batches } = await service((n) => reply(n ? 400 + n : 200));
    await expect(api.ingestNativeMemory(ingest)).rejects.toMatchObject({ status: 401 });
    expect(batches).toHaveLength(3);
  });
});

describe("a session's transcript", () => {
  // Gives both the outcome and the transcript that reached the service, undefined if none did.
  async function scribe(active: boolean, transcript: string, prepare = writeExclusions) {
    const root = temporaryFolder();
    // Comes before `prepare`, which writes into `.vextal` without creating it.
    await writeWorkspaceBinding(root, { account_id: 'own' });
    await prepare(join(root, '.vextal', 'feryl-exclude'));
    // The session runs in a subfolder, so the exclusions have to be found from the workspace's
    // root.
    const cwd = join(root, 'src');
    await mkdir(cwd);
    const { client, requests } = await recordingService(
      reply(200, { feryl: { active } }),
      reply(200, { run_id: 'run' }),
    );
    // An error becomes the result instead of ending the test, so that what was sent can still be
    // checked.
    const result = await client()
      .scribeSession({ cwd, transcript })
      .catch((error) => error);
    return { result, sent: (requests[1]?.body as { transcript: string } | undefined)?.transcript };
  }

  // Windows line ends, a comment, an empty line and blanks around the pattern: only `payroll/`
  // should be left of it. Being a default parameter, this is read when `scribe` is called, by
  // which time it is set.
  const writeExclusions = (path: string) => writeFile(path, '# notes\r\n\r\n  payroll/ \r\n');

  test('leaves unchanged outside the edition', async () => {
    // The text has both an excluded path and a secret, so it would be held back or changed if the
    // edition were active.
    expect(await scribe(false, '.env secret=1')).toEqual({ result: { run_id: 'run' }, sent: '.env secret=1' });
  });

  test('leaves scrubbed and cut on the edition', async () => {
    const { sent } = await scribe(true, `# notes secret=1 ${'x'.repeat(6000)}`);
    // The beginning is 25 characters, so 5475 times "x" follow. The secret grows by 8 characters
    // when replaced, so cutting before scrubbing would give 5508. "# notes" also stands in the
    // exclusions, but as a comment, and so holds nothing back.
    expect(sent).toBe('# notes secret=[removed] '.padEnd(5500, 'x'));
  });

  // `payroll/` is excluded by the workspace's file. `.env.local` is not listed there, so it has to
  // be held back without it.
  test.each(['cat .env.local', 'open payroll/may.csv'])('stays here when it says %j', async (transcript) => {
    expect(await scribe(true, transcript)).toMatchObject({ result: { run_id: '', proposal_ids: [] }, sent: undefined });
  });

  test('stays here when the exclusions cannot be read', async () => {
    // A folder in the file's place makes reading fail with EISDIR. The error must come through
    // with nothing sent, rather than count as having no exclusions.
    expect(await scribe(true, 'hello', (path) => mkdir(path))).toMatchObject({
      result: { code: 'EISDIR' },
      sent: undefined,
    });
  });
});
