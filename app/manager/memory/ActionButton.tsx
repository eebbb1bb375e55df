import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button, type ButtonProps } from '../../windows/look/controls/Button.tsx';
import { focusHeading } from '../frame/navigation.ts';
import { runningAction } from './actions.ts';

/** Rests while any action runs. Its own success may take it away; the focus then goes to the heading. */
export function ActionButton(button: ButtonProps) {
  const holder = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const element = holder.current;
    return () => {
      if (element?.contains(document.activeElement)) focusHeading();
    };
  }, []);

  return (
    <span ref={holder}>
      <Button {...button} busy={runningAction.value !== null} />
    </span>
  );
}
