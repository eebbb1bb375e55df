import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { ErrorLine } from '../../look/feedback/ErrorLine.tsx';
import { Heading } from '../../look/layout/Heading.tsx';
import { useSetup } from './use-setup.ts';

interface ViewProps {
  heading: string;
  subtitle: string;
  /** The footer's left group. */
  back?: ComponentChildren;
  /** The footer's right group, the main button last. */
  onward?: ComponentChildren;
  children?: ComponentChildren;
}

/** One screen of setup. Each is mounted anew, so it starts at its top with the focus on its heading. */
export function View({ heading, subtitle, back, onward, children }: ViewProps) {
  const { busy, errors } = useSetup();
  const body = useRef<HTMLDivElement>(null);
  // An action may take away the very button that started it, and the keyboard's place with it.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) body.current?.querySelector('h1')?.focus({ preventScroll: true });
  }, [busy.value]);

  return (
    <>
      <div class="setup-body" ref={body}>
        <Heading focusKey={heading} subtitle={subtitle}>
          {heading}
        </Heading>
        <div class="setup-content" aria-live="polite">
          {children}
        </div>
      </div>
      <ErrorLine place={errors} class="setup-error" />
      <footer class="setup-footer">
        <div class="cluster">{back}</div>
        <div class="cluster">{onward}</div>
      </footer>
    </>
  );
}
