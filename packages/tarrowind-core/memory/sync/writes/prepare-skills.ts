/** A row for each group of identical skills, and the writes that keep a copy of it on the service. */
import type { SkillResource } from '@tarrowind/shared/app-records/agent-files.ts';
import type { MemorySyncSkillRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { isSkillDocumentPath } from '../../consolidation/document-paths.ts';
import { matchSuppressions } from '../../consolidation/suppressions.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import type { SkillGroup } from '../../skills/skill-groups.ts';
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';
import { askAboutForgottenItem } from '../consolidate.ts';
import { type Provenance, provenanceOf, provenanceText, safeNoteKey } from '../document-metadata.ts';
import { skillKeys } from '../matching/skill-keys.ts';
import { markRow, newRow } from '../report.ts';
import type { Run } from '../run-record.ts';
import {
  isResumed,
  managedMetadata,
  pendingKey,
  prepareProvenance,
  prepareText,
  type Source,
} from './planned-writes.ts';
import { freeze, prepareForDocument, resumeIfAccepted } from './prepare-for-document.ts';

/**
 * Cuts the list before its size is measured: of 70 hashed files the first 64 remain, and these may
 * shrink further to fit LONGEST_INVENTORY.
 */
const MOST_RESOURCES = 64;
const LONGEST_INVENTORY = 7600;

/**
 * Reports a row for every group, then plans a write for those with a wanted copy. A copy drops out
 * by an 'exclude' pick or by a matching suppression, and its group goes on while one wanted copy
 * is left. A run without skills returns before it touches the report.
 */
export async function prepareSkills(run: Run): Promise<void> {
  const { skills, state, report } = run;
  if (!skills) return;
  report.skillLocations = skills.locations;
  const items = new Map(skills.items.map((item) => [item.item_key, item]));
  const { suppressions = [] } = run;
  const included = skills.items.filter(({ item_key }) => state.items[item_key] !== 'exclude');
  const { kept, suggestions } = matchSuppressions(included, suppressions);
  const wantedKeys = new Set(kept.map(({ item_key }) => item_key));
  for (const changed of suggestions) {
    askAboutForgottenItem(run, items.get(changed.item_key) as HostItem, changed, suppressions);
  }
  const keys = skillKeys(skills.groups, state.docs.skill);

  for (const group of skills.groups) {
    await restWhenDue();
    const key = keys.get(group) as string;
    const copies = group.copies.map(({ item_key }) => items.get(item_key) as HostItem);
    const wanted = copies.filter(({ item_key }) => wantedKeys.has(item_key));
    // The first wanted copy supplies the body, date and resources of the write. With none wanted,
    // the row falls back on the group's first copy, so that its validity and issues still show.
    const [first] = wanted;
    const skillRow = newSkillRow(run, key, group, first ?? copies[0]);
    report.skills.push(skillRow);
    if (!first) {
      skillRow.state = 'excluded';
      // What was forgotten has a question, or a row in the list of such texts.
      if (copies.some(({ item_key }) => state.items[item_key] === 'exclude')) skillRow.reason = 'left_out';
      continue;
    }
    const source = sourceOf(key, group, first, wanted);
    run.skillRows.set(skillRow, source.row);
    prepareSkill(run, source);
  }
}

function prepareSkill(run: Run, source: Source): void {
  const { row } = source;
  const { documents } = run;
  const record = run.state.docs.skill[row.key];
  const named = documents.named('skill', record?.path ?? row.path, safeNoteKey(row.key));
  const document = documents.claim([documents.get(record?.document_id), ...named]);
  // A claimed document takes the general path. Without one, the record decides, provided that the
  // path is one for skill documents; any other path ends as an error row with nothing planned.
  if (document) prepareForDocument(run, source, document);
  else if (isSkillDocumentPath(row.path)) prepareByRecord(run, source, record);
  else markRow(row, 'error', 'feryl_unsafe_path');
}

/** The edition does not list skills, so the record is all that is known of the document. */
function prepareByRecord(run: Run, source: Source, record: MemorySyncDocRecord | undefined): void {
  const { row } = source;
  if (record) {
    row.document_id = record.document_id;
    row.path = record.path;
    record.item_keys = row.item_keys;
  }
  // A skill with no record counts as changed. That is what lets the last branch below read
  // `record` without a check: it is reached when `changed` is false, so a record exists.
  const changed = !record || lastSourceHash(record) !== source.content_hash;
  if (changed) resumeIfAccepted(run, source);
  else delete run.state.pending[pendingKey(row)];
  const resumed = isResumed(run, row);

  if (record?.conflict && !resumed) {
    // Asked even of an unchanged skill: nothing else would ever lift this freeze.
    freeze(run, source, true);
  } else if (!run.pulled && (changed || resumed)) {
    // Without a pull no text is planned in this pass. The row gives the run's own blocking reason,
    // or 'pull_failed' when there is none.
    markRow(row, 'waiting', run.report.blocked ?? 'pull_failed');
  } else if (changed || resumed) {
    prepareText(run, source, record ? 'update' : 'create');
  } else if (record.provenance !== provenanceText(source.provenance) && run.report.mode === 'feryl') {
    // Just the provenance differs here. The source's body can serve as the known content, because
    // its hash equals the last one recorded for this document.
    const known = { id: record.document_id, version_number: record.version, title: record.title, content: source.body };
    prepareProvenance(run, source, known, managedMetadata(source));
  }
}

/**
 * 'synced' is a starting value, which prepareSkills replaces for an excluded group. With no item,
 * the row counts as invalid and has no issues or resources.
 */
function newSkillRow(run: Run, key: string, group: SkillGroup, item: HostItem | undefined): MemorySyncSkillRow {
  const { name, content_hash, availability, unavailableIn } = group;
  const { valid = false, issues = [], resources = [] } = item?.skill ?? {};
  return {
    key,
    name,
    content_hash,
    copies: group.copies.map(({ item_key, displayPath, locationId }) => ({ item_key, displayPath, locationId })),
    availability,
    unavailableIn,
    valid,
    issues: issues.map(({ message }) => message),
    resources,
    document_id: run.state.docs.skill[key]?.document_id ?? null,
    state: 'synced',
  };
}

/**
 * `copies` holds the wanted ones alone, so the hosts, item keys and total leave out excluded
 * copies. The sources share the group's one hash, hence no disagreement between agents.
 */
function sourceOf(key: string, { name, content_hash }: SkillGroup, first: HostItem, copies: HostItem[]): Source {
  const provenance = provenanceOf(
    copies.map(({ host }) => host),
    copies.map(({ host, displayPath }) => ({ h: host, p: displayPath, c: content_hash })),
  );
  const row = newRow('skill', key, {
    title: name,
    vextal_hosts: provenance.hosts,
    sources_total: copies.length,
    agents_disagree: false,
    item_keys: copies.map(({ item_key }) => item_key),
  });
  const extra = inventory(provenance, first.skill?.resources ?? []);
  return { row, body: first.body, content_hash, updated_at: first.updated_at, provenance, extra };
}

/** As many of the files beside the skill as the service's room for metadata takes. */
function inventory({ hosts, sources }: Provenance, all: SkillResource[]): Record<string, unknown> {
  // The filter makes a new array, so the pops below shorten this list and not the skill's own.
  // Files without a hash take up none of the 64 places.
  const resources = all.filter(({ sha256 }) => sha256).slice(0, MOST_RESOURCES);
  const listed = { vextal_skill_inventory: true, vextal_skill_resources: resources };
  // Measured anew at each turn, because `resources` shrinks. Hosts and sources count too: if they
  // take 7000 characters, about 600 remain for the inventory. An empty list ends the loop,
  // whatever the length.
  const length = () => JSON.stringify({ vextal_hosts: hosts, vextal_sources: sources, ...listed }).length;
  while (resources.length > 0 && length() > LONGEST_INVENTORY) resources.pop();
  return listed;
}
