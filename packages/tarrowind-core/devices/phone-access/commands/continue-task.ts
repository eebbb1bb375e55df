/*
 * Decides whether a conversation of the user's own may be continued from the phone, and keeps a
 * mark of its last known state so that later additions can be noticed. A published reference is
 * resolved to a thread, compared with the wanted provider, the workspace and the threads that the
 * journal owns, and then checked by means that depend on the provider, which yields a working
 * folder or a refusal. After a turn, remember() queues a fresh look at the conversation on the
 * session object, and transcriptMovedOn() waits for that queue before it compares. Refusals are
 * thrown as errors with fixed texts.
 */
import type { CachedCliStatus } from '../../../agent/cli/probes/status-cache.ts';
import type { Agents } from '../agents.ts';
import type { AllowedWorkspace } from '../allowed-workspaces.ts';
import { locateTranscript, verifyClaudeTranscript } from '../existing-tasks/claude-transcripts.ts';
import { verifyCodexThread } from '../existing-tasks/codex.ts';
import { chatMovedOn, cursorChatUpdatedAt, verifyCursorChat } from '../existing-tasks/cursor.ts';
import type { ExistingTasks } from '../existing-tasks/publish.ts';
import type { Journal } from '../journal/journal.ts';
import type { RemoteSession } from '../journal/records.ts';
import type { Provider } from './command.ts';
import { claudeOpenElsewhere, cursorOpenElsewhere } from './open-elsewhere.ts';
import { TEXTS } from './texts.ts';

export interface ContinuedTasksOptions {
  journal: Journal;
  existingTasks: ExistingTasks;
  cursor(): Promise<CachedCliStatus>;
  ownPids(): number[];
}

type Conversation = Pick<RemoteSession, 'provider' | 'root' | 'chat_updated_at'> & { thread_id: string };

/** The user's own conversations that the phone goes on with. Two programs must never write to one at the same time. */
export class ContinuedTasks {
  readonly #options: ContinuedTasksOptions;
  /**
   * Keyed by the session object itself, not by its id. The stored promise is the end of a chain,
   * so waiting for it waits for the earlier notes of that session too.
   */
  readonly #remembering = new Map<RemoteSession, Promise<void>>();

  constructor(options: ContinuedTasksOptions) {
    this.#options = options;
  }

  /** The conversation behind a published reference, if it may be continued now. */
  async resolveExistingTask(
    wanted: { reference: string; provider: Provider; workspace: AllowedWorkspace },
    workspaces: AllowedWorkspace[],
    agents: Agents,
  ): Promise<{ thread_id: string; cwd: string }> {
    const { existingTasks, journal } = this.#options;
    const { reference, provider, workspace } = wanted;
    // A search that fails is told as "not checked", with the cause kept, while a search that finds
    // nothing falls through to "gone" below.
    const target = await existingTasks.find(reference, workspaces, agents.codex.executable).catch((cause) => {
      throw new Error(TEXTS.notChecked(provider), { cause });
    });
    if (!target) throw new Error(TEXTS.gone);
    if (target.provider !== provider) throw new Error(TEXTS.otherKind);
    // Gets the same text as a missing conversation, so the refusal does not tell that it exists
    // under another folder.
    if (target.workspaceId !== workspace.id) throw new Error(TEXTS.gone);
    // A thread that the journal already owns would otherwise get a second session, and so a second
    // writer.
    if (journal.ownedThreadIds().has(target.id)) throw new Error(TEXTS.connectedBefore);
    const thread_id = target.id;
    return { thread_id, cwd: await this.verifyExistingThread({ provider, thread_id, root: workspace.root }, agents) };
  }

  /** The conversation's working folder, if that still lies in the workspace and nothing else works on it. */
  async verifyExistingThread(conversation: Conversation, agents: Agents): Promise<string> {
    const { provider } = conversation;
    // A check that throws and one that cannot be made, such as for Codex without an executable,
    // both end as undefined. Doubt therefore refuses; it does not let the conversation through.
    const verdict = await this.#askAgent(conversation, agents[provider].executable).catch(() => undefined);
    if (!verdict) throw new Error(TEXTS.notChecked(provider));
    if (verdict.ok) return verdict.cwd;
    if (verdict.reason === 'open') throw new Error(TEXTS.openElsewhere(provider));
    throw new Error(verdict.reason === 'working' ? TEXTS.working : TEXTS.gone);
  }

  /** Notes, in the background, how our own turn has left the conversation. */
  remember(session: RemoteSession): void {
    if (!session.adopted) return;
    const noting = async () => {
      // An empty look overwrites nothing, so the previous mark stays when the present state cannot
      // be told.
      Object.assign(session, await this.#look(session));
      this.#options.journal.saveSoon();
    };
    // Chained, not started at once: with two turns in quick succession, a slow first look could
    // otherwise finish last and put an older mark over the newer one.
    this.#remembering.set(session, (this.#remembering.get(session) ?? Promise.resolve()).then(noting));
  }

  async remembered(session: RemoteSession): Promise<void> {
    await this.#remembering.get(session);
  }

  /** Whether the user has added to the conversation since, of which the agent that we keep open knows nothing. */
  async transcriptMovedOn(session: RemoteSession): Promise<boolean> {
    await this.remembered(session);
    const { transcript, chat_updated_at } = session;
    // Without an earlier mark there is nothing to compare with, and the conversation counts as
    // unchanged.
    if (!transcript && !chat_updated_at) return false;
    const now = await this.#look(session);
    // Size and time must both match. With 1200 bytes noted and 1350 found, the answer is true, and
    // likewise with equal sizes but another mtimeMs. A transcript that is found now but was not
    // noted before also counts as moved on.
    if (now.transcript)
      return now.transcript.size !== transcript?.size || now.transcript.mtimeMs !== transcript.mtimeMs;
    return chatMovedOn(chat_updated_at, now.chat_updated_at);
  }

  async settled(): Promise<void> {
    await Promise.all(this.#remembering.values());
  }

  async #askAgent({ provider, thread_id: id, root, chat_updated_at }: Conversation, executable: string | null) {
    const ownPids = this.#options.ownPids();
    // Stands before the test of the executable, because the Claude check works without one.
    if (provider === 'claude-code') return verifyClaudeTranscript(id, root, () => claudeOpenElsewhere(id, ownPids));
    if (!executable) return undefined;
    if (provider === 'codex') return verifyCodexThread(executable, id, root);
    return verifyCursorChat(executable, id, root, () => cursorOpenElsewhere(id, ownPids), chat_updated_at);
  }

  /** Empty when it cannot be told. */
  async #look({ provider, thread_id }: RemoteSession): Promise<Pick<RemoteSession, 'transcript' | 'chat_updated_at'>> {
    if (!thread_id || provider === 'codex') return {};
    if (provider === 'claude-code') {
      const file = await locateTranscript(thread_id).catch(() => undefined);
      return file ? { transcript: { size: file.size, mtimeMs: file.mtimeMs } } : {};
    }
    const { executable } = await this.#options.cursor();
    // A missing executable and a failed query both give a falsy value here, and so an empty
    // answer.
    const updatedAt = executable && (await cursorChatUpdatedAt(executable, thread_id).catch(() => null));
    return updatedAt ? { chat_updated_at: updatedAt } : {};
  }
}
