/*
 * Draws a message strip whose icon follows from its tone unless one is given. The buttons stand
 * outside the element that carries `role`, so a live announcement covers the icon's neighbours,
 * title and text, but not the actions.
 */
import type { ComponentChildren } from 'preact';
import { Icon } from '../art/Icon.tsx';
import type { IconName } from '../art/icon-paths.ts';
import { classes } from '../classes.ts';
import type { Tone } from '../tone.ts';
import './banner.css';

/**
 * A full `Record`, so a new tone does not compile until it has an icon here.
 */
const toneIcons: Record<Tone, IconName> = {
  ok: 'ok',
  info: 'info',
  muted: 'info',
  warn: 'warn',
  danger: 'danger',
  private: 'lock',
  accent: 'spark',
};

interface BannerProps {
  tone?: Tone;
  icon?: IconName;
  title?: string;
  /** Small buttons, at the end. */
  actions?: ComponentChildren;
  /** `alert` interrupts a screen reader; `status` waits its turn. */
  role?: 'status' | 'alert';
  /**
   * `undefined` is spelled out because `ErrorLine` hands on a class that it may not have.
   */
  class?: string | undefined;
  children?: ComponentChildren;
}

/** Something to know about the whole view. */
export function Banner({ tone = 'info', icon, title, actions, role, class: own, children }: BannerProps) {
  return (
    <div class={classes('banner', own)} data-tone={tone}>
      <div class="banner-message" role={role}>
        <Icon name={icon ?? toneIcons[tone]} />
        <div>
          {title && <strong class="banner-title">{title}</strong>}
          {children}
        </div>
      </div>
      {actions && <div class="cluster">{actions}</div>}
    </div>
  );
}
