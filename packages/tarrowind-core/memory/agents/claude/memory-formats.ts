/** The two forms of Claude Code's memory: the list in MEMORY.md, and a file for each topic. */
import { cutFrontMatter } from '../../host-files/front-matter.ts';
import { linesOf } from '../../host-files/markdown-text.ts';
import { cutTitle } from '../../host-files/secret-free.ts';

export interface IndexBullet {
  title: string;
  body: string;
  linkTarget?: string;
}

/** Null for a line that is no bullet. */
export function parseIndexLine(line: string): IndexBullet | null {
  const marker = /^\s*[-*]\s/.exec(line)?.[0];
  const text = marker ? line.slice(marker.length).trim() : '';
  if (!text) return null;

  const link = /\[([^[\]]+)\]\(([^)]{1,2048})\)/.exec(text);
  if (!link) return { title: cutTitle((text.split(/\s[—:-]\s/, 1)[0] ?? text).trim(), 120), body: text };
  const [whole, linkText = '', target = ''] = link;
  const title = linkText.trim();
  const rest = text.slice(link.index + whole.length).replace(/^\s*[—:-]?\s*/, '');
  return { title, body: rest ? `${title} — ${rest}` : title, linkTarget: target.trim() };
}

/** Whether a line that is no bullet says something: it is no heading, rule or comment either. */
export function isProse(line: string): boolean {
  return /[\p{L}\p{N}]/u.test(line) && !/^\s*(#{1,6}\s|<!--)/.test(line);
}

/** Claude Code writes the front matter line by line; it need not be YAML. */
export function parseTopicFile(text: string): { name: string | undefined; body: string } {
  const { block = '', body } = cutFrontMatter(text);
  const nameLine = linesOf(block).find((line) => line.startsWith('name:'));
  return { name: nameLine?.slice('name:'.length).trim(), body: body.trim() || text };
}
