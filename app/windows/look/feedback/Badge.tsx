import type { ComponentChildren } from 'preact';
import type { Tone } from '../tone.ts';
import './badge.css';

interface BadgeProps {
  tone?: Tone;
  children: ComponentChildren;
}

/** A word or two in a pill: a version, a count, a state. */
export function Badge({ tone = 'muted', children }: BadgeProps) {
  return (
    <span class="badge" data-tone={tone}>
      {children}
    </span>
  );
}

/** A line of state behind a coloured dot, quieter than a badge and free to wrap. */
export function StatusDot({ tone = 'muted', children }: BadgeProps) {
  return (
    <span class="status-dot" data-tone={tone}>
      {children}
    </span>
  );
}
