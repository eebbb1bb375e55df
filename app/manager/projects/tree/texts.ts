/*
 * Builds the wording for the account cards and project nodes of the tree, as plain strings from
 * the given records.
 */
import { formatCount } from '../../../windows/copy/format-count.ts';
import { namesMatch, projectSourceSummary } from '../model/names.ts';
import type { TreeAccount, TreeProject } from '../model/project-tree.ts';

export function accountTexts({ kind, name, role }: TreeAccount) {
  if (kind === 'personal') {
    return {
      title: 'Personal workspace',
      detail: name,
      empty: 'No projects have been created in your Personal workspace yet.',
    };
  }
  // A role of "owner" gives "Organization · Owner", and no role gives "Organization · Member".
  return {
    title: name,
    detail: `Organization · ${role ? role.charAt(0).toUpperCase() + role.slice(1) : 'Member'}`,
    empty: 'No projects are available in this Organization.',
  };
}

export function projectTexts(account: TreeAccount, project: TreeProject) {
  const repeatsAccount = namesMatch(project.name, account.name);
  const kind = project.kind === 'code' ? 'Code' : 'General';
  const linked = project.linkedWorkspaces.length;
  // A code project named like its account, with an empty source summary and no linked folder,
  // gives "Code · Not connected on this computer". The empty part is filtered out so that no
  // doubled separator appears.
  const stats = [
    repeatsAccount ? kind : `${kind} project`,
    projectSourceSummary(project),
    linked > 0 ? formatCount(linked, 'local workspace') : 'Not connected on this computer',
  ];
  // A name that repeats the account's would say the same thing twice in the tree, so a plain word
  // replaces it.
  return { title: repeatsAccount ? 'Project' : project.name, stats: stats.filter(Boolean).join(' · ') };
}
