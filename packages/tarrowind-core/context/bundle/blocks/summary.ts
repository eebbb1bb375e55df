/*
 * Condenses a resolve payload's bundle into one comma-separated line of counts. Skills, memory,
 * goals, schemas and decisions show even at zero; the later entries turn falsy when they have
 * nothing to say, and the filter drops those before the join.
 */
import type { ResolveBundle, ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { showsRequiredCore } from '../bundle-items.ts';
import { around } from './text-helpers.ts';

/** What a bundle holds, in one line: "0 skills, 2 memory facts, 1 goal, 0 schemas, 0 decisions, 1 pinned". */
export function bundleSummary({ bundle }: ResolvePayload): string {
  // The primary skill is added to the total: with 2 supporting skills it reads "3 skills (1
  // primary, 2 supporting)".
  const supporting = bundle.supporting_skills.length;
  return [
    bundle.primary_skill
      ? `${counted(supporting + 1, 'skill')} (1 primary, ${supporting} supporting)`
      : counted(supporting, 'skill'),
    counted(bundle.memory.length, 'memory fact'),
    counted(bundle.goals.length, 'goal'),
    counted(bundle.schemas.length, 'schema'),
    counted(bundle.decisions?.length ?? 0, 'decision'),
    showsRequiredCore(bundle) && requiredCoreSummary(bundle),
    around('', bundle.pinned?.length, ' pinned'),
    around('', bundle.session_working?.length, ' session-working'),
    bundle.architecture && `architecture: ${bundle.architecture.component_name}`,
  ]
    .filter(Boolean)
    .join(', ');
}

function requiredCoreSummary({ required_core = [], required_core_status: receipt }: ResolveBundle): string {
  const items = counted(required_core.length, 'required-core item');
  // Without a receipt the line makes no claim about completeness, just the count.
  if (!receipt) return items;
  if (receipt.complete) return `${items} (complete)`;
  return `${items} (INCOMPLETE: ${receipt.missing_ids.length} missing, ${counted(receipt.errors.length, 'error')})`;
}

/**
 * Adds a bare "s" to the noun unless the count is exactly 1, so it suits regular plurals only.
 */
function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
