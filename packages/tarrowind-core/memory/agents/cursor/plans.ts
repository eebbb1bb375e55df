/*
 * Reads Cursor's plan files from the workspace and the home folder and turns them into titles,
 * texts and checklists. The folders and the file format go to the shared folder reader, which
 * calls the parser back with a file's text and name. Text without front matter is passed on to the
 * plain Markdown parser.
 */
import { join, resolve } from 'node:path';
import { splitFrontMatter } from '../../host-files/front-matter.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader } from '../../host-files/host-reader.ts';
import { firstFilled, firstHeading, subHeadings, titleFromFileName } from '../../host-files/markdown-text.ts';
import { cutTitle } from '../../host-files/secret-free.ts';
import { countChecklist, type ParsedPlan, parseMarkdownPlan } from '../markdown-plan.ts';
import { readPlanFolders } from '../plan-files.ts';

const DONE = ['completed', 'done', 'cancelled'];

export function readCursorPlans(home: string, workspaceRoot: string): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  const folders = [
    { folder: join(root, '.cursor', 'plans'), keyPrefix: 'cursor:plan:workspace/', inWorkspace: true },
    { folder: join(home, '.cursor', 'plans'), keyPrefix: 'cursor:plan:user/', inWorkspace: false },
  ];
  const format = { accept: (name: string) => /\.plan\.md$/i.test(name), parse: parseCursorPlan };
  return readPlanFolders(new HostReader('cursor', 'plan', home, root), root, folders, format);
}

/** Cursor keeps a plan's overview and to-do list in the front matter; they become part of its text. */
export function parseCursorPlan(text: string, fileName: string): ParsedPlan | null {
  const { present, data, body: afterBlock } = splitFrontMatter(text);
  if (!present) return parseMarkdownPlan(text, fileName);
  const listed = data?.todos ?? [];
  if (!data || !Array.isArray(listed)) return null;

  const prose = afterBlock.trim();
  const overview = firstFilled(data.overview);
  const todos = listed.flatMap((todo) => {
    // The id stands in for missing content. An entry with neither, or one that is no map, is
    // dropped.
    const task = todo instanceof Map && firstFilled(todo.get('content'), todo.get('id'));
    return task ? [{ task, done: DONE.includes(firstFilled(todo.get('status')) ?? 'pending') }] : [];
  });
  const boxes = todos.map(({ task, done }) => `- [${done ? 'x' : ' '}] ${task}`).join('\n');
  // This is a plain substring check: an overview "Why" is left out when the prose says "Why not".
  const parts = [overview && !prose.includes(overview) && overview, prose, boxes && `## Todos\n\n${boxes}`];
  const body = parts.filter(Boolean).join('\n\n');
  if (!body) return null;

  const title = cutTitle(firstFilled(data.name) ?? firstHeading(prose) ?? titleFromFileName(fileName));
  // Once there is a to-do list, boxes in the prose no longer count.
  const checklist = boxes
    ? { total: todos.length, done: todos.filter(({ done }) => done).length }
    : countChecklist(prose);
  return { title, body, plan: { checklist, overview, headings: subHeadings(prose) } };
}
