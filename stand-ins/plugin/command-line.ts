/** The user's `vextal` command. */
import { release } from './release.ts';

console.log(`vextal ${release.version} (${release.host})`);
