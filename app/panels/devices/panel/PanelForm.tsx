import type { ComponentChildren } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { busy } from './panel-state.ts';

interface PanelFormProps {
  title: string;
  help?: string;
  /** The first field takes the focus whenever this gets a new value, as soon as it is enabled. */
  focusKey?: unknown;
  onSubmit(): unknown;
  children: ComponentChildren;
}

/** A titled card that is one form. */
export function PanelForm({ title, help, focusKey, onSubmit, children }: PanelFormProps) {
  const id = useId();
  const form = useRef<HTMLFormElement>(null);
  const focusedFor = useRef<unknown>(undefined);
  useLayoutEffect(() => {
    if (busy.value || focusedFor.current === focusKey) return;
    focusedFor.current = focusKey;
    form.current?.querySelector('input')?.focus({ preventScroll: true });
    form.current?.scrollIntoView({ block: 'nearest' });
  }, [focusKey, busy.value]);

  return (
    <form ref={form} class="card stack" aria-labelledby={id} onSubmit={submitTo(onSubmit)}>
      <div>
        <h3 id={id}>{title}</h3>
        {help && <p class="device-help">{help}</p>}
      </div>
      {children}
    </form>
  );
}
