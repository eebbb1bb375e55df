import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import type { RuntimeStatus } from '../../windows/bridge/records/runtime.ts';
import { type Computer, executableName, readBundleManifest } from './bundle.ts';
import { copyName, installCopy } from './install-copy.ts';
import { installRoot, pointAt, prepareInstallRoot, readPointer } from './install-root.ts';
import { probeRuntime } from './probe.ts';
import { removeInstalledCopies } from './unreferenced.ts';
import { checkBundleAndCopy } from './verify-copy.ts';

const PLATFORMS = ['darwin', 'win32', 'linux'];
const ARCHITECTURES = ['arm64', 'x64'];

const REPAIR_REQUIRED: RuntimeStatus = { state: 'repair-required', message: updateFailures.runtimeNotReady };
const UNSUPPORTED: RuntimeStatus = {
  state: 'unsupported-platform',
  message: updateFailures.packageUnsupported,
};

/** Keeps a verified copy of the included runtime in the user's configuration directory, for the agents' plugins. */
export class ManagedRuntimeInstaller {
  readonly #bundleFolder: string;
  readonly #home: string;
  readonly #computer: Computer;
  readonly #pass = new SingleFlight<RuntimeStatus>();

  constructor(bundleFolder: string, system: Partial<Computer> & { home?: string } = {}) {
    const { home = homedir(), platform = process.platform, arch = process.arch } = system;
    this.#bundleFolder = bundleFolder;
    this.#home = home;
    this.#computer = { platform, arch };
  }

  /** Verifies the copy, or installs one. Never fails; callers who come during a pass share its result. */
  ensure(): Promise<RuntimeStatus> {
    return this.#pass.run(() => this.#install().catch(() => REPAIR_REQUIRED));
  }

  /** Removes the copies that are provably ours, but only when every agent is known to have no plugin left. */
  async removeUnreferenced(inspections: readonly Pick<IntegrationInspection, 'vextalInstalled'>[]): Promise<void> {
    if (inspections.length === 0 || inspections.some(({ vextalInstalled }) => vextalInstalled !== false)) return;
    await this.#pass.current;
    await removeInstalledCopies(this.#home);
  }

  async #install(): Promise<RuntimeStatus> {
    const { platform, arch } = this.#computer;
    if (!PLATFORMS.includes(platform) || !ARCHITECTURES.includes(arch)) return UNSUPPORTED;
    const manifest = await readBundleManifest(this.#bundleFolder, this.#computer);
    if (!manifest) return REPAIR_REQUIRED;
    const programName = executableName(platform);
    const bundledProgram = join(this.#bundleFolder, programName);
    const root = await installRoot(this.#home);
    let name = candidateName(copyName(manifest), await readPointer(root, 'current'));
    const verified = await checkBundleAndCopy(bundledProgram, manifest, join(root, name));

    await prepareInstallRoot(this.#home);
    if (verified) {
      await probeRuntime(join(root, name, programName), manifest.version);
    } else {
      name = await installCopy(root, bundledProgram, manifest);
    }
    await pointAt(root, name);
    return { state: 'ready', executable: join(root, name, programName), version: manifest.version };
  }
}

/** The pointer is followed only to a sibling that took the place of a damaged copy of the same bundle. */
function candidateName(expected: string, pointer: string): string {
  const current = pointer.trim();
  return current.startsWith(`${expected}-`) && /^[A-Za-z0-9.-]+$/.test(current) ? current : expected;
}
