/**
 * The one tool through which a run's model prepares a separate folder, and there reads, searches, edits and runs
 * commands. A "no" before any outward step is a `ToolRefusal`. After a change that ended uncertain, it only reads.
 */
import { realpath } from 'node:fs/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isVisibleProjectFile } from '../project-files/visible-names.ts';
import { type ModelTool, type ToolContext, ToolDeclined, ToolRefusal } from '../run-loop/tool.ts';
import {
  CODING_ACTION_DESCRIPTION,
  type CodingAction,
  codingActionSchema,
  MAX_FILE_BYTES,
  parseCodingAction,
} from './action/action-input.ts';
import { ApprovedChanges } from './action/approved-changes.ts';
import type { CodingActionOptions } from './action/coding-host.ts';
import { prepareWorkspace, reopenWorkspace, type Workspace } from './action/prepare-workspace.ts';
import type { CodingWorkspaceRecord } from './isolated-worktree.ts';
import type { CodingIdentity } from './ownership/edit-broker.ts';
import { COMMAND_LIMITS } from './ownership/reviewed-command.ts';
import { buildCodingTools } from './tools/build-tools.ts';
import { refusing } from './tools/strict-tool.ts';

/**
 * From the action that the model names to the inner tool that carries it out.
 */
const INNER_TOOLS = { read: 'read_file', search: 'search_files', edit: 'edit_file', command: 'run_command' };
/**
 * `#execute` recognises this refusal by its text, so the throw and the comparison must share the
 * constant.
 */
const NORMAL_MODE_ONLY = 'Coding requires Normal mode.';

/**
 * Set as a whole at the end of `#enter`, so a failure on the way leaves no half-prepared state for
 * the next call.
 */
interface Prepared {
  record: CodingWorkspaceRecord;
  tools: ModelTool[];
  changes: ApprovedChanges;
  runtime: string | undefined;
}

/**
 * Serves one run, one call at a time. The first `prepare`, or else the first other action, fills
 * `#prepared`, and later calls work with that.
 */
export class CodingActionTool {
  readonly tool: ModelTool<CodingAction> & { execute(data: CodingAction, call: ToolContext): Promise<unknown> };
  readonly #host: CodingActionOptions;
  /**
   * Fixed by the first identity that passes in Normal mode, and not replaced afterwards.
   */
  #identityKey: string | undefined;
  #prepared: Prepared | undefined;
  /** That of the one call that is active. */
  #signal: AbortSignal | undefined;

  constructor(options: CodingActionOptions) {
    // Whoever is handed `#host` asks through this wrapper, so the mode, identity and cancellation
    // are checked again whenever the identity is asked for in the middle of a change.
    this.#host = { ...options, current: async () => this.#checked(await options.current()) };
    this.tool = {
      name: 'coding_action',
      description: CODING_ACTION_DESCRIPTION,
      inputSchema: codingActionSchema(options.commandRuntime !== undefined),
      validate(input) {
        try {
          return { success: true, data: parseCodingAction(input) };
        } catch (error) {
          return { success: false, error: errorMessage(error) };
        }
      },
      execute: (data, call) => this.#execute(data, call),
    };
  }

  #checked(identity: CodingIdentity): CodingIdentity {
    if (identity.captureMode !== 'normal') throw new Error(NORMAL_MODE_ONLY);
    // As a JSON array the parts keep their borders: "a", "bc" and "ab", "c" give different keys.
    const key = JSON.stringify([identity.accountId, identity.projectId, identity.subject]);
    this.#identityKey ??= key;
    if (key !== this.#identityKey) throw new Error('Coding identity changed.');
    this.#signal?.throwIfAborted();
    return identity;
  }

  async #execute(data: CodingAction, call: ToolContext): Promise<unknown> {
    // A set `#signal` means that another call is active. The throw stands before the `try`, or the
    // `finally` of the rejected call would clear the signal of the active one.
    if (call.runId !== this.#host.runId || !call.operationId || call.signal.aborted || this.#signal) {
      throw new Error('Coding operation is not available.');
    }
    // Nothing is awaited between the check and this line, so two calls cannot both get past it.
    this.#signal = call.signal;
    try {
      await this.#host.current().catch((error) => {
        // Here, unlike in the middle of a change, the task can go on without coding.
        throw errorMessage(error) === NORMAL_MODE_ONLY ? new ToolRefusal(NORMAL_MODE_ONLY) : error;
      });
      // Parsed again, so that nothing below relies on `validate` having been called first.
      const action = await refusing(() => parseCodingAction(data));
      // The `await` matters: without it, `finally` would clear the signal while the action still
      // runs.
      return await (action.action === 'prepare' ? this.#prepare(call) : this.#work(action, call));
    } finally {
      this.#signal = undefined;
    }
  }

  /**
   * A repeated call makes nothing new and answers with the root and branch it has. The first one
   * answers with a copy of the whole record.
   */
  async #prepare(call: ToolContext): Promise<object> {
    if (this.#prepared) return { root: this.#prepared.record.root, branch: this.#prepared.record.branch };
    const { record } = await this.#enter(await prepareWorkspace(this.#host, call));
    return { ...record };
  }

  /**
   * For an action that comes before any `prepare` in this instance: it goes on in an existing
   * workspace if the host has one.
   */
  async #reopen(): Promise<Prepared> {
    const workspace = await reopenWorkspace(this.#host);
    if (!workspace) throw new ToolRefusal('Prepare the separate coding workspace first.');
    return this.#enter(workspace);
  }

  /**
   * Both ways in end here. The tools ask the same `ApprovedChanges` for approval that `#work`
   * later asks whether a change is uncertain, so the two must be replaced together.
   */
  async #enter({ worktree, record }: Workspace): Promise<Prepared> {
    const runtime = await this.#findRuntime();
    const changes = new ApprovedChanges(this.#host, record);
    const notesFolder = this.#host.parentDirectory;
    const tools = await buildCodingTools({
      workspace: worktree,
      maxFileBytes: MAX_FILE_BYTES,
      commands: runtime ? { allowedExecutables: [runtime], ...COMMAND_LIMITS, notesFolder } : undefined,
      visiblePath: isVisibleProjectFile,
      authorize: (request) => changes.authorize(request),
      claim: (request) => changes.claim(request),
    });
    this.#prepared = { record, tools, changes, runtime };
    return this.#prepared;
  }

  async #findRuntime(): Promise<string | undefined> {
    try {
      const path = await this.#host.commandRuntime?.();
      // Resolved once, so the path on the list of allowed executables and the one that `#work`
      // passes are the same string.
      return path && (await realpath(path));
    } catch {
      // Reading and editing work without it, and a command is told why it cannot run.
      return undefined;
    }
  }

  async #work({ action, ...fields }: Exclude<CodingAction, { action: 'prepare' }>, call: ToolContext) {
    const { tools, changes, runtime } = this.#prepared ?? (await this.#reopen());
    const isChange = action === 'edit' || action === 'command';
    // Reading and searching stay possible, since the model needs them to find out what the earlier
    // change did.
    if (isChange && changes.isUncertain) {
      throw new ToolRefusal('Review and reconcile the previous edit before more changes.');
    }
    // Without a runtime the tools are built without commands, which is the case that the sentence
    // explains.
    const tool = tools.find(({ name }) => name === INNER_TOOLS[action]);
    if (!tool) throw new ToolRefusal('The included command runtime is unavailable. Check Tarrowind’s runtime setup.');
    // Set anew for each action, so the files named for one command do not count for the next.
    changes.inputFiles = 'files' in fields ? fields.files : [];
    try {
      // The model gives arguments alone. ["a.js"] becomes { executable: runtime, args: ["a.js"] },
      // so it has no say in which program runs.
      const result = await tool.execute('args' in fields ? { executable: runtime, args: fields.args } : fields, call);
      if (isChange) changes.settle();
      return result;
    } catch (failure) {
      // A declined change is settled like a finished one. Other failures skip this, so a change
      // that is uncertain by then keeps blocking the next.
      if (failure instanceof ToolDeclined) changes.settle();
      throw failure;
    }
  }
}
