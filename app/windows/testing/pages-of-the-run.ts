/** Vitest's global set-up: one folder a run for built pages. It stays empty until a test asks for a page. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    pagesFolder: string;
  }
}

export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'tw-pages-'));
  const remove = () => rm(folder, { recursive: true, force: true });
  project.provide('pagesFolder', folder);
  project.onTestsRerun(remove);
  return remove;
}
