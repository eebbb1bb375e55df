/** `cursor-agent acp`: the agent client protocol, JSON-RPC 2.0 in lines. */
import { randomUUID } from 'node:crypto';
import type { AgentHome } from '../agent-home.ts';
import { type Methods, Refusal, Rpc, serve, type Wire } from './client.ts';
import { addMessage, type Conversation, findConversation, pageOfConversations, type Said } from './conversations.ts';
import { followTask, type Stage } from './follow-task.ts';
import { isSignedIn, switchesOf } from './switches.ts';
import { TaskTools } from './task-tools.ts';

/** Once it has had a turn, the real program stays when its input ends. This one stays longer than any grace. */
const LINGER_MS = 20_000;
/**
 * The endings "signed-out" and "failed" have no entry, since `session/prompt` throws for them
 * before it looks here.
 */
const STOP_REASONS = { done: 'end_turn', stopped: 'cancelled', limit: 'max_turn_requests', refusal: 'refusal' };
const OPTIONS = [
  { optionId: 'allow-once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'allow-always', name: 'Allow always', kind: 'allow_always' },
  { optionId: 'reject-once', name: 'Reject', kind: 'reject_once' },
];

const signInRequired = () => new Refusal(-32000, 'Authentication required');

/**
 * Holds one open conversation at a time. `session/new` or `session/load` must set it before a
 * prompt, whose task then runs through `#stage`, which turns each step into updates and permission
 * requests.
 */
export class CursorAcp {
  readonly #home: AgentHome;
  readonly #rpc = new Rpc({ jsonrpc: '2.0' });
  #chat: Conversation | undefined;
  #tools: TaskTools | undefined;
  /**
   * Stays set after the turn, so it also tells `run` that there has been one.
   */
  #stop: AbortController | undefined;

  constructor(home: AgentHome) {
    this.#home = home;
  }

  run(): Promise<undefined> {
    // A function, because no turn has been held yet when `run` starts.
    const lingerMs = () => (this.#stop ? LINGER_MS : 0);
    return serve(this.#home, (message) => this.#rpc.receive(message, this.#methods), lingerMs);
  }

  readonly #methods: Methods = {
    initialize: () => ({
      protocolVersion: 1,
      authMethods: [{ id: 'cursor_login', name: 'Cursor Login' }],
      agentCapabilities: {
        loadSession: true,
        mcpCapabilities: { http: switchesOf(this.#home).session !== 'broken-tools' },
      },
    }),
    authenticate: () => {
      if (!isSignedIn(this.#home)) throw signInRequired();
      return {};
    },
    'session/new': async ({ cwd, mcpServers }) => {
      const id = randomUUID();
      // Nothing is written to disk here. The conversation can be loaded or listed only after its
      // first message, when `addMessage` keeps it.
      await this.#open({ id, cwd, messages: [] }, mcpServers);
      // Deferred so that the reply can leave first and the client knows the session's id before an
      // update names it.
      setImmediate(() => this.#update('available_commands_update', { availableCommands: [] }));
      return { sessionId: id };
    },
    'session/load': async ({ sessionId, cwd, mcpServers }) => {
      const chat = findConversation(this.#home, sessionId);
      if (!chat) throw new Refusal(-32002, 'Resource not found');
      // The folder of this request replaces the kept one. Opening comes before the retelling,
      // because `#update` takes the session's id from `#chat`.
      await this.#open({ ...chat, cwd }, mcpServers);
      for (const said of chat.messages) this.#retell(said);
      return {};
    },
    'session/list': ({ cursor }) => {
      // The cursor is an offset. With 120 conversations the first page gives "50", the next "100",
      // and the third holds the last 20 and gives null.
      const { page, nextCursor } = pageOfConversations(this.#home, cursor, 50);
      const sessions = page.map(({ id, cwd, messages, updatedAt = 0, listed }) => {
        return { sessionId: id, cwd, title: messages[0]?.text, updatedAt: new Date(updatedAt), ...listed };
      });
      return { sessions, nextCursor };
    },
    'session/prompt': async ({ sessionId, prompt: [{ text }] }) => {
      const chat = this.#chat;
      if (!chat || chat.id !== sessionId) throw new Refusal(-32002, 'Resource not found');
      // Each turn needs a new controller, since an aborted one stays aborted and would stop the
      // next task before its first step.
      this.#stop = new AbortController();
      addMessage(this.#home, chat, 'owner', text);
      this.#update('session_info_update', { title: 'A task' });
      this.#chunk('agent_thought', 'Thinking.');
      // A cancel makes this resolve to "stopped", so the prompt still gets a normal reply, with
      // "cancelled" as its reason.
      const ending = await followTask(text, this.#stage(chat, this.#stop.signal));
      if (ending === 'signed-out') throw signInRequired();
      if (ending === 'failed') throw new Error('Internal error');
      return { stopReason: STOP_REASONS[ending] };
    },
    'session/cancel': () => {
      this.#stop?.abort();
      return {};
    },
  };

  /**
   * Uses only the first server. If there is none or it cannot be reached, the session opens all
   * the same, and a later `tool` step fails with "no tool server".
   */
  async #open(chat: Conversation, [server]: Wire[]): Promise<void> {
    const headers = Object.fromEntries(server?.headers.map(({ name, value }: Wire) => [name, value]) ?? []);
    this.#tools = server && (await new TaskTools(server.url, headers).connect().catch(() => undefined));
    this.#chat = chat;
    this.#home.note('tools', this.#tools?.names ?? []);
  }

  #update(sessionUpdate: string, more: object): void {
    this.#rpc.tell('session/update', { sessionId: this.#chat?.id, update: { sessionUpdate, ...more } });
  }

  #chunk(of: string, text: string): void {
    this.#update(`${of}_chunk`, { content: { type: 'text', text } });
  }

  #retell({ from, text }: Said): void {
    if (from === 'command') this.#update('tool_call', { kind: 'execute', title: `\`${text}\`` });
    else if (from === 'edit') this.#update('tool_call', { kind: 'edit', locations: [{ path: text }] });
    else this.#chunk(from === 'owner' ? 'user_message' : 'agent_message', text);
  }

  #stage(chat: Conversation, stopped: AbortSignal): Stage {
    let paragraph = '';
    return {
      cwd: chat.cwd,
      stopped,
      ids: { thread: chat.id },
      say: (text) => {
        addMessage(this.#home, chat, 'agent', text);
        // Pieces have at most 200 characters; `u` keeps surrogate pairs whole and `s` lets line
        // breaks match. A first text of 450 goes out as 200, 200 and 50. Later texts in the turn
        // start with a blank line, which is not kept in the conversation.
        for (const piece of `${paragraph}${text}`.match(/.{1,200}/gsu) ?? []) this.#chunk('agent_message', piece);
        paragraph = '\n\n';
      },
      begin: (action) => {
        if (action.kind === 'command') {
          const { command } = action;
          return this.#use({ kind: 'execute', title: `\`${command}\``, rawInput: { command } });
        }
        // An edit opens with a general title and no input, which an update fills in.
        const { path, harmless } = action;
        const filled = { title: `Edit \`${path}\``, rawInput: { path }, locations: [{ path }] };
        // An edit inside the working folder goes ahead unasked. Commands always ask, even harmless
        // ones.
        return this.#use({ kind: 'edit', title: 'Edit File', rawInput: {} }, { filled, unasked: harmless });
      },
      tool: async (name, args) => {
        if (!this.#tools) throw new Error('no tool server');
        const rawInput = { providerIdentifier: 'vextal_task', toolName: name, args };
        const end = await this.#use({ kind: 'other', title: `vextal_task: ${name}`, rawInput });
        // `followTask` catches this in a `tool` step and says it as that tool's failure.
        if (!end) throw new Error('not allowed');
        // `finally` closes the call on the client's side even when the server's answer is an
        // error.
        return this.#tools.call(name, args).finally(end);
      },
      question: (prompt) => this.#rpc.ask('cursor/ask_question', { questions: [{ id: 'q1', prompt, options: [] }] }),
    };
  }

  /** The request leaves the input out, and a rejected call ends as "completed" too. */
  async #use(call: { kind: string; title: string; rawInput: object }, edit?: { filled: object; unasked: boolean }) {
    const toolCallId = randomUUID();
    const end = () => this.#update('tool_call_update', { toolCallId, status: 'completed' });
    // The call is announced before it is filled in or asked about, as both refer to it by
    // `toolCallId`.
    this.#update('tool_call', { toolCallId, status: 'pending', ...call });
    if (edit) this.#update('tool_call_update', { toolCallId, ...edit.filled });
    if (edit?.unasked) return end;
    const answer = await this.#rpc.ask('session/request_permission', {
      sessionId: this.#chat?.id,
      toolCall: { toolCallId, ...call, ...edit?.filled, rawInput: undefined },
      options: OPTIONS,
    });
    // Any answer but `allow-once`, or none, closes the call at once and gives undefined, which the
    // caller takes as a refusal. Otherwise the caller must call `end` when the work is over.
    return answer?.outcome.optionId === 'allow-once' ? end : void end();
  }
}
