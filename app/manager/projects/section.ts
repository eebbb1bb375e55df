import { Generation } from '../../windows/kit/generation.ts';
import { bridge } from '../frame/bridge.ts';
import { projectCatalog } from '../frame/page-state.ts';
import { readAgainLater } from '../frame/read-again.ts';
import type { Section } from '../frame/section.ts';

const projectLoadGeneration = new Generation();

/** Keeps the project catalog that Home shows. */
export const projects: Section = { load: loadProjects, refresh: loadProjects };

async function loadProjects(): Promise<void> {
  const isCurrent = projectLoadGeneration.next();
  const catalog = await bridge.getProjectCatalog().catch(() => null);
  if (!isCurrent()) return;
  projectCatalog.value = catalog;
  if (!catalog || catalog.catalogError) readAgainLater(loadProjects, isCurrent);
}
