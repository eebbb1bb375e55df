import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { GrowingText } from '../../../windows/look/layout/GrowingText.tsx';
import type { AnswerNode } from './answer-nodes.ts';
import { parseInWorker } from './parse-in-worker.ts';
import { plainParts } from './plain-parts.ts';
import { renderAnswer } from './render-answer.ts';
import './answer.css';

interface AnswerProps {
  text: string;
  /** The task has ended. Until then, and until it is parsed, the answer is plain text and code blocks. */
  finished: boolean;
}

/** What an agent has answered. It is an outsider's text: markup, links and images are shown, never run or fetched. */
export function Answer({ text, finished }: AnswerProps) {
  const [parsed, setParsed] = useState<{ text: string; nodes: AnswerNode[] | null }>();
  useLayoutEffect(() => {
    if (!finished) return;
    const unwanted = new AbortController();
    void parseInWorker(text, unwanted.signal).then((nodes) => unwanted.signal.aborted || setParsed({ text, nodes }));
    return () => unwanted.abort();
  }, [text, finished]);

  if (!finished || parsed?.text !== text) return <PlainAnswer text={text} />;
  if (parsed.nodes) return <RichAnswer nodes={parsed.nodes} />;
  return (
    <div class="answer">
      <GrowingText text={text} />
    </div>
  );
}

function PlainAnswer({ text }: { text: string }) {
  const parts = useMemo(() => plainParts(text), [text]);
  return (
    <div class="answer" aria-busy="true">
      {parts.map(({ kind, text }, place) =>
        kind === 'code' ? (
          <GrowingText key={`code ${place}`} class="native-code-block" text={text} />
        ) : (
          // The blank lines around a code block would double the gap that it has anyway.
          <GrowingText key={place} text={text.replace(/^\n+/, '').trimEnd()} />
        ),
      )}
    </div>
  );
}

function RichAnswer({ nodes }: { nodes: AnswerNode[] }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (place.current) renderAnswer(place.current, nodes);
  }, [nodes]);
  return <div ref={place} class="answer" />;
}
