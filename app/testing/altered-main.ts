/** The app with some facts of its installation replaced by those in its first argument. */
import { homedir } from 'node:os';
import { keyInHome } from '@tarrowind/stand-ins/keyring/key-in-home.ts';
import { thisInstallation } from '../shell/life/installation.ts';
import { runApp } from '../shell/life/run.ts';

await runApp({ ...thisInstallation(), ...JSON.parse(process.argv[2]!) }, { storageKey: keyInHome(homedir()) });
