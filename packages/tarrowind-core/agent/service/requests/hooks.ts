import type { Given, Taken } from '@tarrowind/shared/agent/exchange.ts';
import type { EndpointDraft } from '@tarrowind/shared/agent/views/models.ts';
import type { AgentReadiness, AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { AccountProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { NativeAgentService } from '../native-agent-service.ts';
import type { AgentTable } from './table.ts';

type Service = NativeAgentService['handlers'];

export interface CliInFolder {
  cwd: string;
  provider: CodingCliId;
}

/** What the agent panels' requests need of the engine and of the desktop. A dialog answers whether the user agreed. */
export interface AgentChannelHooks {
  /** Runs an entry of the agent service's request table. */
  call<Key extends keyof Service>(key: Key, request: unknown): ReturnType<Service[Key]>;
  workspaces(): Promise<AgentWorkspace[]>;
  selectedWorkspace(): Promise<string | null>;
  selectWorkspace(cwd: string): Promise<void>;
  projectCatalog(): Promise<AccountProjectCatalog>;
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

/** The shell itself answers the two that must also work while the agent is off. */
export type AgentRequest = Exclude<keyof AgentTable, 'available' | 'workspaces'>;

/** Each takes a request that was checked, and its reply is checked too. */
export type AgentAnswers = {
  [Name in AgentRequest]: (request: Taken<AgentTable[Name]>) => Promise<Given<AgentTable[Name]>>;
};
