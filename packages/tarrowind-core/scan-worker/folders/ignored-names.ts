/** What no walk of a scan looks at. */

const IGNORED = new Set([
  'worktrees',
  'node_modules',
  'site-packages',
  'venv',
  'dist',
  'dist-test',
  'build',
  'out',
  'coverage',
  'marketplace-out',
  'antigravity-plugin-out',
  'TestResults',
  'tmp',
  '__pycache__',
]);

/** Skipped by the walks that look for what a repository offers, not by those that follow its calls. */
export const TEST_FOLDERS = ['test', 'tests', '__tests__', '__mocks__'];

/** In none of these begins a component. */
export const WITHOUT_COMPONENTS = new Set([...TEST_FOLDERS, 'bin', 'obj', 'vendor']);

export function isIgnoredName(name: string): boolean {
  return name.startsWith('.') || IGNORED.has(name) || IGNORED.has(name.toLowerCase());
}

/** Whether a path lies outside the root or in an ignored folder. One that ends with "/" is itself taken as a folder. */
export function isExcludedPath(path: string): boolean {
  const plain = path
    .replaceAll('\\', '/')
    .trim()
    .replace(/^(\.\/)+/, '');
  return /^(\/|[A-Za-z]:\/)/.test(plain) || plain.split('/').slice(0, -1).some(isIgnoredName);
}
