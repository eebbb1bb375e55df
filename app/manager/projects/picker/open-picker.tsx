import { render } from 'preact';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { bridge } from '../../frame/bridge.ts';
import { send } from '../../frame/page-events.ts';
import type { PickerRequest } from './choices.ts';
import { ProjectPicker } from './ProjectPicker.tsx';
import { PickerSession } from './picker-session.ts';

let isOpen = false;

/** Opens the picker over whichever view is shown, unless it is open. Resolves once its choices have loaded, or failed to. */
export async function openProjectDialog(request: PickerRequest): Promise<void> {
  if (isOpen) return;
  isOpen = true;
  const holder = document.body.appendChild(document.createElement('div'));
  const session = new PickerSession(request, () => {
    render(null, holder);
    holder.remove();
    isOpen = false;
  });
  render(<ProjectPicker session={session} />, holder);
  await session.load();
}

/** For an agent's panel, which hears of the outcome through the page's events. */
export async function answerLinkRequest(named: string | undefined): Promise<void> {
  if (isOpen) return;
  try {
    const root = named ?? (await bridge.chooseWorkspace());
    if (root) await openProjectDialog({ root, nativeContext: true });
  } catch (failure) {
    const message = TarrowindCopy.error(failure, { fallback: 'Couldn’t open project setup. Try again.' });
    send('vextal:project-link-error', { message });
  }
}
