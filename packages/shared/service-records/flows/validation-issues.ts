/** How the checks of a flow's graph and of a pack tell what they find. */
import type { z } from 'zod';
import { refuse } from '../../contracts/fields.ts';

export interface FlowValidationIssue {
  /** Field names and list indexes joined by dots, such as "stages.2.transitions.0.target". */
  path: string;
  code: string;
  message: string;
}

/** Collects the issues of one check, in the order in which it finds them. */
export class IssueList {
  readonly found: FlowValidationIssue[] = [];

  add(path: string, code: string, message: string): void {
    this.found.push({ path, code, message });
  }

  /** Adds each entry that repeats an earlier one, whatever their case, and names the first of them. */
  reportDuplicates(entries: readonly string[], basePath: string, code: string): void {
    const firstIndexes = new Map<string, number>();
    for (const [index, entry] of entries.entries()) {
      const first = firstIndexes.get(entry.toLowerCase());
      if (first === undefined) firstIndexes.set(entry.toLowerCase(), index);
      else this.add(`${basePath}.${index}`, code, `${quoted(entry)} duplicates entry ${first}`);
    }
  }
}

export function quoted(value: string): string {
  return JSON.stringify(value);
}

/** Holds a rule back until the record's fields are faultless. Without it, a rule runs beside the length checks. */
export const ONCE_FIELDS_PASS = { when: ({ issues }: z.core.ParsePayload) => issues.length === 0 };

export function refuseIssues(context: z.RefinementCtx, issues: readonly FlowValidationIssue[]): void {
  for (const { path, code, message } of issues) {
    const keys = path.split('.').map((key) => (/^\d+$/.test(key) ? Number(key) : key));
    refuse(context, keys, `${code}: ${message}`);
  }
}
