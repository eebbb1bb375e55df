/** `codex app-server`: requests and notifications without a protocol version. */
import { randomUUID } from 'node:crypto';
import type { AgentHome } from '../agent-home.ts';
import { CodexPlugins } from '../plugins/codex-plugins.ts';
import { lineToGoOnFrom } from '../taken-over.ts';
import { type Methods, Refusal, Rpc, serve, type Wire } from './client.ts';
import { threadReading } from './codex-threads.ts';
import { addMessage, type Conversation, findConversation, keepConversation } from './conversations.ts';
import { startProgramsAsCodex } from './folder-programs.ts';
import { type Action, type Ending, followTask, type Stage } from './follow-task.ts';
import { MODELS, tokensOf } from './models.ts';
import { isSignedIn, switchesOf } from './switches.ts';
import { TaskTools } from './task-tools.ts';

interface Turn {
  id: string;
  thread: Conversation;
  stop: AbortController;
  /** The first message and those that steer the turn, until they have been followed. */
  heard: string[];
}

const INVALID = -32600;
const REFUSED_KEY = { message: 'Unauthorized', codexErrorInfo: { httpConnectionFailed: { httpStatusCode: 401 } } };
/**
 * Spread into the turn of `turn/completed`, so each entry needs a status, and the failed ones an
 * error.
 */
const TURN_ENDS: Record<Ending, object> = {
  done: { status: 'completed' },
  limit: { status: 'failed', error: { message: 'The usage limit is reached.', codexErrorInfo: 'usageLimitExceeded' } },
  stopped: { status: 'interrupted' },
  failed: { status: 'failed', error: { message: 'It broke.', codexErrorInfo: 'other' } },
  refusal: { status: 'failed', error: { message: 'No.', codexErrorInfo: 'other' } },
  'signed-out': { status: 'failed', error: REFUSED_KEY },
};

export class CodexAppServer {
  readonly #home: AgentHome;
  readonly #args: string[];
  readonly #rpc = new Rpc();
  /**
   * A process that goes on from a line taken over counts as greeted, since the client will not
   * greet twice. If that line is `initialize` itself, the greeting is still to come.
   */
  #greeted = lineToGoOnFrom !== undefined && JSON.parse(lineToGoOnFrom).method !== 'initialize';
  #hasExperimentalApi = false;
  /**
   * Shared by the commands of all turns and apart from a turn's `stop`, so commands can be ended
   * without interrupting the turn, and the other way round.
   */
  #commands = new AbortController();
  /**
   * The thread opened last. `turn/start` refuses any other id.
   */
  #thread: Conversation | undefined;
  #tools: TaskTools | undefined;
  #turn: Turn | undefined;

  constructor(home: AgentHome, args: string[]) {
    this.#home = home;
    this.#args = args;
  }

  run(): Promise<undefined> {
    const methods = { ...this.#methods, ...threadReading(this.#home) };
    // Chosen anew for each message. Before the greeting everything but `initialize` is answered
    // with "Method not found", and after it `initialize` is.
    return serve(this.#home, (message) => this.#rpc.receive(message, this.#greeted ? methods : this.#greeting));
  }

  readonly #greeting: Methods = {
    initialize: ({ capabilities }) => {
      this.#greeted = true;
      this.#hasExperimentalApi = capabilities?.experimentalApi === true;
      return { userAgent: 'stand-in' };
    },
  };

  readonly #methods: Methods = {
    'account/read': () => {
      // With a provider of its own the missing account does not mean signed out, which
      // `requiresOpenaiAuth` tells the client.
      if (switchesOf(this.#home).ownProvider) return { account: null, requiresOpenaiAuth: false };
      return { account: isSignedIn(this.#home) ? { type: 'apiKey' } : null, requiresOpenaiAuth: true };
    },
    'model/list': ({ cursor }) => {
      // One model a page: without a cursor the first and a pointer to the second page, with one
      // the second model and no further cursor.
      const { id, label, efforts } = MODELS[cursor ? 1 : 0];
      const supportedReasoningEfforts = efforts.map((reasoningEffort) => ({ reasoningEffort }));
      const data = [{ model: id, displayName: label, hidden: false, supportedReasoningEfforts }];
      return { data, nextCursor: cursor ? null : 'second-page' };
    },
    'hooks/list': () => {
      const hooks = new CodexPlugins(this.#home).hooks();
      return { data: [{ cwd: process.cwd(), hooks, warnings: [], errors: [] }] };
    },
    'thread/start': (params) => this.#open({ id: randomUUID(), cwd: params.cwd, messages: [] }, params),
    'thread/resume': (params) => {
      const { threadId } = params;
      const thread = findConversation(this.#home, threadId);
      if (!thread) throw new Refusal(INVALID, `no rollout found for thread id ${threadId}`);
      if (switchesOf(this.#home).session === 'open-elsewhere') {
        throw new Refusal(INVALID, `thread ${threadId} already has an active writer`);
      }
      // A copy that takes the folder from the client's request in place of the saved one.
      return this.#open({ ...thread, cwd: params.cwd }, params);
    },
    'turn/start': ({ threadId, input }) => {
      if (!this.#thread || threadId !== this.#thread.id) throw new Refusal(INVALID, 'thread not found');
      // Starting a turn while one runs adds to that one, and the reply then names the running
      // turn's id.
      if (this.#turn) this.#turn.heard.push(input[0].text);
      else {
        const turn = { id: randomUUID(), thread: this.#thread, stop: new AbortController(), heard: [input[0].text] };
        this.#turn = turn;
        // The reply leaves first.
        setImmediate(() => this.#work(turn));
      }
      return { turn: { id: this.#turn.id, status: 'inProgress' } };
    },
    'turn/steer': ({ expectedTurnId, input }) => {
      this.#activeTurn(expectedTurnId).heard.push(input[0].text);
      return { turnId: expectedTurnId };
    },
    'turn/interrupt': ({ turnId }) => {
      const { stop } = this.#activeTurn(turnId);
      // Put off so that the reply leaves before the turn's end is told. A wrong turn id has
      // already been refused above.
      setImmediate(() => stop.abort());
      return {};
    },
    'thread/backgroundTerminals/clean': () => {
      if (!this.#hasExperimentalApi) {
        throw new Refusal(INVALID, 'thread/backgroundTerminals/clean requires experimentalApi capability');
      }
      this.#commands.abort();
      // An aborted controller stays aborted, so later stages need a new one, or their commands
      // would be stopped from the start.
      this.#commands = new AbortController();
      return {};
    },
  };

  /**
   * The id must match as well, so a late request for a finished turn cannot touch the one that
   * follows it.
   */
  #activeTurn(id: string): Turn {
    if (!this.#turn || this.#turn.id !== id) throw new Refusal(INVALID, 'no active turn');
    return this.#turn;
  }

  /**
   * `#thread` is set only after the programs have started and the tools are connected. If either
   * throws, the client gets an error and the thread opened before stays current.
   */
  async #open(thread: Conversation, { config, model = MODELS[0].id, excludeTurns }: Wire): Promise<object> {
    await startProgramsAsCodex(this.#home, this.#args, thread.cwd);
    const server = config?.['mcp_servers.vextal_task'];
    this.#tools = server && (await new TaskTools(server.url, server.http_headers).connect());
    this.#thread = thread;
    this.#home.note('tools', this.#tools?.names ?? []);
    const { id, usage } = thread;
    // Only a thread with earlier usage has something to tell, and it does so after the reply that
    // opens the thread.
    if (usage) setImmediate(() => this.#rpc.tell('thread/tokenUsage/updated', { threadId: id, ...usage }));
    return { thread: { id, turns: excludeTurns ? [] : thread.messages }, model, reasoningEffort: null };
  }

  async #work(turn: Turn): Promise<void> {
    const { id, thread, heard } = turn;
    this.#rpc.tell('turn/started', { threadId: thread.id, turn: { id, status: 'inProgress' } });
    let ending: Ending = 'done';
    // Saved along with the thread while the turn runs, so whoever reads it from outside sees the
    // last turn as interrupted. It is cleared and saved again before the client hears of the end.
    thread.openTurn = 'interrupted';
    for (let text = heard.shift(); text !== undefined && ending === 'done'; text = heard.shift()) {
      addMessage(this.#home, thread, 'owner', text);
      this.#countCall(turn, text, '.');
      ending = isSignedIn(this.#home) ? await followTask(text, this.#stage(turn)) : 'signed-out';
    }
    if (ending === 'signed-out') {
      // Six errors, with `left` going from 5 to 0: the first five announce a retry, the last does
      // not.
      for (let left = 5; left >= 0; left--) this.#tell(turn, 'error', { error: REFUSED_KEY, willRetry: left > 0 });
    }
    thread.openTurn = undefined;
    keepConversation(this.#home, thread);
    // Nothing is awaited between the loop's last look at `heard` and this line, so no message can
    // join a turn that is already over.
    this.#turn = undefined;
    this.#rpc.tell('turn/completed', { threadId: thread.id, turn: { id, ...TURN_ENDS[ending] } });
  }

  /** Usage is told after every call of the model: `last` is that call's, `total` the whole thread's. */
  #countCall(turn: Turn, input: string, output: string): void {
    const { thread } = turn;
    // The total lives on the thread and so grows across turns: 10 input tokens before and 3 now
    // give a `total` of 13 and a `last` of 3.
    const before = thread.usage?.tokenUsage.total ?? { inputTokens: 0, outputTokens: 0 };
    const rest = { cachedInputTokens: 0, reasoningOutputTokens: 0 };
    const last = { inputTokens: tokensOf(input), outputTokens: tokensOf(output), ...rest };
    const total = {
      inputTokens: before.inputTokens + last.inputTokens,
      outputTokens: before.outputTokens + last.outputTokens,
      ...rest,
    };
    thread.usage = { turnId: turn.id, tokenUsage: { total, last } };
    keepConversation(this.#home, thread);
    this.#tell(turn, 'thread/tokenUsage/updated', thread.usage);
  }

  #tell({ id, thread }: Turn, method: string, params: object): void {
    this.#rpc.tell(method, { threadId: thread.id, turnId: id, ...params });
  }

  #stage(turn: Turn): Stage {
    const { thread } = turn;
    // Tells of the start at once and gives back how to end the item. The end repeats the same id
    // and fields, with `more` laid over them.
    const begin = (fields: object) => {
      const item = { id: randomUUID(), ...fields };
      this.#tell(turn, 'item/started', { item });
      return { item, end: (more = {}) => this.#tell(turn, 'item/completed', { item: { ...item, ...more } }) };
    };
    const say = (text: string) => {
      // The item starts with an empty text and has the whole of it on completion.
      begin({ type: 'agentMessage', text: '' }).end({ text });
      addMessage(this.#home, thread, 'agent', text);
      this.#countCall(turn, '', text);
    };
    return {
      cwd: thread.cwd,
      stopped: turn.stop.signal,
      commandsStopped: this.#commands.signal,
      ids: { thread: thread.id, turn: turn.id },
      say,
      // A question is just said, as a message like any other, and the task goes on without waiting
      // for an answer.
      question: async (text) => say(text),
      begin: async (action) => {
        const { item, end } = begin(itemOf(action));
        // Only what is not harmless needs the client's approval. When it is declined, the item is
        // completed with that status and the task gets no function to end it with.
        if (!action.harmless && !(await this.#mayDo(turn, item.id, action))) return void end({ status: 'declined' });
        return ({ output, exitCode }) =>
          end({ status: exitCode ? 'failed' : 'completed', aggregatedOutput: output || null, exitCode });
      },
      tool: async (name, input) => {
        if (!this.#tools) throw new Error('no tool server');
        const { end } = begin({ type: 'mcpToolCall', server: 'vextal_task', tool: name, arguments: input });
        // `finally` calls `end` without arguments, so the item is completed with its first fields
        // whether the call worked or not. A failure still reaches the task.
        return this.#tools.call(name, input, { threadId: thread.id }).finally(end);
      },
    };
  }

  async #mayDo(turn: Turn, itemId: string, action: Action): Promise<boolean> {
    const about = { threadId: turn.thread.id, turnId: turn.id, itemId };
    const answer = await (action.kind === 'command'
      ? this.#rpc.ask('item/commandExecution/requestApproval', {
          ...about,
          reason: 'The task asks for it.',
          command: inShell(action.command),
          cwd: turn.thread.cwd,
        })
      : this.#rpc.ask('item/fileChange/requestApproval', { ...about, reason: null, grantRoot: null }));
    // `ask` gives undefined when the client answers with an error, so that and any decision but
    // "accept" count as a no.
    return answer?.decision === 'accept';
  }
}

/**
 * Inside single quotes a quote cannot be escaped, so each one closes the string, adds itself in
 * double quotes and opens it again: `it's` becomes `it'"'"'s`.
 */
const inShell = (command: string) => `/bin/bash -lc '${command.replaceAll("'", `'"'"'`)}'`;

function itemOf(action: Action): object {
  if (action.kind === 'command') return { type: 'commandExecution', command: inShell(action.command) };
  return { type: 'fileChange', changes: [{ path: action.path, kind: { type: 'add' }, diff: action.content }] };
}
