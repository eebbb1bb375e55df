/*
 * Answers what a window's page asks through its bridge, and pushes values to it. A call of the
 * binding arrives as text, is parsed and checked, and goes to the window's request handler
 * together with its sender; the answer or failure returns to the context that asked. The sender is
 * found through two maps, from context to frame and from frame to address, which protocol events
 * keep up to date. The constructor subscribes to these events before install enables them, so that
 * the first contexts are not missed.
 */
import { randomBytes } from 'node:crypto';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { BridgeTree, Sender, WindowOptions } from '../desktop-platform.ts';
import { BINDING, bridgeScript, deliveryOf, type PageMessage, type PageRequest } from './bridge-script.ts';
import type { ProtocolSession } from './protocol-pipe.ts';

/**
 * Bounds the array that #answer builds, whose length the page names.
 */
const MAX_ARGUMENTS = 64;

interface ContextCreated {
  context: { id: number; auxData?: { isDefault?: boolean; frameId?: string } };
}

/** The main process's end of one window's bridge: it knows who asks, and carries answers and pushes back. */
export class PageBridge {
  readonly #session: ProtocolSession;
  /** Also the id of the window's main frame. */
  readonly #windowId: string;
  readonly #options: WindowOptions;
  readonly #requestMembers: Set<string>;
  /**
   * The installed script and the deliveries must use this same name, which is made anew for each
   * bridge.
   */
  readonly #receiver = `receive_${randomBytes(16).toString('hex')}`;
  readonly #frameOfContext = new Map<number, string>();
  readonly #addressOfFrame = new Map<string, string>();
  #mainContext: number | undefined;

  constructor(session: ProtocolSession, windowId: string, options: WindowOptions) {
    this.#session = session;
    this.#windowId = windowId;
    this.#options = options;
    this.#requestMembers = new Set(requestMembers(options.bridge.members, ''));
    this.#followFrames();
    session.on<{ payload: string; executionContextId: number }>('Runtime.bindingCalled', (call) => {
      const request = parseRequest(call.payload);
      if (request) void this.#answer(request, call.executionContextId);
    });
  }

  /** The address of the main frame. */
  get address(): string {
    return this.#addressOfFrame.get(this.#windowId) ?? '';
  }

  /** Must have finished before the page's document is served. */
  async install(): Promise<void> {
    const { name, members } = this.#options.bridge;
    await Promise.all([
      this.#session.send('Page.enable'),
      this.#session.send('Runtime.enable'),
      this.#session.send('Runtime.addBinding', { name: BINDING }),
      this.#session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: bridgeScript(name, members, this.#receiver),
      }),
    ]);
  }

  push(member: string, values: unknown[]): void {
    if (this.#mainContext === undefined) return;
    // Drops undefined values at the end only: [1, undefined, 2, undefined] keeps three, and a list
    // of nothing but undefined becomes empty.
    const count = values.findLastIndex((value) => value !== undefined) + 1;
    this.#deliver({ kind: 'push', member, values: values.slice(0, count) }, this.#mainContext);
  }

  #followFrames(): void {
    this.#session.on<ContextCreated>('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      // Contexts other than a frame's default one stay unknown, so a call from there has no
      // address and does not count as the main frame.
      if (!auxData?.isDefault || !auxData.frameId) return;
      this.#frameOfContext.set(id, auxData.frameId);
      // A new document brings a new context for the same frame, and pushes must go to the latest.
      if (auxData.frameId === this.#windowId) this.#mainContext = id;
    });
    this.#session.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', (event) => {
      this.#frameOfContext.delete(event.executionContextId);
    });
    this.#session.on<{ frame: { id: string; url: string; urlFragment?: string } }>(
      'Page.frameNavigated',
      ({ frame }) => {
        // The protocol reports the fragment apart from the address here, but not for a navigation
        // within the document.
        this.#addressOfFrame.set(frame.id, frame.url + (frame.urlFragment ?? ''));
      },
    );
    this.#session.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.#addressOfFrame.set(frameId, url);
    });
  }

  async #answer({ id, member, count, values }: PageRequest, context: number): Promise<void> {
    try {
      if (!this.#requestMembers.has(member)) throw new Error('This window has no such request.');
      // Gaps become undefined again: a count of 3 with values for 0 and 2 gives three arguments,
      // the middle one undefined.
      const list = Array.from({ length: count }, (_, index) => values[index]);
      const value = await this.#options.onRequest(member, list, this.#sender(context));
      this.#deliver({ kind: 'answer', id, value }, context);
    } catch (error) {
      this.#deliver({ kind: 'failure', id, message: errorMessage(error) }, context);
    }
  }

  #sender(context: number): Sender {
    const frame = this.#frameOfContext.get(context) ?? '';
    return {
      windowId: this.#windowId,
      address: this.#addressOfFrame.get(frame) ?? '',
      mainFrame: frame === this.#windowId,
    };
  }

  #deliver(message: PageMessage, context: number): void {
    for (const call of deliveryOf(message, this.#receiver, context)) this.#session.post('Runtime.callFunctionOn', call);
  }
}

/**
 * Names nested members by their path: "open" within "files" becomes "files.open". Members to
 * listen to are left out, so a request for one fails in #answer.
 */
function requestMembers(tree: BridgeTree, prefix: string): string[] {
  return Object.entries(tree).flatMap(([key, kind]) => {
    if (typeof kind === 'object') return requestMembers(kind, `${prefix}${key}.`);
    return kind === 'listen' ? [] : [prefix + key];
  });
}

/** The bridge shares its built-ins with the page, which could bend them: what arrives is outside input. */
function parseRequest(text: string): PageRequest | undefined {
  const request = parseJson(text);
  if (!isRecord(request)) return undefined;
  const { id, member, count, values } = request;
  if (typeof id !== 'number' || typeof member !== 'string' || typeof count !== 'number') return undefined;
  // A request refused here gets no answer at all, since the constructor passes on only what could
  // be parsed.
  return isRecord(values) && count <= MAX_ARGUMENTS ? { id, member, count, values } : undefined;
}
