/** The units by which a scan groups all that it finds. */
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { extensionOf, type FolderTree, nameOf, pathIn } from '../folders/folder-tree.ts';
import { isExcludedPath, isIgnoredName, TEST_FOLDERS } from '../folders/ignored-names.ts';
import type { RepoSignals, ScanComponent } from '../records.ts';
import { componentDirectory } from './component-folders.ts';
import { findComponentRoots } from './component-roots.ts';
import { readPackageManifest } from './package-manifest.ts';
import { PROGRAM_EXTENSIONS } from './signals.ts';

const MAX_COMPONENTS = 200;
/** What surrounds a program or a workspace. No program consists of that alone. */
const SURROUNDINGS = [...TEST_FOLDERS, 'scripts', 'tools', 'docs', 'examples'];

const FRAMEWORK_TAGS = {
  next: 'next',
  react: 'react',
  '@supabase/supabase-js': 'supabase',
  '@modelcontextprotocol/sdk': 'mcp',
  '@anthropic-ai/sdk': 'anthropic',
  express: 'express',
  fastify: 'fastify',
  tailwindcss: 'tailwind',
  typescript: 'typescript',
};

const DATABASE: ScanComponent = {
  name: 'supabase',
  slug: 'supabase',
  path_pattern: 'supabase/**',
  purpose: 'Database migrations, RLS policies, and Supabase edge functions.',
  tech_stack: ['supabase'],
};

export function discoverComponents(tree: FolderTree, signals: RepoSignals): ScanComponent[] {
  const packages = packageFolders(tree, signals).flatMap((folder) => describeComponent(tree, folder) ?? []);
  const others = tree.entries('').has('supabase') ? [...packages, DATABASE] : packages;
  // Of too many packages some are left out, and the root would take their files for its own.
  const isPackage =
    packages.length === 0 || (packages.length < MAX_COMPONENTS && holdsProgram(tree, others.map(componentDirectory)));
  const root = isPackage ? describeComponent(tree, '') : undefined;
  const found = root ? [root, ...others] : others;
  return found.filter((component) => found.find(({ slug }) => slug === component.slug) === component);
}

/** The folders below the root that are components. */
function packageFolders(tree: FolderTree, signals: RepoSignals): string[] {
  const roots = findComponentRoots(tree);
  if (roots.length > MAX_COMPONENTS) {
    const skipped = roots.length - MAX_COMPONENTS;
    console.error(`[walker] ${roots.length} component roots found; capping at 200 — ${skipped} skipped this scan.`);
  }
  if (roots.length > 0 || !signals.has_pnpm_workspace) return roots.slice(0, MAX_COMPONENTS);
  return ['apps', 'packages', 'services']
    .flatMap((parent) => [...tree.entries(parent).keys()].map((name) => pathIn(parent, name)))
    .filter((folder) => tree.isFolder(folder) && !tree.isNestedRepository(folder));
}

/** Whether the root is a package itself, and not only the container of others. */
function holdsProgram(tree: FolderTree, others: string[]): boolean {
  const files = tree.files('', { skip: SURROUNDINGS, without: others });
  // Tests, settings and declarations have a second dot in their names, and build scripts end like a "Makefile".
  const isProgram = (path: string) =>
    PROGRAM_EXTENSIONS.has(extensionOf(path)) && /^[^.]+(?<!file)\.\w+$/i.test(nameOf(path));
  // Many a program in Python has only one of these.
  const hasManifest = tree.holdsManifest('') || tree.isFile('setup.py') || tree.isFile('Pipfile');
  return hasManifest && files.some(isProgram);
}

function describeComponent(tree: FolderTree, folder: string): ScanComponent | undefined {
  if (folder && isExcludedPath(`${folder}/`)) return undefined;
  const counts = (name: string) => !isIgnoredName(name) && !TEST_FOLDERS.includes(name);
  if (!tree.entries(folder).keys().some(counts)) return undefined;

  const { description, dependencies } = readPackageManifest(tree, folder);
  const [firstParagraph = ''] = (tree.readFirst(folder, ['README.md', 'README']) ?? '').split('\n\n', 1);
  return {
    name: nameOf(folder) || 'root',
    slug: folder.replaceAll('/', '-') || 'root',
    path_pattern: pathIn(folder, '**'),
    purpose: firstUnits(firstParagraph.trim(), 500) || description || folder || '.',
    tech_stack: Object.entries(FRAMEWORK_TAGS)
      .filter(([dependency]) => dependencies.includes(dependency))
      .map(([, tag]) => tag),
  };
}
