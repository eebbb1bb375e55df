/*
 * Binds the analysis by name to .cs files outside bin, obj and packages, reading them through the
 * shared CSharpFiles, so a file already parsed isn't parsed again.
 */
import type { FolderTree } from '../folders/folder-tree.ts';
import type { ComponentAnalyzer } from '../records.ts';
import type { CSharpFiles } from './csharp-file.ts';
import { analyzeByName } from './file-facts.ts';

export function csharpAnalyzer(tree: FolderTree, files: CSharpFiles): ComponentAnalyzer {
  const csharp = { file: /\.cs$/i, skip: ['bin', 'obj', 'packages'], read: (path: string) => files.get(path) };
  return { name: 'tree-sitter-csharp', analyzeComponent: (...area) => analyzeByName(tree, area, csharp) };
}
