import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';

const git = (...args: string[]) => promisify(execFile)('git', args);

/** An empty checkout of each of the demo account's projects, so that there is something to link. Answers their folders. */
export function ensureDemoCheckouts(home: string): Promise<string[]> {
  return Promise.all(
    demo.projects.map(async ({ name, remote }) => {
      const folder = join(home, 'projects', name.toLowerCase().replaceAll(' ', '-'));
      if (!existsSync(folder)) {
        await git('init', '--quiet', folder);
        await git('-C', folder, 'remote', 'add', 'origin', `https://${remote}.git`);
      }
      return folder;
    }),
  );
}
