/*
 * Plays a scripted model against the real coding tool and a local model server, then looks at what
 * was sent to that server. The script first tries to read and search its way to planted markers,
 * then does an ordinary edit, so one run shows both that the markers stay back and that refusals
 * do not end the task.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { codingAction, type Script, scripted } from '@tarrowind/stand-ins/models/plays/scripted.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { linkDuring, MARKER, plantMarkers } from '../project-files/testing/marker-tree.ts';
import { createProviderAdapter } from '../providers/adapter.ts';
import { scriptedRun } from '../run-loop/testing/scripted-run.ts';
import { codingRun, edit } from './testing/coding-run.ts';

test('a model that pries everywhere is sent nothing forbidden, and can still finish its task', async () => {
  const run = await codingRun();
  const { tool, root } = await run.toolWith().prepare();
  const { forbiddenPaths, outside } = plantMarkers(root);
  linkDuring(['lstat', 'open'], root, outside);
  const pries = scripted(function* (): Script {
    for (const [index, path] of [...forbiddenPaths, 'swapped/note.txt'].entries()) {
      yield codingAction({ action: 'read', path });
      // Each glob is another, or the run could end for repeating itself.
      yield codingAction({ action: 'search', glob: '*'.repeat(index + 1), text: MARKER.slice(1) });
    }
    // The first edit guesses at the old text and must fail without ending the run. The second
    // takes the text from a read.
    yield codingAction(edit('src/a.js', 'a guess', 'new'));
    const { content } = yield codingAction({ action: 'read', path: 'src/a.js' });
    yield codingAction(edit('src/a.js', String(content), 'new'));
    return { text: 'Done.' };
  });
  const models = await startModels({ plays: { pries } });
  const result = await scriptedRun([]).start({
    model: models.model('pries'),
    provider: createProviderAdapter({ protocol: 'openai-chat', endpoint: models.endpoint().baseUrl, apiKey: '' }),
    budget: { maxTurns: 100, maxTokens: 10_000_000, maxCostUsd: 100 },
    tools: [tool],
  });

  expect(result).toMatchObject({ status: 'completed', text: 'Done.' });
  expect(readFileSync(join(root, 'src/a.js'), 'utf8')).toBe('new');
  const sent = JSON.stringify(models.requests);
  expect(sent).toContain('Symlink paths are not available to coding tools.');
  // The requests carry the model's own earlier calls too. That is why the script searches for the
  // marker without its first character: the full one would stand here by the script's own doing.
  expect(sent).not.toContain(MARKER);
});
