/** The folders in which agents may work, and whether they can. */
import { z } from 'zod';
import { list, open } from '../../contracts/fields.ts';
import { plainText } from '../fields.ts';

const AccountName = plainText(200);

const ReadinessContext = open({
  currentAccountName: AccountName,
  projectAccountName: AccountName.exactOptional(),
  projectName: plainText(200).exactOptional(),
  capturePolicy: z.enum(['private', 'read_only']).exactOptional(),
  /** The one or two accounts that impose the policy. */
  captureAccountNames: list(AccountName, 1, 2).exactOptional(),
});
export type ReadinessContext = z.output<typeof ReadinessContext>;

export const AgentReadiness = open({
  state: z.enum([
    'ready',
    'sign-in-required',
    'project-required',
    'account-mismatch',
    'project-unavailable',
    'project-conflict',
    'server-unavailable',
    'server-update-required',
    'private-mode',
    'unavailable',
  ]),
  message: plainText(500),
  context: ReadinessContext.exactOptional(),
});
export type AgentReadiness = z.output<typeof AgentReadiness>;

export interface AgentWorkspace {
  root: string;
  /** Empty or null while the folder is not linked. */
  project_id: string | null;
  project_name: string | null;
  root_exists: boolean;
}
