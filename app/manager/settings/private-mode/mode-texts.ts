/** How private and read-only mode read in the window. Every state given here is in its active form. */

import type {
  PrivateModeDuration,
  PrivateModeLevel,
  PrivateModeState,
} from '@tarrowind/shared/app-records/private-mode.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { MODE_NAMES, modeShown } from '../../../windows/bridge/records/active-private-mode.ts';

const HOUR_MS = 3_600_000;

type Lasting = Exclude<PrivateModeDuration, 'off'>;

/** A value of the list in Settings. */
export type ModeChoice = 'off' | `${PrivateModeLevel}:${Lasting}`;

const isMidnight = (time: Date) => time.getHours() === 0 && time.getMinutes() === 0;

/**
 * Each with whether it may have been chosen for a mode that ends then: the service keeps the end, not the duration. The
 * first that fits is shown. A mode that ends within the hour must not claim to last the day.
 */
const LASTING: Record<Lasting, { name: string; fits(end: Date | undefined): boolean }> = {
  '1h': { name: 'for 1 hour', fits: (end) => !!end && !isMidnight(end) && end.getTime() - Date.now() <= HOUR_MS },
  end_of_day: { name: 'until end of day', fits: (end) => !!end },
  forever: { name: 'until I turn it off', fits: (end) => !end },
};
const lasting = Object.keys(LASTING) as Lasting[];

const MODE_SENTENCES: Record<PrivateModeLevel, string> = {
  read_only: 'Nothing changes team memory.',
  private: 'Nothing from your sessions is saved.',
};

const TIME_OF_DAY = { hour: 'numeric', minute: '2-digit' } as const;

/** Private mode that is on stays on offer whatever the workspace allows, so that it can be ended. */
export function offersPrivate(state: PrivateModeState): boolean {
  return state.allowed || modeShown(state) === 'private';
}

export function timedEnd({ until }: PrivateModeState): Date | undefined {
  return until && until !== 'infinity' ? new Date(until) : undefined;
}

export function choicesOf(level: PrivateModeLevel): { value: ModeChoice; label: string }[] {
  return lasting.map((duration) => ({
    value: `${level}:${duration}`,
    label: `${MODE_NAMES[level]} ${LASTING[duration].name}`,
  }));
}

export function requestOf(choice: ModeChoice): [PrivateModeDuration, PrivateModeLevel] {
  if (choice === 'off') return ['off', 'private'];
  const [level, duration] = choice.split(':') as [PrivateModeLevel, PrivateModeDuration];
  return [duration, level];
}

export function shownChoice(state: PrivateModeState): ModeChoice {
  const mode = modeShown(state);
  if (mode === 'normal') return 'off';
  const end = timedEnd(state);
  return `${mode}:${lasting.find((duration) => LASTING[duration].fits(end)) ?? 'forever'}`;
}

export function copyLine(state: PrivateModeState): string {
  const mode = modeShown(state);
  if (mode === 'normal') return offLine(state);
  const end = timedEnd(state)?.toLocaleString(undefined, { weekday: 'short', ...TIME_OF_DAY }) ?? 'you turn it off';
  return `Default login account: ${MODE_NAMES[mode]} until ${end}. ${MODE_SENTENCES[mode]}`;
}

function offLine({ signedIn, allowed }: PrivateModeState): string {
  if (!signedIn) return 'Sign in to use private or read-only mode.';
  return allowed
    ? 'Read-only: agents get context and your team sees your work, but nothing changes team memory. Private: nothing from your sessions is saved. On any device; applies to you only.'
    : `Read-only is available. Your workspace limits who can use private mode — ask an owner or admin (Settings → Private mode on ${buildSettings.siteName}).`;
}

export function bannerText(state: PrivateModeState): string {
  const end = timedEnd(state)?.toLocaleTimeString(undefined, TIME_OF_DAY);
  const until = end ? ` until ${end}` : '';
  return `Default login account: ${MODE_NAMES[modeShown(state)]} mode is on${until}. Project account settings still apply.`;
}
