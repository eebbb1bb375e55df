/*
 * Holds what differs between the coding CLIs in wording and command line. Messages take their
 * names from here, the location check compares a chosen file's name with `program`, and the login
 * plan copies `loginArguments`.
 */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames, codingCliPrograms } from '@tarrowind/shared/coding-agents.ts';
import { isKeyOf } from '@tarrowind/shared/json.ts';

export interface CliNames {
  displayName: string;
  /** The only file name that is accepted for it. */
  program: string;
  desktopApp: string;
  loginArguments: readonly string[];
}

/**
 * The `Record` type makes the compiler demand an entry for each id.
 */
export const CLI_NAMES: Record<CodingCliId, CliNames> = {
  codex: {
    displayName: codingAgentNames.codex,
    program: codingCliPrograms.codex,
    desktopApp: 'ChatGPT or Codex',
    loginArguments: ['login'],
  },
  'claude-code': {
    displayName: codingAgentNames['claude-code'],
    program: codingCliPrograms['claude-code'],
    desktopApp: 'Claude',
    loginArguments: ['auth', 'login'],
  },
  cursor: {
    displayName: 'Cursor CLI',
    program: codingCliPrograms.cursor,
    desktopApp: 'Cursor',
    loginArguments: ['login'],
  },
};

export function isCodingCli(value: unknown): value is CodingCliId {
  return isKeyOf(CLI_NAMES, value);
}
