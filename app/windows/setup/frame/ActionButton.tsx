import { Button, type ButtonProps } from '../../look/controls/Button.tsx';
import { useSetup } from './use-setup.ts';

/** A button of setup: it does its work as the one action of the window, and is inactive during any other. */
export function ActionButton({ does, ...rest }: { does(): unknown } & Omit<ButtonProps, 'onClick' | 'busy'>) {
  const setup = useSetup();
  return <Button {...rest} busy={setup.busy.value} onClick={() => setup.run(does)} />;
}

export function BackButton({ does }: { does(): unknown }) {
  return (
    <ActionButton kind="quiet" does={does}>
      Back
    </ActionButton>
  );
}
