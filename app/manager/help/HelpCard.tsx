/*
 * Lays out one topic of Help: an icon tile beside a heading, a muted text and a row of buttons.
 */
import type { ComponentChildren } from 'preact';
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import type { IconName } from '../../windows/look/art/icon-paths.ts';
import { Card } from '../../windows/look/layout/Card.tsx';
import './help-card.css';

interface HelpCardProps {
  icon: IconName;
  title: string;
  buttons: ComponentChildren;
  /**
   * Ends up inside a paragraph, so only text and inline elements fit here; a list or a block does
   * not.
   */
  children: ComponentChildren;
}

export function HelpCard({ icon, title, buttons, children }: HelpCardProps) {
  return (
    <Card class="help-card">
      <IconTile name={icon} tone="accent" />
      <div>
        <h2>{title}</h2>
        <p class="muted">{children}</p>
        <div class="cluster">{buttons}</div>
      </div>
    </Card>
  );
}
