/*
 * Turns Markdown text into a plan with a title, a body and a count of its checkboxes.
 */
import type { Checklist } from '@tarrowind/shared/app-records/agent-files.ts';
import { splitFrontMatter } from '../host-files/front-matter.ts';
import type { PlanInfo } from '../host-files/host-items.ts';
import { firstFilled, firstHeading, subHeadings, titleFromFileName } from '../host-files/markdown-text.ts';
import { cutTitle } from '../host-files/secret-free.ts';

/**
 * `[^\S\r\n]` is white space other than a line break, which keeps a match on one line. "-[ ] e"
 * has no space after its marker and does not count.
 */
const CHECKBOX = /^[^\S\r\n]*(?:[-*+]|\d+[.)])[^\S\r\n]+\[([ xX/~-])\]/gm;

export interface ParsedPlan {
  title: string;
  body: string;
  plan: PlanInfo;
}

/** Null when there is no text. */
export function parseMarkdownPlan(text: string, fileName: string, fallbackTitle?: string): ParsedPlan | null {
  const { data, invalid, body: afterBlock } = splitFrontMatter(text);
  // Text between two rules can look like front matter; if it is invalid, the whole text is kept.
  const body = (invalid ? text : afterBlock).trim();
  if (!body) return null;
  const title =
    firstFilled(data?.title) ??
    firstHeading(body) ??
    firstHeading(body, 2) ??
    fallbackTitle ??
    titleFromFileName(fileName);
  return {
    title: cutTitle(title),
    body,
    plan: { checklist: countChecklist(body), overview: null, headings: subHeadings(body) },
  };
}

export function countChecklist(text: string): Checklist | null {
  const marks = Array.from(text.matchAll(CHECKBOX), ([, mark]) => mark?.toLowerCase());
  // Marks such as `~` and `-` add to the total but not to what is done.
  return marks.length === 0 ? null : { total: marks.length, done: marks.filter((mark) => mark === 'x').length };
}
