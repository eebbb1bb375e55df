import { useLayoutEffect, useRef } from 'preact/hooks';
import { classes } from '../classes.ts';
import './growing-text.css';

/** The browser lays out a whole block again when it changes, so a long text is kept in blocks of about this length. */
const BLOCK_LENGTH = 4_000;

/** A plain text that grows at its end. Only the tail is added, so what the reader has selected stays selected. */
export function GrowingText({ text, class: own }: { text: string; class?: string }) {
  const place = useRef<HTMLParagraphElement>(null);
  const shown = useRef('');
  useLayoutEffect(() => {
    const paragraph = place.current;
    if (!paragraph) return;
    const grew = text.startsWith(shown.current);
    if (!grew) paragraph.replaceChildren();
    append(paragraph, grew ? text.slice(shown.current.length) : text);
    shown.current = text;
  }, [text]);
  return <p ref={place} class={classes('growing-text', own)} />;
}

function append(paragraph: HTMLElement, tail: string): void {
  for (let rest = tail; rest; ) {
    const block = openBlockOf(paragraph);
    // A block ends only where a line does, so the seam cannot be seen.
    const end = rest.indexOf('\n', BLOCK_LENGTH - block.length) + 1 || rest.length;
    block.appendData(rest.slice(0, end));
    rest = rest.slice(end);
  }
}

function openBlockOf(paragraph: HTMLElement): Text {
  const last = paragraph.lastChild?.firstChild as Text | undefined;
  if (last && (last.length < BLOCK_LENGTH || !last.data.endsWith('\n'))) return last;
  return paragraph.appendChild(document.createElement('span')).appendChild(new Text());
}
