/** Texts are written for a Mac. On any other system they speak of "this computer". */
export function forThisComputer(text: string): string {
  return navigator.platform.startsWith('Mac') ? text : text.replaceAll('this Mac', 'this computer');
}

/** This computer's name where it stands alone. */
export function thisComputer(): string {
  return navigator.platform.startsWith('Mac') ? 'This Mac' : 'This computer';
}
