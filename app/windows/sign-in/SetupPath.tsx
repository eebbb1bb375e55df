/*
 * Draws the setup steps as an ordered list from a constant table; it takes no props and keeps no
 * state, so the current-step mark stays on the first entry.
 */
import { Icon } from '../look/art/Icon.tsx';
import './setup-path.css';

/**
 * Order here is order on screen, and index 0 gets `aria-current`. Titles double as list keys, so
 * they must stay distinct.
 */
const STEPS = [
  { icon: 'account', title: 'Sign in', detail: 'Use one Vextal account' },
  { icon: 'connections', title: 'Connect agents', detail: 'Choose your coding agents' },
  { icon: 'folder', title: 'Link a project', detail: 'Choose a folder or set up later' },
  { icon: 'ok', title: 'Review setup', detail: 'Check what is ready' },
] as const;

/** The way that lies ahead, of which this window is the first step. */
export function SetupPath() {
  return (
    <ol class="setup-path" aria-label="Setup steps">
      {STEPS.map(({ icon, title, detail }, index) => (
        <li key={title} aria-current={index === 0 ? 'step' : undefined}>
          <span class="setup-path-stop">
            <Icon name={icon} />
          </span>
          <strong>{title}</strong>
          <span class="caption">{detail}</span>
        </li>
      ))}
    </ol>
  );
}
