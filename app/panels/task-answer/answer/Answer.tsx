import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { GrowingText } from '../../../windows/look/layout/GrowingText.tsx';
import { type PlainPart, plainParts } from './plain-parts.ts';
import { renderAnswer } from './render-answer.ts';
import { stretchesOf } from './stretches.ts';
import './answer.css';

interface AnswerProps {
  text: string;
  /** The task has ended. Until then, and until it is parsed, the answer is plain text and code blocks. */
  finished: boolean;
}

/** What an agent has answered. It is an outsider's text: markup, links and images are shown, never run or fetched. */
export function Answer({ text, finished }: AnswerProps) {
  const [rich, setRich] = useState<{ text: string; elements: Node[] | null }>();
  useLayoutEffect(() => {
    if (!finished) return;
    const unwanted = new AbortController();
    void renderAnswer(text, unwanted.signal).then((elements) => unwanted.signal.aborted || setRich({ text, elements }));
    return () => unwanted.abort();
  }, [text, finished]);

  if (!finished || rich?.text !== text) return <PlainAnswer text={text} />;
  if (rich.elements) return <RichAnswer elements={rich.elements} />;
  return (
    <div class="answer">
      <div>
        <GrowingText text={text} />
      </div>
    </div>
  );
}

function PlainAnswer({ text }: { text: string }) {
  const stretches = useMemo(() => stretchesOf(plainParts(text)), [text]);
  return (
    <div class="answer" aria-busy="true">
      {stretches.map((parts, place) => (
        <PlainStretch key={place} parts={parts} />
      ))}
    </div>
  );
}

function PlainStretch({ parts }: { parts: PlainPart[] }) {
  // Only the last stretch grows, so the others are not drawn again.
  return useMemo(
    () => <div>{parts.map(plainBlock)}</div>,
    parts.flatMap(({ kind, text }) => [kind, text]),
  );
}

function plainBlock({ kind, text }: PlainPart, place: number) {
  if (kind === 'code') return <GrowingText key={`code ${place}`} class="native-code-block" text={text} />;
  // The blank lines around a code block would double the gap that it has anyway.
  return <GrowingText key={place} text={text.replace(/^\n+/, '').trimEnd()} />;
}

function RichAnswer({ elements }: { elements: Node[] }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => place.current?.replaceChildren(...elements), [elements]);
  return <div ref={place} class="answer" />;
}
