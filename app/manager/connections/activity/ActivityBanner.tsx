/*
 * Shows the entries of `shownActivity` as a single notice. The first entry gives the title and
 * tone, and further ones appear in a fold-out list if they need attention; the rest are left out.
 * It trusts the order it is given and does no sorting. The buttons either lead to an agent's card
 * or dismiss all entries at once.
 */
import { formatCount } from '../../../windows/copy/format-count.ts';
import { Button, IconButton } from '../../../windows/look/controls/Button.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { Notice } from '../../frame/notices/Notice.tsx';
import { showCard } from '../card/card-focus.ts';
import type { ActivityEntry } from './activity-entries.ts';
import { dismissActivity, shownActivity } from './banner-state.ts';
import './activity.css';

export function ActivityBanner() {
  const [primary, ...others] = shownActivity.value;
  if (!primary) return null;
  // With unreadable settings first, then a success and two failures, the title tells of the
  // settings and the fold-out says that 2 more items need attention; the success isn't mentioned.
  const pressing = others.filter(({ tone }) => tone === 'danger');
  const dismiss = <IconButton icon="close" size="small" label="Dismiss plugin activity" onClick={dismissActivity} />;
  return (
    <Notice class="activity" tone={primary.tone} role="status" title={titleOf(primary)} actions={dismiss}>
      <p>{primary.key === 'settings' ? primary.detail : 'See the agent below for the next step.'}</p>
      {pressing.length > 0 && (
        <Disclosure title={`View ${formatCount(pressing.length, 'more item')} needing attention`}>
          <ul class="stack">
            {pressing.map((entry) => (
              <FurtherEntry key={entry.key} entry={entry} />
            ))}
          </ul>
        </Disclosure>
      )}
    </Notice>
  );
}

/**
 * The settings have no card to show, so their entry gets no button; the check also narrows `key`
 * to a host id for `showCard`.
 */
function FurtherEntry({ entry }: { entry: ActivityEntry }) {
  const { key, at, detail, hostName } = entry;
  return (
    <li>
      <div>
        <strong>{titleOf(entry)}</strong>
        <p class="caption">
          {at && <time dateTime={at}>{new Date(at).toLocaleString()}</time>} · {detail}
        </p>
      </div>
      {key !== 'settings' && (
        <Button size="small" onClick={() => showCard(key)}>
          Show {hostName}
        </Button>
      )}
    </li>
  );
}

/**
 * For example "Cursor: Update failed".
 */
function titleOf({ hostName, label }: ActivityEntry): string {
  return `${hostName}: ${label}`;
}
