export function isMac(): boolean {
  return navigator.platform.startsWith('Mac');
}

/** Texts are written for a Mac. On any other system they speak of "this computer" and "system permissions". */
export function forThisComputer(text: string): string {
  return isMac()
    ? text
    : text.replaceAll('this Mac', 'this computer').replaceAll('macOS permissions', 'system permissions');
}

/** This computer's name where it stands alone. */
export function thisComputer(): string {
  return isMac() ? 'This Mac' : 'This computer';
}
