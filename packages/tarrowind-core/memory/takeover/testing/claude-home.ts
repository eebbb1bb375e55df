import { homedir } from 'node:os';
import { join } from 'node:path';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';

export const claudeFolder = () => join(homedir(), '.claude');
export const memoryFolder = (project: string) => join(claudeFolder(), 'projects', project, 'memory');
export const claudeFiles = () => readFiles(claudeFolder(), /^stand-in\.log$/);

/** Gives a project of the current home an index and one topic, or the files named, and answers its memory folder. */
export function writeMemory(project: string, files?: FolderContents): string {
  writeFiles(
    memoryFolder(project),
    files ?? {
      'MEMORY.md': `# Memory\r\n- [Topic](topic.md)\r\n- ${project} deploys on Tuesdays\r\n`,
      'topic.md': `The tests of ${project} need a café database.\n`,
    },
  );
  return memoryFolder(project);
}
