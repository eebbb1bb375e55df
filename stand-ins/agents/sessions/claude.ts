/** `claude -p` with stream-json in both directions. */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual, parseArgs } from 'node:util';
import { type AgentHome, readJson } from '../agent-home.ts';
import { send, serve, type Wire } from './client.ts';
import { addMessage, type Conversation, findConversation } from './conversations.ts';
import { startProgramsAsClaudeCode } from './folder-programs.ts';
import { type Ending, followTask, type Stage } from './follow-task.ts';
import { MODELS, tokensOf } from './models.ts';
import { isSignedIn, switchesOf } from './switches.ts';
import { TaskTools } from './task-tools.ts';
import { addToTranscript } from './transcripts.ts';

interface Turn {
  /**
   * An interrupt aborts this. The stage passes its signal on, so the abort reaches both the task
   * being followed and its commands.
   */
  stop: AbortController;
  /** The first message and those that joined the turn, until they have been followed. */
  heard: string[];
  /**
   * The last entry becomes the result's text, and all of them joined give its output tokens.
   */
  said: string[];
  denials: object[];
}

const BROKEN = { subtype: 'error_during_execution', is_error: true };
/**
 * Three of the failures keep the subtype "success", so `is_error` is what tells them from a
 * finished turn.
 */
const RESULTS: Record<Ending, object> = {
  done: { subtype: 'success', is_error: false },
  limit: { subtype: 'error_max_turns', is_error: true },
  stopped: BROKEN,
  failed: { subtype: 'success', is_error: true },
  refusal: { subtype: 'success', is_error: true },
  'signed-out': { subtype: 'success', is_error: true },
};
/**
 * Endings with a text here show it as a message and as the result. The others fall back to what
 * was said last.
 */
const PROVIDER_ERRORS: Partial<Record<Ending, string>> = {
  failed: 'API Error: 500 It broke.',
  refusal: 'API Error: Claude Code is unable to respond to this request.',
  'signed-out': 'Not logged in · Please run /login',
};

/**
 * `parseArgs` is strict unless told otherwise, so a switch that is not listed below throws.
 */
function readArguments(args: string[]) {
  const text = { type: 'string' } as const;
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      verbose: { type: 'boolean' },
      'input-format': text,
      'output-format': text,
      'session-id': text,
      resume: text,
      'permission-mode': text,
      'permission-prompt-tool': text,
      'append-system-prompt': text,
      model: text,
      effort: text,
      'mcp-config': text,
      allowedTools: text,
      'setting-sources': text,
      'add-dir': text,
      settings: text,
    },
  });
  // The switch takes one value, and further tool names after it arrive as positionals. So
  // `--allowedTools a b` gives `['a', 'b']`.
  return { ...values, model: values.model ?? MODELS[0].id, allowedTools: [values.allowedTools, ...positionals] };
}

export class ClaudePrint {
  readonly #home: AgentHome;
  readonly #options: ReturnType<typeof readArguments>;
  /**
   * By request id: `#ask` puts in what resolves its promise, and `#receive` calls it when the
   * client's `control_response` comes.
   */
  readonly #asked = new Map<string, (answer: Wire) => void>();
  /** They join the turn at its next tool result, or else get a turn of their own, even after a stop. */
  readonly #unread: string[] = [];
  /** The commands in the background, by their task's id. */
  readonly #background = new Map<string, AbortController>();
  #session: Conversation;
  #tools: TaskTools | undefined;
  /**
   * Set for as long as `#work` follows a turn. While it is undefined, the next user message starts
   * one.
   */
  #turn: Turn | undefined;

  constructor(home: AgentHome, args: string[]) {
    this.#home = home;
    this.#options = readArguments(args);
    const id = this.#options.resume ?? this.#options['session-id'] ?? randomUUID();
    this.#session = { id, cwd: process.cwd(), messages: [] };
  }

  async run(): Promise<undefined> {
    const { resume, 'mcp-config': config, 'setting-sources': sources } = this.#options;
    const { session: fault } = switchesOf(this.#home);
    // The problem is written as a result line before the throw, so that the client can read it
    // from the output too and not just from the exit code.
    if (resume) {
      const kept = findConversation(this.#home, resume);
      const isOfAnother = fault === 'another-account';
      if (!kept || isOfAnother) {
        const problem = isOfAnother
          ? 'It belongs to another account.'
          : `No conversation found with session ID: ${resume}`;
        this.#write({ type: 'result', ...BROKEN, errors: [problem] });
        throw new Error(problem);
      }
      this.#session = kept;
    }
    // This comes after a resumed conversation has replaced the new one, because the programs
    // belong to the session's folder, which may differ from the process's.
    if (!sources) startProgramsAsClaudeCode(this.#session.cwd);
    // Changed only after the lookup by the old id. Every line that `#write` sends from here on
    // bears the new one.
    if (fault === 'another-id') this.#session.id = randomUUID();
    const server = config && readJson<Wire>(config).mcpServers.vextal_task;
    if (server) {
      // A failed connection does not end the session: it goes on with an empty list of tools, and
      // a task that calls one gets the error "no tool server".
      this.#tools = await new TaskTools(server.url, server.headers).connectAsClaudeCode().catch(() => undefined);
    }
    this.#home.note('tools', this.#tools?.names ?? []);
    // Not awaited here, since `serve` goes on until the input ends. It has set up its handlers by
    // the time it first waits, so the line below leaves at once, before any message is needed.
    const served = serve(this.#home, (line) => this.#receive(line));
    if (fault !== 'silent') this.#write({ type: 'system', subtype: 'hook_started', hook_event: 'SessionStart' });
    return served;
  }

  /**
   * Adds the session's id. Control messages go through `send` directly and do without it.
   */
  #write(line: object): void {
    send({ ...line, session_id: this.#session.id });
  }

  /**
   * Handles one line and never waits for the turn, which must be able to receive permission
   * answers and interrupts while it runs.
   */
  #receive({ type, message, request, request_id, response }: Wire): void {
    if (type === 'control_response') this.#asked.get(response.request_id)?.(response.response);
    if (type === 'control_request') {
      const models = MODELS.map(({ id, label, efforts }) => ({
        value: id,
        displayName: label,
        supportsEffort: efforts.length > 0,
        supportedEffortLevels: efforts,
      }));
      // Only `initialize` gets the models. Other subtypes, known or not, are answered with an
      // empty success, and that answer leaves before the request takes effect.
      const answer = request.subtype === 'initialize' ? { models } : {};
      send({ type: 'control_response', response: { subtype: 'success', request_id, response: answer } });
      if (request.subtype === 'interrupt') this.#turn?.stop.abort();
      // An unknown task id stops nothing, but the client is still sent the current list.
      if (request.subtype === 'stop_task') {
        this.#background.get(request.task_id)?.abort();
        this.#background.delete(request.task_id);
        this.#tellOfBackground();
      }
    }
    if (type === 'user') {
      // Queued even when idle: `#work` takes its messages from this queue, and a running turn
      // collects them at its next tool result.
      this.#unread.push(message.content);
      if (!this.#turn) void this.#work();
    }
  }

  async #work(): Promise<void> {
    // Takes the whole queue at once: two messages that waited for the last turn to end share one
    // turn and one result.
    const turn: Turn = { stop: new AbortController(), heard: this.#unread.splice(0), said: [], denials: [] };
    this.#turn = turn;
    this.#write({ type: 'system', subtype: 'init', model: this.#options.model, tools: this.#tools?.names ?? [] });
    let ending: Ending = 'done';
    let input_tokens = 0;
    // `heard` is looked at anew after each task because `#use` adds to it meanwhile. An ending
    // other than "done" ends the turn.
    for (let text = turn.heard.shift(); text !== undefined && ending === 'done'; text = turn.heard.shift()) {
      this.#keep('owner', text);
      input_tokens += tokensOf(text);
      ending = isSignedIn(this.#home) ? await followTask(text, this.#stage(turn)) : 'signed-out';
    }
    const problem = PROVIDER_ERRORS[ending];
    // The task can also end this way while the home counts as signed in. Then a retry after a 401
    // is reported first; without a sign-in there is no such line.
    if (ending === 'signed-out' && isSignedIn(this.#home)) {
      this.#write({ type: 'system', subtype: 'api_retry', attempt: 1, max_retries: 10, error_status: 401 });
    }
    // Shown but not put into `said`, so it adds nothing to the output tokens, nor is it kept in
    // the conversation.
    if (problem) this.#show({ type: 'text', text: problem }, '<synthetic>');
    const output_tokens = tokensOf(turn.said.join(''));
    this.#write({
      type: 'result',
      ...RESULTS[ending],
      result: problem ?? turn.said.at(-1) ?? '',
      permission_denials: turn.denials,
      usage: { input_tokens, output_tokens, cache_read_input_tokens: 0, cache_creation_input_tokens: 0 },
    });
    // Nothing is awaited between this and the look at the queue, so no message can arrive
    // unnoticed in between. Those left over, say after a stop, get the next turn.
    this.#turn = undefined;
    if (this.#unread.length > 0) await this.#work();
  }

  #keep(from: 'owner' | 'agent', text: string): void {
    addMessage(this.#home, this.#session, from, text);
    addToTranscript(this.#home, this.#session, { from, text }, 'sdk-cli');
  }

  #show(block: object, model = this.#options.model): void {
    this.#write({ type: 'assistant', parent_tool_use_id: null, message: { model, content: [block] } });
  }

  /**
   * Sends the full list each time, not the change, so an empty one means that nothing is left in
   * the background.
   */
  #tellOfBackground(): void {
    const tasks = [...this.#background.keys()].map((task_id) => ({ task_id, task_type: 'local_bash' }));
    this.#write({ type: 'system', subtype: 'background_tasks_changed', tasks });
  }

  #stage(turn: Turn): Stage {
    const { 'permission-mode': mode, allowedTools } = this.#options;
    // Stops this stage's commands without stopping the turn: `stop_task` aborts it by way of
    // `#background`. An interrupt reaches the commands through the turn's own signal.
    const background = new AbortController();
    return {
      cwd: process.cwd(),
      stopped: turn.stop.signal,
      commandsStopped: AbortSignal.any([turn.stop.signal, background.signal]),
      ids: { thread: this.#session.id },
      say: (text) => {
        turn.said.push(text);
        this.#keep('agent', text);
        this.#show({ type: 'text', text });
      },
      begin: async (action) => {
        // Both are needed: a harmless action is still asked about in other modes, and
        // `acceptEdits` does not cover one that is not harmless.
        const unasked = action.harmless && mode === 'acceptEdits';
        const end = await (action.kind === 'command'
          ? this.#use(turn, 'Bash', { command: action.command, description: 'The task asks for it.' }, unasked)
          : this.#use(turn, 'Write', { file_path: action.path, content: action.content }, unasked));
        // Registered only once it was allowed, under an id that is not the tool use's.
        if (end && action.kind === 'command' && action.inBackground) {
          this.#background.set(randomUUID(), background);
          this.#tellOfBackground();
        }
        // Undefined after a refusal. Otherwise a code other than 0 goes in front of the output:
        // code 2 with "x" gives "Exit code 2" and "x" on a line below.
        return end && (({ output, exitCode }) => end(exitCode ? `Exit code ${exitCode}\n${output}` : output));
      },
      // The client and `allowedTools` know the tool by its full name, the tool server by the short
      // one.
      tool: async (name, input) => {
        const fullName = `mcp__vextal_task__${name}`;
        if (!this.#tools) throw new Error('no tool server');
        const end = await this.#use(turn, fullName, input, allowedTools.includes(fullName));
        if (!end) throw new Error('not allowed');
        const text = await this.#tools.call(name, input);
        end(text);
        return text;
      },
      question: async (question) =>
        void (await this.#use(turn, 'AskUserQuestion', { questions: [{ question }] }, false)),
    };
  }

  /** Gives what to call with the tool's result; nothing when its use was refused. */
  async #use(turn: Turn, name: string, input: object, unasked: boolean) {
    const id = `toolu_${randomUUID().slice(0, 8)}`;
    // Sends the tool's result and then lets waiting messages join the turn. A refusal passes
    // through here too, with its reason as the content.
    const end = (content: string) => {
      const message = { role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content }] };
      this.#write({ type: 'user', parent_tool_use_id: null, message });
      turn.heard.push(...this.#unread.splice(0));
    };
    this.#show({ type: 'tool_use', id, name, input });
    const answer = unasked ? { behavior: 'allow' } : await this.#ask(name, input, id);
    if (answer?.behavior === 'allow') return end;
    turn.denials.push({ tool_name: name, tool_use_id: id, tool_input: input });
    // `void` makes the refusal return undefined, by which callers know that the tool must not run.
    return void end(answer?.message ?? 'Nobody could be asked.');
  }

  /**
   * Undefined means that there was nobody to ask, which `#use` treats as a refusal.
   */
  async #ask(tool_name: string, input: object, tool_use_id: string): Promise<Wire> {
    if (this.#options['permission-prompt-tool'] !== 'stdio') return undefined;
    const request_id = randomUUID();
    send({ type: 'control_request', request_id, request: { subtype: 'can_use_tool', tool_name, input, tool_use_id } });
    // The resolver is in the map before any further input can be handled, so the answer cannot
    // come too early.
    const answer = await new Promise<Wire>((answered) => this.#asked.set(request_id, answered));
    // Claude Code runs the tool with the answer's input. Here the task says what runs, so it takes only the one it sent.
    if (answer.behavior !== 'allow' || isDeepStrictEqual(answer.updatedInput, input)) return answer;
    return { behavior: 'deny', message: 'The permission came without the input of the tool.' };
  }
}
