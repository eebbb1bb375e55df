import type { EndpointDraft } from '@tarrowind/shared/agent/views/models.ts';
import type { AgentAccounts, AgentReadiness, AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';

export interface CliInFolder {
  cwd: string;
  provider: CodingCliId;
}

/** What the agent panels' requests need of the engine and of the desktop. A dialog answers whether the user agreed. */
export interface AgentChannelHooks {
  /** Runs an entry of the agent service's request table. */
  call(key: string, request: unknown): Promise<unknown>;
  workspaces(): Promise<AgentWorkspace[]>;
  selectedWorkspace(): Promise<string | null>;
  selectWorkspace(cwd: string): Promise<void>;
  projectCatalog(): Promise<AgentAccounts>;
  readiness(cwd: string): Promise<AgentReadiness>;
  /** Notes who is about to be asked, and for which folder. Its id goes to the one call that follows. */
  captureIntent(cwd: string): Promise<string>;
  revealFile(path: string): Promise<void>;
  promptKey(): Promise<string>;
  /** Only while credit funding is switched on. */
  approveCredits?(request: { cwd: string }): Promise<boolean>;
  signInCli(request: CliInFolder & { intentId: string }): Promise<boolean>;
  approveCli(request: CliInFolder): Promise<boolean>;
  approve(endpoint: Pick<EndpointDraft, 'name' | 'baseUrl' | 'localInference'>): Promise<boolean>;
  platform: NodeJS.Platform;
}
