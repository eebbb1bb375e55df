/** `node run-agent.js <agent> …` is the program of a stand-in agent. */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// The app passes few variables on to its agents, so they learn here where their compiled sources are kept.
enableCompileCache(join(import.meta.dirname, '..', '..', 'build', 'compiled'));
const [agent, ...args] = process.argv.slice(2);
// Only this agent's own: the app starts them all the time, and half of a start is the loading of modules.
const { run } = await import(`./programs/${agent}.ts`);
await run(args);
