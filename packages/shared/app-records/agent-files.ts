/** What the windows are told about the coding agents' own memory, plan and skill files. */
import type { SkillHost } from '../memory-agents.ts';

/** How surely an item belongs to the workspace. */
export type ItemScope = 'in_root' | 'suggested' | 'unscoped';

/** How the reading of one agent's memories or plans went. */
export type HostReadStatus =
  | 'waiting'
  | 'unscoped'
  | 'no_memories_yet'
  | 'needs_attention'
  | 'disabled'
  | 'disabled_with_history'
  | 'format_unsupported'
  | 'shadowed_by_override';

export type SkipReason =
  | 'unreadable'
  | 'symlink'
  | 'too_large'
  | 'file_cap'
  | 'host_byte_cap'
  | 'too_deep'
  | 'empty'
  | 'format_unsupported'
  | 'other_root'
  | 'excluded';

/** A file or folder that was passed over, and why. */
export interface SkipRecord {
  displayPath: string;
  reason: SkipReason;
  detail?: string;
}

export interface Checklist {
  total: number;
  done: number;
}

/** Which agents load a skill. */
export type SkillAvailability = Record<SkillHost, boolean>;

/** A file beside a SKILL.md. One that is too large or can't be read has no digest. */
export interface SkillResource {
  name: string;
  size: number;
  sha256: string | null;
}

/** A folder in which skills are looked for. */
export interface SkillLocation {
  id: string;
  scope: 'project' | 'user';
  displayPath: string;
  exists: boolean;
  skills: number;
  /** Its agent is not known for sure to load skills from there. */
  unverified: boolean;
}

export interface OverCapEntry {
  key: string;
  title: string;
  vextal_hosts: string[];
  sources_total: number;
  item_keys: string[];
  picked: boolean;
}

/** There are more notes than the edition takes: which fit, and which don't. */
export interface OverCapReport {
  cap: number;
  total: number;
  fits: OverCapEntry[];
  overflow: OverCapEntry[];
  /** How many notes the user picked. */
  picked: number;
  overPicked: boolean;
}
