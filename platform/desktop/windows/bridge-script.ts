/** What runs in each page before the page's own scripts. The functions that cross as text can use no import. */
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { BridgeTree } from '../desktop-platform.ts';

/** The one raw way from a page to the main process. The bridge takes it away before the page can see it. */
export const BINDING = '__tarrowindSend';

/** The arguments stand under their index, so that an absent one does not turn into null on the way. */
export interface PageRequest {
  id: number;
  member: string;
  count: number;
  values: Record<number, unknown>;
}

export type PageMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'push'; member: string; values: unknown[] };

/**
 * The browser takes some 60 ms to hand half a megabyte to a page, in which the page answers no key. Between two pieces
 * it does.
 */
const PIECE_LENGTH = 32_000;

/** The parameters of the `Runtime.callFunctionOn` calls that hand a message to a page. Send them without a gap. */
export function deliveryOf(message: PageMessage, receiver: string, executionContextId: number) {
  const calls = [];
  for (let rest = JSON.stringify(message); rest; ) {
    const piece = firstUnits(rest, PIECE_LENGTH);
    rest = rest.slice(piece.length);
    calls.push({
      functionDeclaration: `piece => ${receiver}(piece, ${rest === ''})`,
      arguments: [{ value: piece }],
      executionContextId,
    });
  }
  return calls;
}

/**
 * The script for one window. It leaves the function that takes the pieces of a message in a constant named `receiver`:
 * such a constant is no property of the page's global object, so with a secret name page code cannot find it.
 */
export function bridgeScript(name: string, members: BridgeTree, receiver: string): string {
  const values = [BINDING, name, members].map((value) => JSON.stringify(value)).join();
  return `const ${receiver} = (${installBridge})(${values}); (${keepPageInPlace})();`;
}

function installBridge(binding: string, name: string, members: BridgeTree): (piece: string, isLast: boolean) => void {
  type Callback = (...values: unknown[]) => unknown;
  const send: (text: string) => void = Reflect.get(globalThis, binding);
  Reflect.deleteProperty(globalThis, binding);
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Set<{ member: string; callback: Callback }>();
  let lastId = 0;
  const pieces: string[] = [];

  const call = (member: string, values: unknown[]) =>
    new Promise((resolve, reject) => {
      const count = values.findLastIndex((value) => value !== undefined) + 1;
      const request: PageRequest = { id: ++lastId, member, count, values: { ...values } };
      send(JSON.stringify(request));
      waiting.set(request.id, { resolve, reject });
    });

  const listen = (member: string, callback: Callback) => {
    const listener = { member, callback };
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };

  const reply = (member: string, callback: Callback) =>
    listen(member, async (ticket) => {
      const result = await new Promise((resolve) => resolve(callback())).catch(() => undefined);
      await call(member, [ticket, result]).catch(() => {});
    });

  const build = (tree: BridgeTree, prefix: string): object => {
    const entries = Object.entries(tree).map(([key, kind]) => {
      const member = prefix + key;
      if (kind === 'call') return [key, (...values: unknown[]) => call(member, values)];
      if (kind === 'listen') return [key, (callback: Callback) => listen(member, callback)];
      if (kind === 'reply') return [key, (callback: Callback) => reply(member, callback)];
      return [key, build(kind, `${member}.`)];
    });
    return Object.freeze(Object.fromEntries(entries));
  };

  const deliver = (member: string, values: unknown[]) => {
    for (const listener of [...listeners]) {
      try {
        if (listener.member === member) listener.callback(...values);
      } catch (error) {
        reportError(error);
      }
    }
  };

  Object.defineProperty(globalThis, name, { value: build(members, ''), enumerable: true });

  return (piece, isLast) => {
    pieces.push(piece);
    if (!isLast) return;
    const message: PageMessage = JSON.parse(pieces.splice(0).join(''));
    if (message.kind === 'push') return deliver(message.member, message.values);
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') request?.resolve(message.value);
    else request?.reject(new Error(message.message));
  };
}

/** Makes the page behave as an app's window and not as a browser's. */
function keepPageInPlace(): void {
  if (window !== top) return;

  // Makes the browser ask before the window closes, and the main process answers.
  addEventListener('beforeunload', (event) => event.preventDefault());

  // Leaving the page would raise that same question, so it is stopped earlier.
  navigation.addEventListener('navigate', (event) => {
    if (!event.destination.sameDocument) event.preventDefault();
  });

  // Reload, print, save, open, source, history and their kin. The page's own handlers still hear these keys.
  addEventListener('keydown', (event) => {
    const command = (event.ctrlKey || event.metaKey) && !event.altKey && !event.getModifierState('AltGraph');
    const letters = event.shiftKey ? /^[bcijnoprt]$/i : /^[dhjnoprstu]$/i;
    // With the Control key of a Mac these letters move the cursor in a text.
    const macEditing = navigator.platform.startsWith('Mac') && !event.metaKey;
    // A key that writes Cyrillic or the like is to the browser the Latin letter that its code stands for.
    const capital = String.fromCharCode(event.keyCode);
    const letter = /[A-Z]/.test(capital) && !/\p{Script=Latin}/u.test(event.key) ? capital : event.key;
    if (/^F(1|5|7|12)$/.test(event.key) || (command && !macEditing && letters.test(letter))) event.preventDefault();
  });

  const isTextField = (target: EventTarget | null) => target instanceof Element && target.matches(':read-write');
  addEventListener('contextmenu', (event) => {
    if (!isTextField(event.target)) event.preventDefault();
  });
}
