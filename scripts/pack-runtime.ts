/** Packs the Node program that the dependencies bring as the runtime bundle that the app installs for the agents' plugins. */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, mkdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import {
  checkoutBundleFolder,
  executableName,
  MANIFEST_NAME,
  type RuntimeBundleManifest,
  readBundleManifest,
} from '../app/shell/runtime/bundle.ts';
import { probeRuntime } from '../app/shell/runtime/probe.ts';

/** Packs the bundle unless it is up to date, and gives its folder. Several processes may do so at once. */
export async function packRuntime(folder = checkoutBundleFolder()): Promise<string> {
  const { platform, arch } = process;
  const nodePackage = fileURLToPath(import.meta.resolve(`node-${platform}-${arch}/package.json`));
  const { version } = (await readJsonFile(nodePackage)) as { version: string };
  const program = join(folder, executableName(platform));
  if (await isUpToDate(folder, program, version)) return folder;

  const source = join(dirname(nodePackage), 'bin', executableName(platform));
  await probeRuntime(source, version);
  await mkdir(folder, { recursive: true });
  const temporary = `${program}.${randomUUID()}.tmp`;
  try {
    await copyFile(source, temporary, constants.COPYFILE_FICLONE);
    await rename(temporary, program);
  } finally {
    await rm(temporary, { force: true });
  }
  const digest = await digestFile(source);
  const manifest: RuntimeBundleManifest = { schemaVersion: 1, owner: 'vextal', platform, arch, version, ...digest };
  await replaceFile(join(folder, MANIFEST_NAME), `${JSON.stringify(manifest, null, 2)}\n`, { mode: 0o644 });
  return folder;
}

/** Judged without reading the program: the manifest is written last, so a program touched since is the newer file. */
async function isUpToDate(folder: string, program: string, version: string): Promise<boolean> {
  const manifest = await readBundleManifest(folder, process);
  const packed = await stat(program).catch(() => undefined);
  if (manifest?.version !== version || packed?.size !== manifest.size) return false;
  return packed.mtimeMs <= (await stat(join(folder, MANIFEST_NAME))).mtimeMs;
}

if (import.meta.main) console.log(`The included runtime is packed in ${await packRuntime()}.`);
