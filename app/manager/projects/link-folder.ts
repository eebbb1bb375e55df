import { action } from '../../windows/kit/action.ts';
import { bridge } from '../frame/bridge.ts';
import { PROJECT_FAILURE, projectErrors } from './load-projects.ts';
import type { ProjectRef } from './picker/choices.ts';
import { openProjectDialog } from './picker/open-picker.tsx';

async function linkFolderToProject(preferred?: ProjectRef): Promise<void> {
  const root = await bridge.chooseWorkspace();
  if (root) await openProjectDialog({ root, preferred, nativeContext: false });
}

/** One for all of its buttons: there is only one folder chooser, and one picker. */
export const linkFolder = action(linkFolderToProject, projectErrors, PROJECT_FAILURE);
