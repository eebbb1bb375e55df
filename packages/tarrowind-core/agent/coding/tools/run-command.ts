/*
 * Gives the model a tool that runs one of the configured programs in the worktree. A call passes
 * through the user's permission and a claim on all paths, since nobody can tell beforehand which
 * files a command will touch. The process then runs within its limits of time and output, and its
 * outcome is entered in the claim before the model sees it. If the command runs out of time or the
 * claim cannot be completed, the call fails and asks for its effects to be reconciled.
 */
import { ToolRefusal } from '../../run-loop/tool.ts';
import { runBoundedProcess } from '../bounded-process.ts';
import { withLentPackages } from '../lent-packages.ts';
import { EVERY_PATH } from '../ownership/coding-claim.ts';
import { defineStrictTool, isTextUpTo, strictFields, strictObjectSchema } from './strict-tool.ts';
import { requirePermission, type ToolAccess, withCodingClaim } from './tool-access.ts';

const MAX_ARGUMENTS = 100;
const MAX_ARGUMENT_LENGTH = 8000;
/** Other commands may install packages, which are then the worktree's own. */
const TEST = /^--test$|\.(test|spec)\.[^/]+$/;

export interface CommandRules {
  /**
   * Compared as whole strings, so another spelling of the same path does not match.
   */
  allowedExecutables: readonly string[];
  timeoutMs: number;
  maxOutputBytes: number;
  /** Where a running command is noted, for the start after a kill. */
  notesFolder?: string;
}

export function runCommandTool(access: ToolAccess, { allowedExecutables, ...limits }: CommandRules) {
  return defineStrictTool({
    name: 'run_command',
    description:
      'Run an explicitly approved executable and arguments in the isolated worktree with bounded time/output. Commands require process permission and exclusive repository claims.',
    inputSchema: strictObjectSchema(
      {
        executable: { type: 'string', enum: allowedExecutables },
        args: { type: 'array', maxItems: MAX_ARGUMENTS, items: { type: 'string', maxLength: MAX_ARGUMENT_LENGTH } },
      },
      ['executable', 'args'],
    ),
    parse(input) {
      const { executable, args } = strictFields(input, ['executable', 'args']);
      const allowed = allowedExecutables.find((path) => path === executable);
      if (!allowed || !Array.isArray(args) || args.length > MAX_ARGUMENTS || !args.every(isArgument)) {
        throw new ToolRefusal('The command is not in the configured scope.');
      }
      // The arguments are copied, so what the user is shown and what runs do not depend on the
      // model's input object.
      return { executable: allowed, args: [...args] };
    },
    async run(input, call) {
      await requirePermission(access, { kind: 'command', input }, call);
      return withCodingClaim(access, [EVERY_PATH], call, async (claim) => {
        await claim.beforeWrite?.();
        claim.assertCurrent?.();
        // Held back as a function, because the packages must be lent before the process starts.
        const run = () =>
          runBoundedProcess(input.executable, input.args, {
            ...limits,
            cwd: access.workspace.root,
            signal: AbortSignal.any([call.signal, claim.processSignal ?? call.signal]),
          });
        // Looks at the first argument alone: `--test` and `src/a.test.js` borrow the packages,
        // while `build.js` or an empty list do not.
        const outcome = await (TEST.test(input.args[0] ?? '') ? withLentPackages(access.workspace, run) : run());
        // Thrown before `complete`, so a command that was cut off is not entered as finished.
        if (outcome.timedOut) {
          throw new Error('The command timed out and was stopped. Reconcile its possible effects before retrying.');
        }
        await claim.complete({ operationId: call.operationId, command: outcome }).catch(() => {
          throw new Error('The command result is unconfirmed. Reconcile its effects before retrying.');
        });
        return outcome;
      });
    },
  });
}

/**
 * The operating system ends an argument at a NUL character, so none may contain one.
 */
function isArgument(value: unknown): value is string {
  return isTextUpTo(value, MAX_ARGUMENT_LENGTH) && !value.includes('\0');
}
