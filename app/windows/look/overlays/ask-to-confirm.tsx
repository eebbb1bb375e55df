import { render } from 'preact';
import { Button } from '../controls/Button.tsx';
import { Dialog } from './Dialog.tsx';

export interface Question {
  title: string;
  /** What will happen, and what will not. */
  detail?: string;
  /** Names the deed, such as "Sign out". */
  confirmLabel: string;
  dangerous?: boolean;
}

/**
 * The one way in which a page asks "are you sure". "Cancel" and Escape answer no.
 *
 * @example
 * if (await askToConfirm({ title: 'Sign out of Vextal on this computer?', confirmLabel: 'Sign out' })) signOut();
 */
export function askToConfirm({ title, detail, confirmLabel, dangerous }: Question): Promise<boolean> {
  const holder = document.body.appendChild(document.createElement('div'));
  return new Promise((resolve) => {
    const answer = (confirmed: boolean) => () => {
      render(null, holder);
      holder.remove();
      resolve(confirmed);
    };
    const actions = (
      <>
        <Button onClick={answer(false)}>Cancel</Button>
        <Button kind={dangerous ? 'dangerous' : 'primary'} onClick={answer(true)}>
          {confirmLabel}
        </Button>
      </>
    );
    render(
      <Dialog role="alertdialog" title={title} description={detail} onClose={answer(false)} actions={actions} />,
      holder,
    );
  });
}
