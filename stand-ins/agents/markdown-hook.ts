/** Prints what an agent that takes the Markdown form would read for a prompt in the current folder. */
import { randomUUID } from 'node:crypto';
import { deliverContext } from './deliver-context.ts';

const task = process.argv.slice(2).join(' ');
// `npm run` moves to the package's folder, and names the one that it came from.
const cwd = process.env.INIT_CWD ?? process.cwd();
const turn = { host: 'codex', session_id: randomUUID(), turn_id: randomUUID(), task, cwd };

const problem = task.trim()
  ? await deliverContext(turn, (text) => console.log(`${text}\n`))
  : 'Give a prompt, as in: npm run hook -- "How do I deploy a release?"';
if (problem) {
  console.error(problem);
  process.exitCode = 1;
}
