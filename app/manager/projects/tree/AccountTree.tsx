/*
 * Draws one account as a foldable card, with a header that sums the account up and one node per
 * project beneath. The wording comes from accountTexts, and the open state belongs to Fold under
 * the account's id, so nothing is stored here. The header is computed from the projects' linked
 * folders, which keeps a problem visible while the card is closed.
 */
import { formatCount } from '../../../windows/copy/format-count.ts';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { accountInitials } from '../model/names.ts';
import type { TreeAccount } from '../model/project-tree.ts';
import { isSearching, projectMatches } from '../search.ts';
import { Fold } from './Fold.tsx';
import { ProjectNode } from './ProjectNode.tsx';
import { accountTexts } from './texts.ts';

export function AccountTree({ account }: { account: TreeAccount }) {
  const { title, detail, empty } = accountTexts(account);
  const folders = account.projects.flatMap(({ linkedWorkspaces }) => linkedWorkspaces);
  // One flagged folder in any project is enough to add the words to the caption and turn the badge
  // to its warning tone.
  const needsAttention = folders.some(({ needs_attention }) => needs_attention);
  const head = (
    <>
      <span class="tile-art account-initials" data-tone="accent" aria-hidden="true">
        {accountInitials(account)}
      </span>
      <span class="fold-title">
        {title}{' '}
        <span class="caption">
          {detail}
          {needsAttention && ' · Needs attention'}
        </span>
      </span>
      <Badge tone={needsAttention ? 'warn' : 'muted'}>{formatCount(account.projects.length, 'project')}</Badge>
    </>
  );
  // An account without projects matches nothing, so it disappears during a search and otherwise
  // stays, with its empty text.
  const hidden = isSearching.value && !account.projects.some((project) => projectMatches(account, project));
  return (
    <Fold group={account.id} hidden={hidden} head={head}>
      {account.projects.length === 0 && <p class="project-node muted">{empty}</p>}
      {account.projects.map((project) => (
        <ProjectNode key={project.id} account={account} project={project} />
      ))}
    </Fold>
  );
}
