import type { ComponentChildren } from 'preact';
import './card.css';
import './list.css';

/** A card of `Row`s with a hairline between them. */
export function List({ label, children }: { label?: string; children: ComponentChildren }) {
  return (
    <ul class="card list" aria-label={label}>
      {children}
    </ul>
  );
}

interface RowProps {
  /** An `IconTile` or `AgentInitials`. */
  lead?: ComponentChildren;
  title: ComponentChildren;
  detail?: ComponentChildren;
  /** Controls or a value, at the end. They move under the text when the row is narrow. */
  actions?: ComponentChildren;
  /** Further lines under the detail. */
  children?: ComponentChildren;
}

export function Row({ lead, title, detail, actions, children }: RowProps) {
  return (
    <li class="row">
      {lead}
      <div class="row-body">
        <div class="row-text">
          <div class="row-title">{title}</div>
          {detail && <div class="row-detail">{detail}</div>}
          {children}
        </div>
        {actions && <div class="cluster">{actions}</div>}
      </div>
    </li>
  );
}
