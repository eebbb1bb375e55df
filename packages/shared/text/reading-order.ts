/** Marks that turn the direction of writing could make code read otherwise than it runs. Escaped, JSON means the same. */
export function inReadingOrder(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, (mark) => `\\u${mark.charCodeAt(0).toString(16)}`);
}
