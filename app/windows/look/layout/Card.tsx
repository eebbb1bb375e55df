import type { ComponentChildren } from 'preact';
import { classes } from '../classes.ts';
import './card.css';

interface CardProps {
  class?: string;
  children: ComponentChildren;
}

export function Card({ class: own, children }: CardProps) {
  return <div class={classes('card', own)}>{children}</div>;
}

/** A card that is one large button: a tile, or one of a few ways to go on. Its children stand one under another. */
export function CardButton({
  class: own,
  onClick,
  disabled,
  children,
}: CardProps & { onClick(): unknown; disabled?: boolean }) {
  return (
    <button type="button" class={classes('card card-button', own)} disabled={disabled} onClick={() => onClick()}>
      {children}
    </button>
  );
}
