/*
 * Gathers skill copies with equal content hashes into one group each, and works out from the roots
 * of a group's copies which agents load that text.
 */
import type { SkillAvailability } from '@tarrowind/shared/app-records/agent-files.ts';
import type { SkillHost } from '@tarrowind/shared/memory-agents.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { SkillInfo } from '../host-files/host-items.ts';
import { skillAvailability, skillHosts } from './skill-roots.ts';

export interface SkillCopy extends Pick<SkillInfo, 'locationId' | 'name' | 'places'> {
  item_key: string;
  displayPath: string;
  content_hash: string;
}

/** One skill, with all the places where the same text lies. */
export interface SkillGroup {
  content_hash: string;
  name: string;
  copies: SkillCopy[];
  availability: SkillAvailability;
  unavailableIn: SkillHost[];
}

export function groupSkillCopies(all: readonly SkillCopy[]): SkillGroup[] {
  // `Map.groupBy` keeps this order, so the copies of a group stand by path and the first one gives
  // the group its name.
  const byPath = all.toSorted((a, b) => compareTexts(a.displayPath, b.displayPath));
  const groups = Array.from(
    Map.groupBy(byPath, (copy) => copy.content_hash),
    ([content_hash, copies]) => {
      // One copy in a root that an agent reads is enough, so the roots of the copies are pooled
      // before asking.
      const availability = skillAvailability(copies.flatMap(({ places }) => places.map(({ rootId }) => rootId)));
      const unavailableIn = skillHosts.filter((host) => !availability[host]);
      return { content_hash, name: (copies[0] as SkillCopy).name, copies, availability, unavailableIn };
    },
  );
  // The hash settles the order of groups with equal names.
  return groups.sort((a, b) => compareTexts(a.name, b.name) || compareTexts(a.content_hash, b.content_hash));
}
