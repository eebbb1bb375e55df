import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ApplicationFacts } from '@tarrowind/platform/desktop/application.ts';
import { appVersion, releaseChannel } from '@tarrowind/shared/build-settings.ts';
import { runtimeBundleFolder } from '../runtime/bundle.ts';
import type { UpdateFacts } from '../updates/create-controller.ts';

/** What this copy of the app is, and where its files lie. */
export interface Installation extends ApplicationFacts {
  /** The folder of the windows' built pages. */
  pages: string;
  runtimeBundle: string;
  updates: UpdateFacts;
}

export function thisInstallation(): Installation {
  const root = join(import.meta.dirname, '..', '..', '..');
  // Only a checkout carries the stand-in of the service. Whatever else this may be gets an installed app's caution.
  const packaged = !existsSync(join(root, 'stand-ins', 'service'));
  const resources = join(root, 'build');
  return {
    packaged,
    version: appVersion,
    resources,
    executable: join(root, 'app', 'bin', 'tarrowind'),
    pages: join(resources, 'pages'),
    runtimeBundle: runtimeBundleFolder({ packaged, resources }),
    updates: { enabled: packaged, channel: releaseChannel, platform: process.platform, arch: process.arch },
  };
}
