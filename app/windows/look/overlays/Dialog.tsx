import type { ComponentChildren } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { Progress } from '../feedback/Progress.tsx';
import './dialog.css';

interface DialogProps {
  title: string;
  description?: string | undefined;
  /** Escape asks for this. Leave it out while the dialog must stay. */
  onClose?: (() => void) | undefined;
  /** The buttons, the main one last. */
  actions: ComponentChildren;
  role?: 'dialog' | 'alertdialog';
  /** What it is busy with. The bar that says so has its place above the buttons, and so moves nothing. */
  working?: string | undefined;
  children?: ComponentChildren;
}

/** A modal dialog, open for as long as it is drawn. Its title takes the focus, which afterwards returns whence it came. */
export function Dialog({ title, description, onClose, actions, role = 'dialog', working, children }: DialogProps) {
  const id = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    element?.querySelector('h2')?.focus({ preventScroll: true });
    return () => element?.close();
  }, []);

  return (
    <dialog
      ref={dialog}
      class="dialog"
      role={role}
      // Refusing `cancel` would not do: the browser closes a dialog at the second Escape all the same.
      closedby={onClose ? 'closerequest' : 'none'}
      onCancel={onClose}
      aria-labelledby={`${id}-title`}
      aria-describedby={description && `${id}-description`}
    >
      <header aria-live="polite">
        <h2 id={`${id}-title`} tabIndex={-1}>
          {title}
        </h2>
        {description && <p id={`${id}-description`}>{description}</p>}
      </header>
      {children && <div class="dialog-body stack">{children}</div>}
      <footer class="cluster">
        {working && <Progress label={working} />}
        {actions}
      </footer>
    </dialog>
  );
}
