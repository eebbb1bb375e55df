import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { DEMO_CODE } from './demo-code.ts';

const git = (...args: string[]) => promisify(execFile)('git', args);
const AS_DEMO_USER = ['user.name=Robin Vale', 'user.email=robin@harbor.example', 'commit.gpgsign=false'].flatMap(
  (setting) => ['-c', setting],
);

/** A small checkout of each of the demo account's projects, so that there is something to link and scan. Answers their folders. */
export function ensureDemoCheckouts(home: string): Promise<string[]> {
  return Promise.all(
    demo.projects.map(async ({ name, remote }, index) => {
      const folder = join(home, 'projects', name.toLowerCase().replaceAll(' ', '-'));
      if (!existsSync(folder)) {
        await git('init', '--quiet', folder);
        await git('-C', folder, 'remote', 'add', 'origin', `https://${remote}.git`);
        for (const [path, text] of Object.entries(DEMO_CODE[index] ?? {}))
          await replaceFile(join(folder, path), text, { mode: 0o644 });
        // A model edits in a worktree, which needs a commit to begin from.
        await git('-C', folder, 'add', '.');
        await git('-C', folder, ...AS_DEMO_USER, 'commit', '--quiet', '--no-verify', '--allow-empty', '-m', 'Begin');
      }
      return folder;
    }),
  );
}
