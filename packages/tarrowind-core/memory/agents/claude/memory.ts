/*
 * Finds the folder in which Claude Code keeps its memory of a workspace and turns its index and
 * topic files into items. The settings and the repository's roots give the candidates, and the
 * first that exists is read. All steps share one HostReader, which gathers items, notes, skips and
 * counts until the status is drawn from them. The index is read before the topics, since the
 * counts depend on that order. If only a repository's own settings led to the folder, the items
 * are rated anew at the end, and the person has to pick.
 */
import { basename, dirname, resolve } from 'node:path';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { lastComponent } from '../../host-files/display-paths.ts';
import type { DirEntry } from '../../host-files/file-access.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { rateItemScope } from '../../host-files/item-scope.ts';
import { isMarkdownName, linesOf } from '../../host-files/markdown-text.ts';
import { isScrap } from '../../host-files/scraps.ts';
import { titleSlug } from '../../host-files/secret-free.ts';
import { fnv1aHex } from '../../host-files/text-identity.ts';
import { claudeMemoryCandidates, claudeMemoryRoots, placeNamedByRepository } from './memory-folders.ts';
import { isProse, parseIndexLine, parseTopicFile } from './memory-formats.ts';
import { type ClaudeSettings, SETTINGS_ORDER } from './settings.ts';

const INDEX = 'MEMORY.md';

export async function readClaudeMemory(
  home: string,
  workspaceRoot: string,
  settings: ClaudeSettings = {},
): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  const reader = new HostReader('claude', 'memory', home, root);
  const { candidates, customFrom, notes } = claudeMemoryCandidates(home, await claudeMemoryRoots(home, root), settings);
  reader.notes.push(...notes);
  const switches = SETTINGS_ORDER.map((source) => settings[source]?.autoMemoryEnabled);
  // The first source with a true or false decides, so a local true hides a project's false. If
  // none has one, the memory counts as on.
  const isOff = switches.find((value) => typeof value === 'boolean') === false;

  const folder = await firstFolder(reader, candidates);
  if (!folder) return reader.result(isOff ? 'disabled' : 'no_memories_yet');
  const place = await placeNamedByRepository(folder, customFrom, { home, root });
  // What the user picks from there must not hold for the next folder that the repository names.
  const custom = place === undefined ? 'custom' : `custom-${fnv1aHex(place)}`;
  // Without a custom folder the key holds the project's folder name: for
  // .claude/projects/-home-shop/memory it is "-home-shop".
  await readFolder(reader, folder, `claude:memory:${customFrom ? custom : basename(dirname(folder))}/`);
  const needsPick = place !== undefined && reader.items.length > 0;
  if (needsPick) await suggestOnly(reader, folder, root);

  if (!isOff) return reader.result(needsPick ? 'unscoped' : reader.itemsStatus());
  if (reader.items.length === 0) return reader.result('disabled');
  reader.notes.push(`Claude auto-memory is off — ${reader.items.length} earlier memories found.`);
  return reader.result('disabled_with_history', { flags: needsPick ? ['unscoped'] : [] });
}

/**
 * Replaces the in_root that readIndex and readTopic gave each item, so it has to run after
 * readFolder.
 */
async function suggestOnly(reader: HostReader, folder: string, root: string): Promise<void> {
  for (const item of reader.items) {
    await restWhenDue();
    item.scope = rateItemScope({ ...item, inWorkspace: false }, { root });
  }
  const place = reader.display(folder);
  reader.notes.push(
    `Only settings that came with this repository name ${place}, so you pick what is shared from there.`,
  );
}

async function firstFolder(reader: HostReader, candidates: string[]): Promise<string | undefined> {
  // One after the other, as the order of the candidates is their rank.
  for (const candidate of candidates) if (await reader.isDir(candidate)) return candidate;
  return undefined;
}

async function readFolder(reader: HostReader, folder: string, keyPrefix: string): Promise<void> {
  reader.addSource(folder);
  reader.keyPrefix = keyPrefix;
  const entries = (await reader.list(folder)).filter(({ name }) => isMarkdownName(name));
  const index = entries.find(({ name }) => name === INDEX);
  const topics = entries.filter((entry) => entry !== index).sort((a, b) => compareTexts(a.name, b.name));

  // In lower case, because a link in the index may be written in another case than the file's
  // name.
  if (index) await readIndex(reader, index, keyPrefix, new Set(topics.map(({ name }) => name.toLowerCase())));
  // Holds only while the reader has no items from before. With 4 items here and 7 after the
  // topics, topicFiles is 3.
  const indexEntries = reader.items.length;
  for (const topic of topics) await readTopic(reader, topic, keyPrefix);
  Object.assign(reader.counts, { indexEntries, topicFiles: reader.items.length - indexEntries });
}

async function readIndex(reader: HostReader, index: DirEntry, keyPrefix: string, topicNames: Set<string>) {
  const file = await reader.readText(index, hostReadLimits.memoryFileBytes);
  if (!file) return;
  let proseLines = 0;
  for (const line of linesOf(file.text)) {
    await restWhenDue();
    const bullet = parseIndexLine(line);
    if (!bullet) {
      if (isProse(line)) proseLines++;
      continue;
    }
    const { title, body, linkTarget = '' } = bullet;
    const linkedName = lastComponent(linkTarget);
    // A bullet whose topic file is there would only repeat it, so the file's own item stands for
    // both.
    if (isScrap(body) || topicNames.has(linkedName.toLowerCase())) continue;
    // The hash tells apart bullets with the same title. A bullet keeps its key when it is moved,
    // but gets a new one when its body changes.
    const item_key = `${keyPrefix}${INDEX}#${titleSlug(title, 40)}-${fnv1aHex(body)}`;
    const item = reader.addItem({ item_key, title, body, abs: index.abs, scope: 'in_root', updated_at: file.mtime });
    // Built like the key of a topic's item, though no such file was found among the topics.
    if (linkedName) item.linked_key = keyPrefix + linkedName;
  }
  if (proseLines > 0) {
    const lines = proseLines === 1 ? '1 line of MEMORY.md is' : `${proseLines} lines of MEMORY.md are`;
    reader.notes.push(`${lines} not shared: only list items are, each on one line.`);
  }
}

async function readTopic(reader: HostReader, topic: DirEntry, keyPrefix: string): Promise<void> {
  const file = await reader.readText(topic, hostReadLimits.memoryFileBytes);
  if (!file) return;
  const { name, body } = parseTopicFile(file.text.trim());
  if (isScrap(body)) {
    reader.skip(topic.abs, 'empty');
    return;
  }
  // || and not ??, so that an empty "name:" also falls back to the file's name: ports.md gives
  // "ports".
  const title = name || topic.name.slice(0, -'.md'.length);
  reader.addItem({
    item_key: keyPrefix + topic.name,
    title,
    body,
    abs: topic.abs,
    scope: 'in_root',
    updated_at: file.mtime,
  });
}
