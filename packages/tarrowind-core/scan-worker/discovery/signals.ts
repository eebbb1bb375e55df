/** What a repository is made of, as its names and a few files at its root tell. */
import { basename } from 'node:path';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { extensionOf, type FolderTree } from '../folders/folder-tree.ts';
import { TEST_FOLDERS } from '../folders/ignored-names.ts';
import type { MemoryProposal, RepoSignals } from '../records.ts';
import { readPackageManifest } from './package-manifest.ts';

/**
 * A language whose files all come later in the walk than this many is not reported.
 */
const COUNTED_FILES = 5000;

/**
 * The order of the keys is the order of the reported languages, whatever order the files come in.
 */
const LANGUAGES = {
  typescript: ['.ts', '.tsx'],
  javascript: ['.js', '.jsx', '.mjs', '.cjs'],
  csharp: ['.cs'],
  sql: ['.sql'],
  python: ['.py'],
  java: ['.java'],
  kotlin: ['.kt', '.kts'],
  ruby: ['.rb'],
  php: ['.php'],
  go: ['.go'],
  rust: ['.rs'],
  swift: ['.swift'],
  'c/c++': ['.c', '.cc', '.cpp', '.cxx'],
};

/** By these a folder holds a program, not only what describes or tests one. */
export const PROGRAM_EXTENSIONS = new Set([...Object.values(LANGUAGES).flat(), '.vue', '.svelte', '.astro']).difference(
  new Set(LANGUAGES.sql),
);

/**
 * Looked up by exact name among the root's entries. Several files may stand for one manager, so
 * the result has its duplicates removed.
 */
const PACKAGE_MANAGERS = {
  'pnpm-lock.yaml': 'pnpm',
  'package-lock.json': 'npm',
  'yarn.lock': 'yarn',
  'Cargo.toml': 'cargo',
  'pyproject.toml': 'pip',
  'poetry.lock': 'poetry',
  Pipfile: 'pipenv',
  'requirements.txt': 'pip',
  'go.mod': 'go',
  'composer.json': 'composer',
  Gemfile: 'bundler',
};

export function collectSignals(tree: FolderTree, repositoryName: string): RepoSignals {
  const atRoot = tree.entries('');
  // The walk is lazy, so `take` ends it early in a large repository. Only distinct extensions are
  // kept, which makes the test of each language a simple lookup.
  const seen = new Set(tree.files('', { skip: TEST_FOLDERS }).take(COUNTED_FILES).map(extensionOf));
  const languages = Object.entries(LANGUAGES)
    .filter(([, extensions]) => extensions.some((extension) => seen.has(extension)))
    .map(([language]) => language);
  const managers = Object.entries(PACKAGE_MANAGERS)
    .filter(([file]) => atRoot.has(file))
    .map(([, manager]) => manager);
  // No file of the table stands for nuget, so it follows from C# and comes last. The repository's
  // name is the given one unless that is blank, then the manifest's, then that of the root folder.
  return {
    has_pnpm_workspace: atRoot.has('pnpm-workspace.yaml'),
    has_turbo_repo: atRoot.has('turbo.json'),
    languages,
    frameworks: [],
    package_managers: [...new Set(managers), ...(languages.includes('csharp') ? ['nuget'] : [])],
    repo_name: repositoryName.trim() || (readPackageManifest(tree, '').name ?? basename(tree.root)),
    component_count: 0,
    readme_excerpt: firstUnits(tree.readFirst('', ['README.md', 'README', 'readme.md']) ?? '', 4096),
  };
}

/**
 * The excerpt holds up to 4096 units and the proposal cuts it again to 2000. Without a README, or
 * with an empty one, there is nothing to propose.
 */
export function readmeProposals({ repo_name, readme_excerpt }: RepoSignals): MemoryProposal[] {
  if (!readme_excerpt) return [];
  const body = firstUnits(readme_excerpt, 2000);
  return [{ kind: 'memory', title: `${repo_name} — README excerpt`, body, source: 'repo:readme' }];
}
