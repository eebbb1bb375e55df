/** One start of an app that uses its vault: runs the steps given as JSON and prints what each answered. */
import { createSystem } from '@tarrowind/platform/desktop/system/create-system.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { createProtectedCredentialStore } from '../protected-credentials.ts';

/** A key alone is read; a key with a value is stored. */
export type VaultStep = [key: string, value?: string];

const [folder = '', steps = '[]'] = process.argv.slice(2);
const log: string[] = [];
const system = createSystem({ executable: process.execPath, log: (line) => log.push(line) });
process.on('SIGTERM', system.stopAsking);
const vault = createProtectedCredentialStore(folder, system.protectedStorage);

const answers: unknown[] = [];
for (const [key, value] of JSON.parse(steps) as VaultStep[]) {
  const step = value === undefined ? vault.get(key) : vault.set(key, value).then(() => 'stored');
  answers.push(await step.catch((error) => errorCode(error) ?? errorMessage(error)));
}
await system.dispose();
console.log(JSON.stringify({ answers, log }));
