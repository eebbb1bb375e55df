/** What to tell of a command that failed: its own words if it had any. */
export function commandFailureText(result: {
  exitCode: number;
  stdout: string;
  stderr: string;
  errorCode?: string;
}): string {
  return result.stderr.trim() || result.stdout.trim() || result.errorCode || `exit code ${result.exitCode}`;
}
