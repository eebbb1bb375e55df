/**
 * Stands between the coding tools and a change: asks the user, then takes the lease for exactly what was approved.
 * An approval belongs to one operation and is used once.
 */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { checkVisibleProjectFile } from '../../project-files/visible-names.ts';
import { ToolDeclined } from '../../run-loop/tool.ts';
import { type CodingWorkspaceRecord, revalidateWorktree } from '../isolated-worktree.ts';
import { type CodingClaim, EVERY_PATH } from '../ownership/coding-claim.ts';
import { acquireCommandOwnership } from '../ownership/command-lease.ts';
import { acquireEditOwnership, type FileEdit } from '../ownership/edit-lease.ts';
import { checkRepositoryClaims } from '../ownership/repository-claims.ts';
import { type ReviewedCommand, recordReviewedCommand } from '../ownership/reviewed-command.ts';
import { refusing } from '../tools/strict-tool.ts';
import type { ClaimRequest, CodingAuthorization } from '../tools/tool-access.ts';
import { type CodingApprovalRequest, commandApproval, editApproval } from './coding-approvals.ts';
import type { CodingActionOptions } from './coding-host.ts';

export class ApprovedChanges {
  /** The files that the command of the present call reads. */
  inputFiles: readonly string[] = [];
  /** From the first step of a lease until `settle`. If its call fails, it stays so: what happened is then uncertain. */
  #isUnsettled = false;
  readonly #host: CodingActionOptions;
  readonly #folder: CodingWorkspaceRecord;
  readonly #edits = new Map<string, FileEdit>();
  readonly #commands = new Map<string, ReviewedCommand>();

  constructor(host: CodingActionOptions, folder: CodingWorkspaceRecord) {
    this.#host = host;
    this.#folder = folder;
  }

  get isUncertain(): boolean {
    return this.#isUnsettled;
  }

  /** The change has been confirmed, or was not begun, and its lease was given back. */
  settle(): void {
    this.#isUnsettled = false;
  }

  async authorize({ kind, input, operationId }: CodingAuthorization): Promise<boolean> {
    await this.#host.current();
    if (kind === 'delegate') return false;
    if (kind !== 'command' && input.path !== undefined) await refusing(() => checkVisibleProjectFile(input.path));
    if (kind === 'read') return true;
    if (this.isUncertain) return false;

    // The user is not asked about what their own commit or another agent's claim would stop anyway.
    await this.#refuseChangedFolder();
    await refusing(() => this.#checkClaims(kind === 'edit' ? input.path : EVERY_PATH));
    const { root } = this.#folder;
    if (kind === 'edit') return this.#ask(editApproval(operationId, root, input), this.#edits, input);
    const command = await refusing(() => recordReviewedCommand(input.executable, input.args, root, this.inputFiles));
    return this.#ask(commandApproval(operationId, command), this.#commands, command);
  }

  claim(request: ClaimRequest): Promise<CodingClaim> {
    return isOnly(request.paths, EVERY_PATH) ? this.#claimForCommand(request) : this.#claimForEdit(request);
  }

  async #ask<Change>(request: CodingApprovalRequest, approved: Map<string, Change>, change: Change): Promise<boolean> {
    const isApproved = await this.#host.approve(request);
    await this.#host.current();
    if (isApproved) approved.set(request.operationId, change);
    return isApproved;
  }

  async #claimForCommand({ root, operationId, signal }: ClaimRequest): Promise<CodingClaim> {
    const command = take(this.#commands, operationId);
    if (!command || root !== this.#folder.root) throw new Error('The exact command was not approved.');
    await this.#refuseChangedFolder();
    await refusing(() => this.#checkClaims(EVERY_PATH));
    this.#isUnsettled = true;
    const { branch, baseCommit: base } = this.#folder;
    const current = async () => {
      await this.#checkFolder(operationId);
      await this.#checkClaims(EVERY_PATH);
      return this.#host.current();
    };
    return acquireCommandOwnership({ host: this.#host, command, operationId, signal, branch, base, current });
  }

  async #claimForEdit({ root, paths, operationId, signal }: ClaimRequest): Promise<CodingClaim> {
    const edit = take(this.#edits, operationId);
    if (!edit || root !== this.#folder.root || !isOnly(paths, edit.path)) {
      throw new Error('The exact edit was not approved.');
    }
    const checkClaims = () => this.#checkClaims(edit.path);
    await this.#refuseChangedFolder();
    await refusing(checkClaims);
    this.#isUnsettled = true;
    return acquireEditOwnership({
      host: this.#host,
      edit,
      folder: this.#folder,
      operationId,
      signal,
      current: () => this.#host.current(),
      checkFolder: () => this.#checkFolder(operationId),
      checkClaims,
    });
  }

  async #checkFolder(operationId: string): Promise<void> {
    await this.#host.beforeEffect(operationId);
    await this.#revalidateFolder();
  }

  /** While nothing has been begun, a commit of the user's need not end the task. */
  async #refuseChangedFolder(): Promise<void> {
    await this.#revalidateFolder().catch((error) => {
      throw new ToolDeclined(errorMessage(error));
    });
  }

  #revalidateFolder(): Promise<unknown> {
    return revalidateWorktree({ ...this.#folder, runId: this.#host.runId });
  }

  #checkClaims(path: string): Promise<void> {
    return checkRepositoryClaims(this.#folder.repository, path);
  }
}

function isOnly(paths: readonly string[], path: string): boolean {
  return paths.length === 1 && paths[0] === path;
}

function take<Value>(map: Map<string, Value>, key: string): Value | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
