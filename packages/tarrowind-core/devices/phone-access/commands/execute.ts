/*
 * Carries out a command from the phone with a local agent and stores the outcome, whether it
 * worked or not. The command is first written down as dispatching; then its time, folder and
 * provider are checked, its session is created or found, and a running agent is reused or a new
 * one opened before the text, stop or approval is passed on. Whatever is thrown on that path
 * becomes a failed outcome with a note for the phone. The session records in the journal's state
 * are changed in place, and the outcome takes its snapshot from them.
 */
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { CliSession } from '../../../agent/cli/sessions/contract.ts';
import type { Agents } from '../agents.ts';
import type { AllowedWorkspace } from '../allowed-workspaces.ts';
import type { Journal } from '../journal/journal.ts';
import {
  addEvent,
  type CommandOutcome,
  type CommandRecord,
  hasActiveTurn,
  note,
  type RemoteSession,
} from '../journal/records.ts';
import { type CliSessions, isSessionOf } from './cli-sessions.ts';
import { hasExpired, type Provider, type RemoteCommand } from './command.ts';
import type { ContinuedTasks } from './continue-task.ts';
import { TEXTS } from './texts.ts';

export interface RemoteCommandRunnerOptions {
  secrets: SecretVault;
  journal: Journal;
  sessions: CliSessions;
  continued: ContinuedTasks;
}

/** The folders that are allowed at this moment. */
type Allowed = () => Promise<AllowedWorkspace[]>;

/** Runs each command once at most, in an allowed folder and a task of this computer, and records what came of it. */
export class RemoteCommandRunner {
  readonly #options: RemoteCommandRunnerOptions;

  constructor(options: RemoteCommandRunnerOptions) {
    this.#options = options;
  }

  /** Fails only when the vault or the journal does. */
  async execute(command: RemoteCommand, allowed: Allowed, agents: Agents): Promise<void> {
    const { journal, secrets } = this.#options;
    // An own-property test, so that an id such as "constructor" is not taken for a known command.
    // A command offered again ends here, whatever phase it had reached.
    if (Object.hasOwn(journal.state.commands, command.id)) return;
    // The token goes into the vault before the command is recorded. If the vault fails, no record
    // exists and the command can still run when it is offered again.
    await secrets.set(journal.leaseName(command.id), command.lease_token);
    const record: CommandRecord = { command, phase: 'dispatching' };
    journal.state.commands[command.id] = record;
    // Saved before anything runs: after a crash in mid-turn, the record stops a second run. Saving
    // afterwards would allow the same prompt to run twice.
    await journal.save();
    const outcome = await this.#run(command, allowed, agents).catch((failure) => this.#failed(command, failure));
    await journal.saveResult(record, outcome);
  }

  async #run(command: RemoteCommand, allowed: Allowed, agents: Agents): Promise<CommandOutcome> {
    const { journal } = this.#options;
    const { sessions } = journal.state;
    const { kind, session_id } = command;
    if (hasExpired(command)) throw new Error(TEXTS.expired);
    const workspaces = await allowed();
    const workspace = workspaceOf(command, workspaces);
    // The whole app would wait for a program that it starts there.
    if (workspace.isSilent && (kind === 'start' || kind === 'send')) throw new Error(TEXTS.failed);
    // A start names its own provider, while the other kinds take that of the stored session. Null
    // or an unknown session falls back to Codex.
    const provider = (kind === 'start' ? command.provider : sessions[session_id]?.provider) ?? 'codex';
    // Checked early, so that a start without a usable program leaves no session behind. Other
    // commands to Claude or Cursor meet this check only if a new agent must be opened; a running
    // one can be stopped or answered without it.
    if (kind === 'start' || provider === 'codex') programOf(provider, agents);
    if (kind === 'start') await this.#createSession(command, provider, workspace, workspaces, agents);

    const session = sessions[session_id];
    // Holds for a start too, whose session has just been made. A null provider means Codex here,
    // so a command without one is refused for a Claude session.
    if (!session || !isSessionOf(session, workspace) || session.provider !== (command.provider ?? 'codex')) {
      throw new Error(TEXTS.notOwned);
    }
    // Goes before the search for a reusable agent, since an approval can only be answered by the
    // agent that asked. Opening another would not help.
    if (kind === 'approve') return this.#approve(command, session);
    // Who presses Stop twice has what they want.
    if (kind === 'interrupt' && this.#options.sessions.wasStopped(session_id)) return succeeded(session);
    const kept = await this.#reusable(session_id, session);
    if (!kept) await this.#prepareOpening(command, session, agents);
    // The check of one of the user's own conversations can take a minute.
    if (session.adopted) workspaceOf(command, await allowed());
    const cli = kept ?? this.#options.sessions.open(session_id, session, programOf(provider, agents));
    const turn = command.expected_turn_id ?? undefined;
    if (kind === 'interrupt') await this.#options.sessions.stop(session_id, turn);
    else {
      await cli.send(command.text ?? '', command.id, turn);
      this.#options.sessions.noteSnapshot(session_id);
    }
    return succeeded(session);
  }

  async #createSession(
    command: RemoteCommand,
    provider: Provider,
    workspace: AllowedWorkspace,
    workspaces: AllowedWorkspace[],
    agents: Agents,
  ): Promise<void> {
    const { journal, continued } = this.#options;
    const { session_id, existing_task_ref: reference } = command;
    // A start with a known session id would otherwise overwrite that task's thread and events.
    if (journal.state.sessions[session_id]) throw new Error(TEXTS.startedBefore);
    const existing =
      reference && (await continued.resolveExistingTask({ reference, provider, workspace }, workspaces, agents));
    // Looking for the existing conversation takes time, in which the command may have expired.
    // Asked again here, before the session is stored, so that a late start leaves nothing behind.
    if (existing && hasExpired(command)) throw new Error(TEXTS.expiredMeanwhile);
    // For an existing conversation, the spread adds its thread_id and cwd and marks it as adopted,
    // on which the later checks of the user's own conversations depend. A fresh task has none of
    // the three.
    journal.state.sessions[session_id] = {
      provider,
      workspace_id: workspace.id,
      project_id: workspace.projectId,
      root: workspace.root,
      ...(existing && { ...existing, adopted: true }),
      snapshot: { status: 'idle', turn_id: null },
      acked_turn_id: null,
      events: [],
    };
    await journal.save();
  }

  async #approve(command: RemoteCommand, session: RemoteSession): Promise<CommandOutcome> {
    const { session_id, approval_id, decision, expected_turn_id } = command;
    const { sessions } = this.#options;
    const cli = sessions.get(session_id);
    if (!cli?.usable() || !approval_id || !decision) throw new Error(TEXTS.noApproval);
    try {
      await cli.approve(approval_id, decision, expected_turn_id ?? undefined);
      sessions.noteSnapshot(session_id);
      return succeeded(session);
    } catch (failure) {
      // The failed approval still returns the agent's current snapshot, not a broken one, because
      // the turn may go on waiting. The note is added to the session, so the outcome's own list
      // stays empty.
      sessions.noteSnapshot(session_id);
      addEvent(session, noteOf(failure));
      return { status: 'failed', session: session.snapshot, events: [] };
    }
  }

  /** The session's running agent, unless it has failed or is behind its conversation; then that is closed. */
  async #reusable(id: string, session: RemoteSession): Promise<CliSession | undefined> {
    const { sessions, continued } = this.#options;
    const cli = sessions.get(id);
    if (!cli) return undefined;
    const { status, turn_id } = cli.snapshot();
    // An agent that waits for an approval counts as busy, whatever its status says.
    const isBusy = status === 'running' || cli.pendingApproval() !== null;
    // An error that still carries a turn_id does not count as a failure of the agent; only one
    // without a turn puts its reuse in question.
    const hasFailed = status === 'error' && turn_id === null;
    const goesOn = cli.usable() && (!hasFailed || (await sessions.outlivesFailure(id)));
    // A busy agent is kept without comparing the conversation, since its own turn may be changing
    // it at this moment. An idle one is closed if the user has added something it has not read.
    if (goesOn && (isBusy || !(await continued.transcriptMovedOn(session)))) return cli;
    await sessions.close(id);
    return undefined;
  }

  async #prepareOpening({ kind }: RemoteCommand, session: RemoteSession, agents: Agents): Promise<void> {
    const { continued } = this.#options;
    const { provider, thread_id, adopted } = session;
    // Reached only when no agent could be kept. A new one would have no turn to stop.
    if (kind === 'interrupt') throw new Error(TEXTS.noConnection);
    if (kind === 'start') return;
    if (!thread_id) throw new Error(TEXTS.nothingSaved(provider));
    if (!adopted) return;
    // The check below uses the mark that the last turn left, so the background note must be
    // finished before the session is copied.
    await continued.remembered(session);
    session.cwd = await continued.verifyExistingThread({ ...session, thread_id }, agents);
  }

  #failed({ kind, session_id }: RemoteCommand, failure: unknown): CommandOutcome {
    const session = this.#options.journal.state.sessions[session_id];
    const broken = { status: 'error', turn_id: null } as const;
    // Without a session there is nowhere to keep the note, so it travels in the outcome itself.
    // Otherwise it is added to the session, and the outcome's list stays empty.
    if (!session) return { status: 'failed', session: broken, events: [noteOf(failure)] };
    addEvent(session, noteOf(failure));
    // A refusal does not end the turn, nor its wait for an approval. A stop that came too late spoils no finished task.
    if (!hasActiveTurn(session) && kind !== 'interrupt') session.snapshot = broken;
    return { status: 'failed', session: session.snapshot, events: [] };
  }
}

function succeeded({ snapshot }: RemoteSession): CommandOutcome {
  return { status: 'succeeded', session: snapshot, events: [] };
}

function workspaceOf({ workspace_id }: RemoteCommand, allowed: AllowedWorkspace[]): AllowedWorkspace {
  const workspace = allowed.find(({ id }) => id === workspace_id);
  if (!workspace) throw new Error(TEXTS.folderOff);
  return workspace;
}

/**
 * A missing program is told before a missing sign-in, so nobody is asked to sign in to an agent
 * that is not available.
 */
function programOf(provider: Provider, agents: Agents): string {
  const { executable, signedIn } = agents[provider];
  if (!executable) throw new Error(TEXTS.unavailable(provider));
  if (!signedIn) throw new Error(TEXTS.signIn(provider));
  return executable;
}

/** What is for the log, and what the system says, may name a folder of this computer. The rest are refusals in fixed words. */
function noteOf(failure: unknown) {
  const mayNameFolder = failure instanceof Failure || (failure instanceof Error && 'syscall' in failure);
  // A sentence made for the user comes first, then the error's own message unless it may name a
  // folder, and last the fixed text. A failed rename that has no such sentence ends at the fixed
  // text; an expired command keeps its own words.
  return note(sentenceOf(failure) ?? ((!mayNameFolder && errorMessage(failure)) || TEXTS.failed));
}
