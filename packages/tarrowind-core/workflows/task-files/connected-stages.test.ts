/** Stages with a task connection, from the phone through the service to the agent and back. */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import { SHORTENED_NOTICE } from '../results/fit-result.ts';
import { startWorkflows } from '../testing/start-workflows.ts';

/**
 * One line of the task's script. JSON escapes the line breaks inside `content`, so a text of many
 * lines still takes one line when the script is joined with line breaks.
 */
const giving = (name: string, content: string) =>
  `tool: return_workflow_file ${JSON.stringify({ name, title: 'Report', content })}`;

test.each(['model', 'cursor'] as const)('a %s sees the reviewer’s page and returns a file', async (agent) => {
  const { approveRole, phone } = await startWorkflows();
  const role = await approveRole({ agent });
  const task = [giving('report.md', '# Grüße'), 'tool: read_workflow_page {}'].join('\n');
  const stage = await phone.startStage(role, { task, task_connection: 1 });
  // As a browser does, it shows the page again and again: what comes before the stage runs is dropped.
  await expect
    .poll(
      async () => {
        await stage.showPage({ text: 'Three open reviews' });
        return (await stage.state()).handoff.output;
      },
      { timeout: 120_000, interval: 1000 },
    )
    .toBeTruthy();

  const { execution, text } = await stage.result();
  expect(text).toContain('Three open reviews');
  // The seven characters of '# Grüße' take nine bytes, because ü and ß need two each in UTF-8.
  expect(execution).toMatchObject({
    status: 'completed',
    value: { workflowFiles: [{ name: 'report.md', content: '# Grüße', sha256: sha256Hex('# Grüße'), bytes: 9 }] },
  });
});

test('the largest files arrive whole, beside an answer that has to be shortened', async () => {
  const { approveRole, phone } = await startWorkflows();
  // 4000 lines of four bytes make 16,000 bytes, the total that the tool's description allows. The
  // 'x' of the second file is one byte more.
  const content = 'a,b\n'.repeat(4000);
  const task = [giving('table.csv', content), giving('more.md', 'x'), 'ramble: 60000'].join('\n');
  const stage = await phone.startStage(await approveRole({ agent: 'codex' }), { task, task_connection: 1 });
  const { execution, text } = await stage.result();
  // `toMatchObject` also compares the length of an array, so this expects the table alone:
  // `more.md` must not have been taken.
  expect(execution.value).toMatchObject({ workflowFiles: [{ content }] });
  expect(text).toContain(SHORTENED_NOTICE);
});
