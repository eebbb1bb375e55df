import { spawnSync } from 'node:child_process';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { parseJson } from '@tarrowind/shared/json.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { standInAgents } from './testing/stand-in-agents.ts';

test.each([
  ['claude', ['--version', 'plugin list --json', 'plugin marketplace list --json', 'auth status --json']],
  ['codex', ['--version', 'plugin list --json', 'plugin marketplace list --json']],
  ['cursor', ['--version']],
  ['cursorAgent', ['--version', 'status --format json']],
  ['agy', ['--version', 'plugin list']],
] as const)('what the shell says for %s is what its program says', async (name, questions) => {
  const agent = standInAgents()[name];
  const folder = temporaryFolder();
  writeFiles(folder, { '.agents/plugins/marketplace.json': '{"name":"mine"}' });
  const askAll = async () => {
    // The log is emptied first, so it holds the calls of this round alone.
    agent.clearCalls();
    const answers = await Promise.all(questions.map((question) => agent.run(question.split(' '))));
    const log = agent.log().map(({ event, detail }) => [event, detail.args.join(' '), detail.cwd]);
    // The questions run at the same time and may be logged in any order, hence the sorting. An
    // answer that is no JSON, such as a version, is compared as plain text.
    return { answers: answers.map(({ exitCode, stdout }) => [exitCode, parseJson(stdout) ?? stdout]), log: log.sort() };
  };
  // `change` lays each of these over what is registered already, member by member. So the third
  // case still has both marketplaces of the second, while the last replaces them with two folders
  // elsewhere and keeps the plugin. The Windows path brings in a backslash, which JSON writes
  // doubled.
  const registered = [
    {},
    { marketplaces: { mine: folder, 'yours-too': folder } },
    { plugins: { 'vextal@mine': '1.0.0' } },
    { marketplaces: { mine: '/gone', 'from-windows': 'C:\\gone' } },
  ];
  for (const change of registered) {
    agent.home.change<object>(change);
    const quickly = await askAll();
    // A fault without any effect still leaves the command to the program.
    for (const question of questions) agent.fault(question.replace(/ --json$/, ''), {});
    expect(await askAll()).toEqual(quickly);
    // Without the faults the next round's first answers come from the shell again.
    rmSync(agent.home.path('stand-in-faults.json'));
  }
});

const CODEX_CACHE = 'plugins/cache/mine/vextal';

test.each(['claude', 'codex'] as const)('the shell repeats the list of %s until a file of it changes', async (name) => {
  const agent = standInAgents()[name];
  const folder = temporaryFolder();
  const plugin = (version: string) => JSON.stringify({ name: 'vextal', version });
  // The plugin's folder is called `it's` because an apostrophe ends a quoted string in a shell.
  const release = (version: string) =>
    writeFiles(folder, {
      '.claude-plugin/marketplace.json':
        '{"name":"mine","owner":{"name":"me"},"plugins":[{"name":"vextal","source":"it\'s"}]}',
      '.agents/plugins/marketplace.json': '{"name":"mine","plugins":[{"name":"vextal","source":{"path":"it\'s"}}]}',
      "it's/.claude-plugin/plugin.json": plugin(version),
      "it's/.codex-plugin/plugin.json": plugin(version),
    });
  const list = async () => (await agent.run(['plugin', 'list', '--json'])).stdout;
  release('1.0.0');
  await agent.run(['plugin', 'marketplace', 'add', folder]);
  await agent.run(['plugin', name === 'codex' ? 'add' : 'install', 'vextal@mine']);
  const kept = agent.home.path('stand-in.list');
  const listed = await list();
  expect(listed).toContain('1.0.0');
  expect(listed).toContain("it's");
  // No plugin file names 1.0.1, so an answer with that version can only have come from the kept
  // list.
  writeFileSync(kept, readFileSync(kept, 'utf8').replaceAll('1.0.0', '1.0.1'));
  expect(await list()).toBe(listed.replaceAll('1.0.0', '1.0.1'));
  // These leave every file as long as it was.
  if (name === 'codex') renameSync(agent.home.path(CODEX_CACHE, '1.0.0'), agent.home.path(CODEX_CACHE, '2.0.0'));
  else release('2.0.0');
  expect(await list()).toContain('2.0.0');
});

const GREETING = { method: 'initialize', params: { clientInfo: { name: 'test' } } };
test.each([
  [
    'codex',
    ['app-server', '--listen', 'stdio://'],
    [GREETING, { method: 'account/read', params: {} }, { method: 'thread/list', params: {} }, { method: 'model/list' }],
  ],
  [
    'cursorAgent',
    ['acp'],
    [GREETING, { method: 'authenticate' }, { method: 'session/list', params: {} }, { method: 'unknown' }],
  ],
] as const)('a conversation that the shell begins for %s goes as with its program alone', (name, args, requests) => {
  const agent = standInAgents()[name];
  // The index becomes the id, so four requests go out with the ids 0 to 3, one on each line.
  const input = requests.map((request, id) => `${JSON.stringify({ id, ...request })}\n`).join('');
  const talk = () => {
    agent.clearCalls();
    const { stdout, status } = spawnSync(agent.program, args, { input, encoding: 'utf8', cwd: homedir() });
    // `toEqual` passes over undefined members, so the variables take no part in the comparison.
    const log = agent.log().map(({ event, detail }) => [event, { ...detail, variables: undefined }]);
    return { replies: stdout.trim().split('\n').map(parseJson), status, log };
  };
  const begunByShell = talk();
  // One reply is due for each request, even for the method `unknown`.
  expect(begunByShell.replies).toHaveLength(requests.length);
  agent.fault(args[0], {});
  expect(talk()).toEqual(begunByShell);
});
