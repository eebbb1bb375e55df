/*
 * Ties the Projects screen into the page's frame. Showing the view, loading and refreshing go
 * through the same loadProjects, while start hooks up two page events and begins to follow scans,
 * including those that turn up later.
 */
import { on } from '../frame/page-events.ts';
import type { Section } from '../frame/section.ts';
import { linkFolder } from './link-folder.ts';
import { loadProjects } from './load-projects.ts';
import { ProjectsScreen } from './ProjectsScreen.tsx';
import { answerLinkRequest } from './picker/open-picker.tsx';
import { followRunningScans } from './sources/scan.ts';

/** Also keeps the project catalog that Home shows. */
export const projects: Section = {
  views: [{ key: 'projects', Screen: ProjectsScreen, onShow: loadProjects }],
  load: loadProjects,
  refresh: loadProjects,
  start() {
    on('vextal:link-folder', () => linkFolder.run());
    on('vextal:project-link-request', (request) => answerLinkRequest(request?.root));
    followRunningScans();
  },
};
