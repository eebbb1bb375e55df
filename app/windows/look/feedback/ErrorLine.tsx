import type { ErrorPlace } from '../../kit/error-place.ts';
import { Icon } from '../art/Icon.tsx';
import { classes } from '../classes.ts';
import { Banner } from './Banner.tsx';
import './error-line.css';

interface ErrorLineProps {
  place: Pick<ErrorPlace, 'text'>;
  /** Bare text, for beside a control or inside a banner. */
  plain?: boolean;
  class?: string;
}

/** Draws an error place and has it read out at once. It takes no room while the place is empty. */
export function ErrorLine({ place, plain, class: own }: ErrorLineProps) {
  const text = place.text.value;
  if (!text) return null;
  return plain ? (
    <p class={classes('error-line', own)} role="alert">
      <Icon name="danger" size={15} />
      {text}
    </p>
  ) : (
    <Banner tone="danger" role="alert" class={own}>
      {text}
    </Banner>
  );
}
