/** The app with some facts of its installation replaced by those in its first argument. */
import { thisInstallation } from '../shell/life/installation.ts';
import { runApp } from '../shell/life/run.ts';

await runApp({ ...thisInstallation(), ...JSON.parse(process.argv[2]!) });
