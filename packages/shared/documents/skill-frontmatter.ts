/*
 * Judges the name and description of a skill and gathers the problems as codes with messages.
 * Front matter that is broken or absent ends the check with a single issue; otherwise the name's
 * issues come first, then the description's. Both values are trimmed beforehand, and one that is
 * not a string counts as missing.
 */
import { countCodePoints } from '../text/cut-text.ts';

/**
 * Both limits count code points, not UTF-16 units, and are inclusive: 64 characters pass, 65 do
 * not.
 */
export const SKILL_NAME_MAX_CHARS = 64;
export const SKILL_DESCRIPTION_MAX_CHARS = 1024;

export interface SkillFrontmatterIssue {
  code:
    | 'frontmatter_invalid'
    | 'frontmatter_missing'
    | 'name_missing'
    | 'name_too_long'
    | 'name_invalid'
    | 'name_folder_mismatch'
    | 'description_missing'
    | 'description_too_long';
  message: string;
}

/**
 * What is wrong with the front matter of a SKILL.md; empty when it is acceptable.
 * `present`: the file had a front matter block. `invalid`: the block is not YAML.
 */
export function validateSkillFrontmatter(
  frontmatter: Record<string, unknown> | null | undefined,
  folderName: string,
  { present, invalid }: { present: boolean; invalid: boolean },
): SkillFrontmatterIssue[] {
  // Must come before the check for absence: a block that cannot be parsed may leave no values
  // either, and would then be reported as missing.
  if (invalid) return [{ code: 'frontmatter_invalid', message: 'Frontmatter is not valid YAML.' }];
  if (!frontmatter || !present) return [{ code: 'frontmatter_missing', message: 'SKILL.md has no frontmatter.' }];
  return [...nameIssues(trimmed(frontmatter.name), folderName), ...descriptionIssues(trimmed(frontmatter.description))];
}

/**
 * An empty name gives one issue only. For any other name the three checks are independent, so 65
 * times "a" in another folder is both too long and a mismatch.
 */
function nameIssues(name: string, folderName: string): SkillFrontmatterIssue[] {
  if (!name) return [{ code: 'name_missing', message: 'name is required.' }];
  const issues: SkillFrontmatterIssue[] = [];
  if (countCodePoints(name) > SKILL_NAME_MAX_CHARS) {
    issues.push({ code: 'name_too_long', message: `name must be ≤${SKILL_NAME_MAX_CHARS} characters.` });
  }
  // Finds a character that is not allowed, or a hyphen at the start, doubled, or at the end.
  // Letters of any script count if they are lowercase, so "größe-2" passes; the `u` flag is what
  // makes `\p` work.
  if (/[^\p{Ll}\p{N}-]|^-|--|-$/u.test(name)) {
    issues.push({
      code: 'name_invalid',
      message: 'name must be lowercase letters, digits and single hyphens, not starting or ending with a hyphen.',
    });
  }
  if (name !== folderName) {
    issues.push({ code: 'name_folder_mismatch', message: `name "${name}" does not match folder "${folderName}".` });
  }
  return issues;
}

function descriptionIssues(description: string): SkillFrontmatterIssue[] {
  if (!description) return [{ code: 'description_missing', message: 'description is required.' }];
  if (countCodePoints(description) <= SKILL_DESCRIPTION_MAX_CHARS) return [];
  return [{ code: 'description_too_long', message: `description must be ≤${SKILL_DESCRIPTION_MAX_CHARS} characters.` }];
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
