/**
 * Drops control characters but tabs and line breaks from what is typed, pasted or dropped into any field. Text from a
 * terminal brings colour codes and form feeds along, and the services refuse a text for one of them.
 */
export function keepTypingPlain(): void {
  document.addEventListener('beforeinput', (event) => {
    const field = event.target as HTMLInputElement | HTMLTextAreaElement;
    // An "Undo" has none.
    const data = event.data ?? '';
    const plain = data.replace(/(?![\t\n\r])\p{Cc}(?:\[[\d;]*[mK])?/gu, '');
    // A number field takes only digits anyway, and has no selection.
    if (plain === data || field.selectionStart === null) return;
    event.preventDefault();
    // Entered as an edit of its own, or "Undo" would take what was typed before along.
    field.setSelectionRange(field.selectionStart, field.selectionEnd);
    document.execCommand('insertText', false, plain);
  });
}
