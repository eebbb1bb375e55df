/*
 * Checks the shell splitter on exact word lists, then deploy detection on lines that must and must
 * not count as one.
 */
import { expect, it } from 'vitest';
import { isDeployCommand } from './deploy-command.ts';
import { splitShellCommand } from './shell-words.ts';

// Each row expects one word list per command. Assignments and `env` before the program vanish, so
// `D=4` alone leaves an empty list; an unclosed quote drops its command.
it.each([
  ['a "b \\" \\$ \\x\\\nc" \'d \\\' e\\ f "" g#h', [['a', 'b " $ \\xc', 'd \\', 'e f', '', 'g#h']]],
  ['a \\\n b && c|d;;e <in \\', [['a', 'b'], ['c'], ['d'], ['e', '<in']]],
  ['A=1 env B=2 a C=3; D=4', [['a', 'C=3'], []]],
  ['a <<ONE <<- "T W O" b\nx\nONE\r\nONE\n\tT W O\nc', [['a', 'b'], ['c']]],
  ['a <<END\n\tEND\nb', [['a']]],
  ['a # b; c\nd "open', [['a']]],
])('splits %j', (line, commands) => expect(splitShellCommand(line)).toEqual(commands));

it.each([
  'CI=1 env A=b vercel deploy',
  'vercel --prod # now',
  'cd web && npm run deploy:prod',
  'yarn deploy',
  './scripts/Deploy.sh',
  'bash ops/deploy-prod-local.sh',
  'az webapp deploy',
  'wrangler publish',
  'make deploy',
  'git push eu-production main',
  'gh workflow run deploy.yml',
  'gh workflow run Release',
  'cat <<EOF\ntext\nEOF\nfly deploy',
  'sls deploy <<EOF\nnever closed',
  'sst deploy; echo "open',
])('takes %j for a deploy', (line) => expect(isDeployCommand(line)).toBe(true));

// Near misses: `bash -x deploy.sh` fails since only the word right after `bash` is tested, and
// `git push origin production` since the remote is tested, not the branch.
it.each([
  undefined,
  'vercel',
  'sudo vercel deploy',
  "echo 'vercel deploy'",
  '# vercel deploy',
  '" deploy"',
  'redeploy.sh',
  'deploy-staging.sh',
  'bash -x deploy.sh',
  'bash vercel deploy',
  'npm run deploy:',
  'make -C web deploy',
  'git push -f heroku',
  'git push origin production',
  'gh workflow view deploy.yml',
  'gh workflow run deployment.yml',
  'cat <<EOF\nvercel deploy\nEOF',
  'cat <<< x; vercel deploy',
  'vercel deploy <<< yes',
  'vercel deploy "open',
])('takes %j for no deploy', (line) => expect(isDeployCommand(line)).toBe(false));
