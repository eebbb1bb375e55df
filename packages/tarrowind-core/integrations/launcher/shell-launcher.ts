/** The script that the two-line launcher of an early installer runs; undefined for any other text. */
export function parseLegacyShellLauncher(text: string): string | undefined {
  return /^#!\/bin\/sh\nexec node "([^"\r\n]+)" "\$@"\n?$/.exec(text.replaceAll('\r\n', '\n'))?.[1];
}
