/*
 * Builds the capture state over the rememberCapture global, mounts its window and then asks for
 * the scopes.
 */
import type { RememberBridge } from '../windows/bridge/contracts.ts';
import { CaptureWindow } from '../windows/capture/CaptureWindow.tsx';
import { Capture } from '../windows/capture/capture.ts';
import { mount } from '../windows/look/mount.ts';

declare const rememberCapture: RememberBridge;

const state = new Capture(rememberCapture);
mount(<CaptureWindow state={state} />);
void state.loadScopes();
