export function isMac(): boolean {
  return navigator.platform.startsWith('Mac');
}

/** Texts are written for a Mac. On any other system they speak of "this computer". */
export function forThisComputer(text: string): string {
  return isMac() ? text : text.replaceAll('this Mac', 'this computer');
}

/** This computer's name where it stands alone. */
export function thisComputer(): string {
  return isMac() ? 'This Mac' : 'This computer';
}
