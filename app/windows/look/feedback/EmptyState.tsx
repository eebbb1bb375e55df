import type { ComponentChildren } from 'preact';
import { IconTile } from '../art/IconTile.tsx';
import type { IconName } from '../art/icon-paths.ts';
import './empty-state.css';

interface EmptyStateProps {
  icon: IconName;
  actions?: ComponentChildren;
  children: ComponentChildren;
}

/** Stands where a list would, and says how to fill it. */
export function EmptyState({ icon, actions, children }: EmptyStateProps) {
  return (
    <div class="empty-state">
      <IconTile name={icon} />
      <p>{children}</p>
      {actions && <div class="cluster">{actions}</div>}
    </div>
  );
}
