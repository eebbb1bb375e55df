/** What a pack manifest's fields cannot say: that its ids and paths are unique, safe and of the right kind. */
import { RESULT_CONTRACT_SCHEMA_ID } from './identifiers.ts';
import { type FlowValidationIssue, IssueList, quoted } from './validation-issues.ts';

/**
 * These lists hold entries with a path. Their order here fixes the positions in the joined list
 * that checkPaths builds, and so the entry numbers in its duplicate reports.
 */
const FILE_LISTS = ['roles', 'schemas', 'policies', 'evals'] as const;

/**
 * The part of a manifest that these checks read. Model roles stand apart from the file lists
 * because they have an id but no path.
 */
interface PackContents extends Record<(typeof FILE_LISTS)[number], readonly { id: string; path: string }[]> {
  flow: string;
  model_roles: readonly { id: string; independence: { compare_against_roles: readonly string[] } | null }[];
}

/**
 * The order decides which problem is told, because packPathProblem stops at the first match. For
 * example, `\..\a` breaks the first, the forward-slash and the dot-segment rules, and is reported
 * as not relative. The patterns have no `g` flag, so `test` keeps no position between calls.
 */
const UNSAFE_PATHS: [pattern: RegExp, problem: string][] = [
  [/^[/\\]/, 'path must be relative'],
  [/^[A-Za-z][A-Za-z0-9+.-]*:/, 'drive-qualified paths and URI schemes are not allowed'],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what a path must not hold
  [/[\x00-\x1f\x7f]/, 'control characters are not allowed'],
  [/%(2e|2f|5c)/i, 'encoded path traversal is not allowed'],
  [/\\/, 'path must use forward slashes'],
  [/(^|\/)\.\.?(\/|$)/, 'path traversal and dot segments are not allowed'],
  [/(^|\/)(\/|$)/, 'path cannot contain empty segments'],
];

const YAML_FILE = /\.ya?ml$/i;
/**
 * Unlike YAML_FILE this heeds case, and the name must be a whole segment: `SKILL.md` and
 * `a/SKILL.md` match, `skill.md` and `MYSKILL.md` do not.
 */
const SKILL_FILE = /(^|\/)SKILL\.md$/;

/** The first reason why a path inside a pack is unsafe, or undefined if it is safe. */
export function packPathProblem(path: string): string | undefined {
  return UNSAFE_PATHS.find(([pattern]) => pattern.test(path))?.[1];
}

/** Every issue of a manifest whose fields are valid, in the order in which the service reports them. */
export function validatePackManifest(manifest: PackContents): FlowValidationIssue[] {
  // The checks append to this one list, so the order of the calls below is the order of the
  // report.
  const issues = new IssueList();
  checkIds(manifest, issues);
  checkIndependence(manifest, issues);
  checkPaths(manifest, issues);
  checkFileKinds(manifest, issues);
  // The comparison is exact, so the same id in upper case does not count as the result contract.
  if (!manifest.schemas.some(({ id }) => id === RESULT_CONTRACT_SCHEMA_ID)) {
    issues.add('schemas', 'missing_result_contract', `manifest must include ${RESULT_CONTRACT_SCHEMA_ID}`);
  }
  return issues.found;
}

function checkIds(manifest: PackContents, issues: IssueList): void {
  // The type leaves out `flow`, a plain string without an id. Each list is checked by itself, so a
  // role and a policy may share an id.
  const check = (field: Exclude<keyof PackContents, 'flow'>, code: string) => {
    const ids = manifest[field].map(({ id }) => id);
    issues.reportDuplicates(ids, field, code);
  };
  check('roles', 'duplicate_role_id');
  check('schemas', 'duplicate_schema_id');
  check('policies', 'duplicate_policy_id');
  check('evals', 'duplicate_eval_id');
  check('model_roles', 'duplicate_model_role_id');
}

/** A role that judges independently must name authors: other roles, which do not judge themselves. */
function checkIndependence({ model_roles }: PackContents, issues: IssueList): void {
  // If two roles share an id, the later one replaces the earlier here, and references are judged
  // by it.
  const byId = new Map(model_roles.map((role) => [role.id, role]));
  for (const [roleIndex, { id, independence }] of model_roles.entries()) {
    if (!independence) continue;
    const at = `model_roles.${roleIndex}.independence.compare_against_roles`;
    issues.reportDuplicates(independence.compare_against_roles, at, 'duplicate_independence_reference');

    for (const [index, otherId] of independence.compare_against_roles.entries()) {
      const other = byId.get(otherId);
      // This test must come before the next one: the role has a policy of its own, so a reference
      // to itself would otherwise be reported as a reference to a role that is not an author.
      if (otherId === id) {
        const message = 'a model role cannot require independence from itself';
        issues.add(`${at}.${index}`, 'self_referential_model_independence', message);
      } else if (other?.independence) {
        const message = `independence policy must compare against an author role; ${quoted(otherId)} declares its own independence policy`;
        issues.add(`${at}.${index}`, 'independence_reference_not_author', message);
      } else if (!other) {
        const message = `independence policy references undeclared model role ${quoted(otherId)}`;
        issues.add(`${at}.${index}`, 'missing_independence_model_role', message);
      }
    }
  }
}

function checkPaths(manifest: PackContents, issues: IssueList): void {
  // The flow takes position 0, then come the roles, schemas, policies and evals. `at` keeps the
  // manifest field of each path, for issues about that path alone.
  const files = [
    { at: 'flow', path: manifest.flow },
    ...FILE_LISTS.flatMap((field) =>
      manifest[field].map(({ path }, index) => ({ at: `${field}.${index}.path`, path })),
    ),
  ];
  const paths = files.map(({ path }) => path);
  // Duplicates are sought across the whole pack, so a role and an eval cannot name the same file.
  // They are reported under `paths` with a position in the joined list.
  issues.reportDuplicates(paths, 'paths', 'duplicate_pack_path');
  for (const { at, path } of files) {
    const problem = packPathProblem(path);
    if (problem) issues.add(at, 'unsafe_pack_path', problem);
  }
}

function checkFileKinds({ flow, roles, policies }: PackContents, issues: IssueList): void {
  if (!YAML_FILE.test(flow)) issues.add('flow', 'invalid_flow_path', 'flow must reference a .yaml or .yml file');
  for (const [index, { path }] of roles.entries()) {
    if (SKILL_FILE.test(path)) continue;
    issues.add(`roles.${index}.path`, 'invalid_role_path', 'role paths must end in SKILL.md');
  }
  for (const [index, { path }] of policies.entries()) {
    // The folder prefix heeds case but the extension does not. A path such as `policies/../a.yaml`
    // passes here; it is checkPaths that reports its dot segment.
    if (path.startsWith('policies/') && YAML_FILE.test(path)) continue;
    issues.add(`policies.${index}.path`, 'invalid_policy_path', 'policy paths must be YAML files under policies/');
  }
}
