/*
 * Ties four bridge requests to one shared error place, so that the Help view can draw their
 * failures on a single line.
 */
import { action } from '../../windows/kit/action.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { bridge } from '../frame/bridge.ts';

export const helpErrors = errorPlace();

export const emailSupport = action(() => bridge.emailSupport(), helpErrors);
export const openSetup = action(() => bridge.openSetup(), helpErrors);
export const openGuide = action(() => bridge.openHelp(), helpErrors);
export const openLogs = action(() => bridge.openLogs(), helpErrors);
