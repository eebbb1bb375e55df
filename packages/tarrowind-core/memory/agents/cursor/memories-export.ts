/** Cursor keeps its memories to itself; the user can export them into a file and pick that. */
import { basename, resolve } from 'node:path';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { cutFrontMatter } from '../../host-files/front-matter.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { firstHeading, linesOf } from '../../host-files/markdown-text.ts';
import { isScrap } from '../../host-files/scraps.ts';
import { cutTitle, titleSlug } from '../../host-files/secret-free.ts';
import { DistinctKeys, fnv1aHex, normalizeLineBreaks } from '../../host-files/text-identity.ts';

const LONGEST_TITLE = 120;

interface ExportEntry {
  title: string;
  body: string;
}

export async function readCursorExport(path: string, home: string, workspaceRoot: string): Promise<HostReadResult> {
  const abs = resolve(path);
  const reader = new HostReader('cursor', 'memory', home, resolve(workspaceRoot));
  // The path alone decides the first two refusals, before any text is read.
  if (!/\.mdc?$/i.test(abs)) {
    reader.skip(abs, 'format_unsupported', 'expected a .mdc or .md export');
    return reader.result('format_unsupported');
  }
  // Either kind of slash fits, and the folder may lie at any depth, so the rules of another
  // project are refused too.
  if (/[\\/]\.cursor[\\/]rules[\\/]/.test(abs)) {
    reader.skip(abs, 'excluded', 'Cursor rules are instructions, not memories');
    reader.notes.push(memoryFailures.rulesAreNoExport);
    return reader.result('needs_attention');
  }

  const file = await reader.readText(abs, hostReadLimits.memoryFileBytes);
  if (!file) return reader.result(reader.itemsStatus());
  reader.addSource(abs);
  const keys = new DistinctKeys();
  // Only the base name goes into the key: an export moved to another folder keeps its keys, a
  // renamed one gets new ones.
  const keyPrefix = `cursor:memory:export-${fnv1aHex(basename(abs))}#`;
  for (const { title, body } of parseCursorExport(file.text)) {
    await restWhenDue();
    // The hash of the body parts entries that share a title. Wholly equal ones are numbered in
    // file order.
    const item_key = keys.take(`${keyPrefix}${titleSlug(title, 40)}-${fnv1aHex(body)}`);
    reader.addItem({ item_key, title, body, abs, scope: 'in_root', updated_at: file.mtime });
  }
  if (reader.items.length > 0) return reader.result('waiting');
  reader.skip(abs, 'format_unsupported');
  return reader.result('format_unsupported');
}

/** An export is a list, or sections, or one memory. */
export function parseCursorExport(text: string): ExportEntry[] {
  const body = normalizeLineBreaks(cutFrontMatter(text).body).trim();
  const bullets = bulletsOf(body);
  // One top-level bullet is enough to make the text a list: headings and prose are then dropped,
  // even if every bullet turns out to be a scrap.
  if (bullets.length > 0) {
    return bullets.flatMap((bullet) => (isScrap(bullet) ? [] : { title: opening(bullet), body: bullet }));
  }
  // The first part is what stands before the first "## ", and it is dropped. Without such a
  // heading there are no further parts.
  const [, ...sections] = body.split(/^## /m);
  if (sections.length > 0) return sections.map(toSection).filter((section) => section.title && section.body);
  return isScrap(body) ? [] : [{ title: firstHeading(body) ?? opening(body), body }];
}

/**
 * A bullet stays open until a blank line. Lines indented by two or more join it with a space, a
 * nested dash included; an unindented line is passed over without closing it.
 */
function bulletsOf(body: string): string[] {
  const bullets: string[][] = [];
  let open: string[] | undefined;
  for (const line of linesOf(body)) {
    if (/^[-*]\s/.test(line)) {
      open = [line.slice(1).trim()];
      bullets.push(open);
    } else if (!line.trim()) {
      open = undefined;
    } else if (/^\s\s/.test(line)) {
      open?.push(line.trim());
    }
  }
  return bullets.map((lines) => lines.join(' ').trim());
}

function toSection(section: string): ExportEntry {
  const [heading = ''] = section.split('\n', 1);
  // The cut uses the length of the untrimmed heading, so the body starts exactly at the line
  // break.
  return { title: cutTitle(heading.trim(), LONGEST_TITLE), body: section.slice(heading.length).trim() };
}

/** The words before the first separator, or the first sentence. */
function opening(text: string): string {
  // A dash or colon needs white space on both sides, so "Zones: far" stays whole. If nothing
  // stands before the separator, the whole text is the title.
  return cutTitle(text.split(/\s[—:-]\s|[.!?](?:\s|$)/, 1)[0]?.trim() || text, LONGEST_TITLE);
}
