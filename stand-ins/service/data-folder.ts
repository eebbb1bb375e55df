import { generateKeyPairSync } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { addDemoAccount } from './data/demo-account.ts';
import { Store } from './data/store.ts';
import { makeReleaseKey } from './publisher/release-key.ts';

/** The keys and the certificate are in PEM form. */
export interface DataFolder {
  store: Store;
  certificatePath: string;
  certificate: string;
  tlsKey: string;
  signingKey: string;
  releaseKey: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** Opens what the stand-in keeps, making at the first start its keys, its certificate and the demo account. */
export async function openDataFolder(folder: string): Promise<DataFolder> {
  try {
    await ensureFolder(folder);
    const certificatePath = join(folder, 'certificate.pem');
    const tlsKeyPath = join(folder, 'tls-key.pem');
    const certificate = await readOrMake(certificatePath, () => makeCertificate(tlsKeyPath));
    const tlsKey = await readFile(tlsKeyPath, 'utf8');
    const signingKey = await readOrMake(join(folder, 'signing-key.pem'), makeSigningKey);
    const releaseKey = await readOrMake(join(folder, 'release-key.pem'), makeReleaseKey);
    const store = await openStore(join(folder, 'service.sqlite'));
    return { store, certificatePath, certificate, tlsKey, signingKey, releaseKey };
  } catch (cause) {
    const problem = `The data folder ${folder} cannot be used (${errorMessage(cause)})`;
    throw new Error(`${problem}: choose another with --data.`, { cause });
  }
}

async function openStore(file: string): Promise<Store> {
  const store = new Store(file);
  await setMode(file, 0o600);
  // A store without users counts as new. The demo rows go in as one transaction, so a failed
  // attempt leaves the table empty and the next start tries again.
  if (store.list('users').length === 0) addDemoAccount(store);
  return store;
}

async function readOrMake(path: string, make: () => string | Promise<string>): Promise<string> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    // Only a missing file is made anew. One that exists but cannot be read, say for lack of
    // permission, must stop the start, or its key would be replaced.
    if (errorCode(error) !== 'ENOENT') throw error;
    const contents = await make();
    await replaceFile(path, contents);
    return contents;
  }
}

function makeSigningKey(): string {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  return privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
}

/** It is no authority: whoever trusts it trusts these hosts and nothing that its key might sign. */
async function makeCertificate(keyPath: string): Promise<string> {
  const { generate } = await import('selfsigned');
  const names = [...Object.values(serviceHosts), 'localhost'].map((value) => ({ type: 2 as const, value }));
  const made = await generate([{ name: 'commonName', value: 'Vextal stand-in' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date('2020-01-01'),
    notAfterDate: new Date(Date.now() + 3650 * DAY_MS),
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [...names, { type: 7, ip: '127.0.0.1' }] },
    ],
  });
  // The key is saved before the certificate reaches readOrMake, which saves that. If the process
  // stops in between, the next start finds no certificate and makes a new pair; the other order
  // could leave a certificate without its key.
  await replaceFile(keyPath, made.private);
  return made.cert;
}
