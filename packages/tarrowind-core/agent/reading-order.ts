/**
 * Escapes what could make code read otherwise than it runs: marks that turn the direction of writing, characters that
 * are not drawn, and the separators that end a comment for JavaScript but no line on the screen. JSON means the same.
 */
export function inReadingOrder(text: string): string {
  return text.replace(/(?![\t\n])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu, (hidden) =>
    hidden.replace(/./gs, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`),
  );
}
