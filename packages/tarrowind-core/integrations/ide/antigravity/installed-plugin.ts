/** Whether Antigravity has our plugin. Unlike a guard, this counts a copy that could not be proven to be ours. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { readTextWithIdentity } from '../../files/bounded-reads.ts';
import { ARTIFACT_ALLOWLIST } from '../../releases/artifact-allowlist.ts';
import { extractSemver } from '../../versions.ts';
import { PACKAGE_NAME } from './owned-plugin.ts';
import { antigravityPluginDestination } from './plugin-roots.ts';

interface InstalledCopy {
  version: string | null;
}

/** To be asked once all that was unfinished is settled. */
export async function readAntigravityInstalledPlugin(home: string): Promise<InstalledCopy | undefined> {
  const managedFolder = await antigravityPluginDestination(home, 'managed-ide');
  const managed = await readCopy(managedFolder);
  const ofAgy = await readCopy(await antigravityPluginDestination(home, 'agy'));
  if (managed && ofAgy) {
    // This one can go by hand: an older agy has the other in its list, and an update brings that one here.
    throw new Failure(
      agentFailures.antigravity.installedTwice,
      'Vextal is installed in both Antigravity plugin roots; resolve the duplicate before changing either copy',
      { path: managedFolder },
    );
  }
  return managed ?? ofAgy;
}

async function readCopy(directory: string): Promise<InstalledCopy | undefined> {
  if ((await readObject(join(directory, 'plugin.json'))).name !== 'vextal') return undefined;
  const { name, version } = await readObject(join(directory, 'package.json'));
  return { version: name === PACKAGE_NAME && typeof version === 'string' ? extractSemver(version) : null };
}

async function readObject(path: string): Promise<Record<string, unknown>> {
  const real = await realpath(path).catch(() => undefined);
  const file = real && (await readTextWithIdentity(real, ARTIFACT_ALLOWLIST.antigravity.maxFileBytes));
  const value = file && parseJson(file.text);
  return fieldsOf(value);
}
