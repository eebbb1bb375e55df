/** The app's entry under `npm start`, which starts it again itself and may have given it a home of its own. */
import { homedir } from 'node:os';
import { keyInHome } from '@tarrowind/stand-ins/keyring/key-in-home.ts';
import { runApp } from '../../app/shell/life/run.ts';
import { OTHER_HOME, RESTART_CODE } from './trial-app.ts';

await runApp(undefined, {
  startAgain: () => process.exit(RESTART_CODE),
  ...(process.argv.includes(OTHER_HOME) && { storageKey: keyInHome(homedir()) }),
});
