import type { ComponentProps } from 'preact';
import { Icon } from '../art/Icon.tsx';
import type { IconName } from '../art/icon-paths.ts';
import { classes } from '../classes.ts';
import './button.css';

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'class' | 'onClick' | 'size'> {
  /** At most one `primary` in sight. A `link` stands in running text. */
  kind?: 'primary' | 'secondary' | 'quiet' | 'dangerous' | 'link';
  size?: 'small' | 'regular' | 'large';
  icon?: IconName;
  /** Inactive for the moment. Unlike `disabled` it keeps the focus, so the keyboard does not lose its place. */
  busy?: boolean;
  class?: string;
  /** Called without the event, so that an action's `run` can be given as it is. */
  onClick?: () => unknown;
}

export function Button(props: ButtonProps) {
  const { kind = 'secondary', size = 'regular', icon, busy, class: own, onClick, children, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      class={classes('button', own)}
      data-kind={kind}
      data-size={size}
      aria-disabled={busy || undefined}
      onClick={(event) => (busy ? event.preventDefault() : onClick?.())}
    >
      {icon && <Icon name={icon} size={16} />}
      {children}
    </button>
  );
}

/** A button that shows only an icon. `label` is its name and its tooltip. */
export function IconButton({ label, class: own, ...rest }: ButtonProps & { icon: IconName; label: string }) {
  return <Button kind="quiet" {...rest} class={classes('icon-button', own)} aria-label={label} title={label} />;
}
