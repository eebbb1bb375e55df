import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type FolderTree, pathIn } from '../folders/folder-tree.ts';

export interface PackageManifest {
  name: string | undefined;
  description: string | undefined;
  /** Those for development too. */
  dependencies: string[];
}

/** What a folder's `package.json` says; nothing where it is missing or broken. */
export function readPackageManifest(tree: FolderTree, folder: string): PackageManifest {
  const parsed = parseJson(tree.read(pathIn(folder, 'package.json')) ?? '');
  const { name, description, dependencies, devDependencies } = fieldsOf(parsed);
  return {
    name: typeof name === 'string' ? name : undefined,
    description: typeof description === 'string' ? description : undefined,
    dependencies: [dependencies, devDependencies].filter(isRecord).flatMap(Object.keys),
  };
}
