/*
 * Builds the sign-in state over the tarrowind global, mounts its window and starts it; each later
 * window focus calls refreshOnFocus.
 */
import type { OnboardingBridge } from '../windows/bridge/contracts.ts';
import { mount } from '../windows/look/mount.ts';
import { SignInWindow } from '../windows/sign-in/SignInWindow.tsx';
import { SignIn } from '../windows/sign-in/sign-in.ts';

declare const tarrowind: OnboardingBridge;

const state = new SignIn(tarrowind);
mount(<SignInWindow state={state} />);
void state.start();
window.addEventListener('focus', () => state.refreshOnFocus());
