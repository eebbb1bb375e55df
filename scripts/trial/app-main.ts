/** The app's entry under `npm start`, which starts it again itself and may have given it a home of its own. */
import { flushCompileCache } from 'node:module';
import { homedir } from 'node:os';
import '../../app/compile-cache.js';
import { OTHER_HOME, RESTART_CODE } from './trial-app.ts';

const { runApp } = await import('../../app/shell/life/run.ts');
const { keyInHome } = await import('@tarrowind/stand-ins/keyring/key-in-home.ts');
await runApp(undefined, {
  startAgain: () => process.exit(RESTART_CODE),
  ...(process.argv.includes(OTHER_HOME) && { storageKey: keyInHome(homedir()) }),
});
flushCompileCache();
