/** The real scan worker, which waits for as long as a file named "hold" lies in the folder to scan. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const { root } = JSON.parse(readFileSync(process.argv[2]!, 'utf8'));
while (existsSync(join(root, 'hold'))) await sleep(10);
await import('../../scan-worker/main.ts');
