/**
 * The name of the search path in an environment. Windows mostly writes "Path" and heeds no case, but a copy of
 * `process.env` does: with a "PATH" set beside it, a program would find nothing of the person's own path.
 */
export function searchPathName(env: NodeJS.ProcessEnv): string {
  return 'PATH' in env ? 'PATH' : (Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH');
}
