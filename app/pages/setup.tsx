/*
 * Starts one setup state, mounts its window on it, and calls refreshOnFocus whenever the window
 * gains focus.
 */
import { mount } from '../windows/look/mount.ts';
import { setupBridge } from '../windows/setup/bridge.ts';
import { SetupWindow } from '../windows/setup/SetupWindow.tsx';
import { Setup } from '../windows/setup/state/setup.ts';

const setup = new Setup(setupBridge());
void setup.start();
mount(<SetupWindow setup={setup} />);
window.addEventListener('focus', () => setup.refreshOnFocus());
