/** The app passes few variables on to its agents, so here they learn where their compiled sources are kept. */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

export function loadCommandLines() {
  enableCompileCache(join(import.meta.dirname, '..', '..', 'build', 'compiled'));
  return import('./command-lines.ts');
}
