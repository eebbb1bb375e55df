import { spawnSync } from 'node:child_process';
import { homedir } from 'node:os';
import { parseJson } from '@tarrowind/shared/json.ts';
import { expect, test } from 'vitest';
import { standInAgents } from './testing/stand-in-agents.ts';

test.each([
  ['claude', ['--version', 'plugin list --json', 'plugin marketplace list --json', 'auth status --json']],
  ['codex', ['--version', 'plugin list --json', 'plugin marketplace list --json']],
  ['cursor', ['--version']],
  ['cursorAgent', ['--version', 'status --format json']],
  ['agy', ['--version', 'plugin list']],
] as const)('what the shell says for an untouched %s is what its program says', async (name, questions) => {
  const agent = standInAgents()[name];
  const askAll = async () => {
    agent.clearCalls();
    const answers = await Promise.all(questions.map((question) => agent.run(question.split(' '))));
    const log = agent.log().map(({ event, detail }) => [event, detail.args.join(' '), detail.cwd]);
    return { answers: answers.map(({ exitCode, stdout }) => [exitCode, parseJson(stdout) ?? stdout]), log: log.sort() };
  };
  const quickly = await askAll();
  agent.fault('a fault of another command', {});
  expect(await askAll()).toEqual(quickly);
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
  const input = requests.map((request, id) => `${JSON.stringify({ id, ...request })}\n`).join('');
  const talk = () => {
    agent.clearCalls();
    const { stdout, status } = spawnSync(agent.program, args, { input, encoding: 'utf8', cwd: homedir() });
    const log = agent.log().map(({ event, detail }) => [event, { ...detail, variables: undefined }]);
    return { replies: stdout.trim().split('\n').map(parseJson), status, log };
  };
  const begunByShell = talk();
  expect(begunByShell.replies).toHaveLength(requests.length);
  agent.fault('a fault of another command', {});
  expect(talk()).toEqual(begunByShell);
});
