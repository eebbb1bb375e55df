/**
 * The name of the search path in an environment. Windows mostly writes "Path" and heeds no case, but a copy of
 * `process.env` does: with a "PATH" set beside it, a program would find nothing of the person's own path.
 */
export function searchPathName(env: NodeJS.ProcessEnv): string {
  const names = Object.keys(env).filter((name) => name.toUpperCase() === 'PATH');
  // Of several, Node passes on the one that sorts first.
  return names.sort()[0] ?? 'PATH';
}
