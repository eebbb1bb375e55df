/** The words in which the answers to the windows' requests are declared. */
import type { Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { Answers, Ask, Member } from '../../windows/bridge/define.ts';
import type { GateName } from './window-gate.ts';

export interface Handler<Answer = unknown> {
  from: GateName;
  /** Refused while the app removes itself. */
  changes?: true;
  /** How many arguments the page may pass; none unless given. */
  takes?: number;
  /** Checks the arguments, which are whatever the page sent, before it does any work. */
  run(args: readonly unknown[], sender: Sender): Answer | Promise<Answer>;
}

/** One for each request of an area: a forgotten one, or a wrong answer, fails the type check. */
export type Handlers<Area> = { [Name in keyof Answers<Area>]: Handler<Answers<Area>[Name]> };

export type Route = [channel: string, handler: Handler];

/**
 * Pairs each request of an area with its handler.
 *
 * @example routes(capture, { close: { from: 'capture', run: () => DONE }, … })
 */
export function routes<Area extends Record<string, Member>>(area: Area, handlers: NoInfer<Handlers<Area>>): Route[] {
  return Object.entries(handlers).map(([name, handler]) => [(area[name] as Ask).channel, handler as Handler]);
}

export const DONE = { ok: true } as const;
