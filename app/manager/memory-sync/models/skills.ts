/*
 * Turns the skill list into one row for each skill: its badges, which agents can read it, where
 * its copies lie and which resources it has. FERYL_SKILL_HOSTS sets the order of the agents that
 * read it and of the yes/no matrix, so all rows line up. With skills switched off no rows are
 * built.
 */
import type { SkillResource } from '@tarrowind/shared/app-records/agent-files.ts';
import type { FerylView, MemorySyncSkillRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { SkillList } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { FERYL_SKILL_HOSTS, type SkillHost } from '@tarrowind/shared/memory-agents.ts';
import {
  type BadgeModel,
  ferylFormatBytes,
  ferylHostLabel,
  ferylPlural,
  joinParts,
  stateBadge,
  waitsForInclude,
} from './words.ts';

const INVALID: BadgeModel = { label: 'Invalid SKILL.md', tone: 'warn' };

export function ferylSkillsModel(list: SkillList | null, { mode, prefs }: FerylView) {
  // Without saved preferences skills count as on, so an absent list then gives the empty line.
  const enabled = prefs?.skillsEnabled ?? true;
  return {
    enabled,
    paidLink: mode === 'paid' ? `Approve on ${buildSettings.siteName} to deliver` : null,
    emptyLine: enabled && !list?.skills.length ? 'No skills found.' : null,
    skills: enabled && list ? list.skills.map(skillRow) : [],
  };
}

export type SkillRowModel = ReturnType<typeof skillRow>;

function skillRow(skill: MemorySyncSkillRow) {
  const { availability, unavailableIn, copies } = skill;
  const names = (hosts: readonly SkillHost[]) => hosts.map(ferylHostLabel).join(', ');
  // Filters the fixed host list instead of reading the keys of availability, which keeps the names
  // in the same order in each row.
  const readers = FERYL_SKILL_HOSTS.filter((host) => availability[host]);
  // With two readers and one host in unavailableIn, the line reads "Works in A, B; not in C". The
  // second half comes from unavailableIn alone, so a host marked "no" in the matrix is named there
  // only if that list has it.
  const works = readers.length > 0 ? `Works in ${names(readers)}` : 'No agent reads it where it is';
  // toInclude carries the item keys of all copies, so that a decision covers the skill wherever it
  // lies. It is null when there is nothing for the user to include.
  return {
    key: skill.key,
    name: skill.name || skill.key || 'Unnamed skill',
    badges: [skill.valid ? null : INVALID, stateBadge(skill)].filter((badge) => badge !== null),
    availableLine: unavailableIn.length > 0 ? `${works}; not in ${names(unavailableIn)}` : works,
    matrix: FERYL_SKILL_HOSTS.map(
      (host): BadgeModel => ({
        label: `${ferylHostLabel(host)}: ${availability[host] ? 'yes' : 'no'}`,
        tone: availability[host] ? 'info' : 'muted',
      }),
    ),
    copiesLine: `${ferylPlural(copies.length, 'copy', 'copies')} on this machine`,
    copies: copies.map(({ displayPath }) => displayPath),
    toInclude: waitsForInclude(skill) || skill.reason === 'left_out' ? copies.map(({ item_key }) => item_key) : null,
    issues: skill.issues,
    resources: skill.resources.map(resourceLine),
  };
}

function resourceLine({ name, size, sha256 }: SkillResource): string {
  // A hashed resource of 2,048 bytes reads "name · 2 KiB · sha256 …" with the first 12 characters
  // of its hash.
  return joinParts(name, ferylFormatBytes(size), sha256 ? `sha256 ${sha256.slice(0, 12)}…` : 'not hashed');
}
