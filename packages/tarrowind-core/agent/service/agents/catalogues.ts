/*
 * Fetches a project's active and shipped features, the models of a CLI, and the plan for signing
 * in to one. Each method opens the folder, asks its source, and checks the folder once more before
 * it hands the answer over. Sign-in also spends a local approval, and does so before the CLI
 * locator is asked for a plan.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { parseOrRefuse, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import type { CliModel, ProjectFeature } from '@tarrowind/shared/agent/views/agents.ts';
import { list, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { AgentCliLocator, CliLoginPlan } from '../../cli/locator/locator.ts';
import type { Folders } from '../access/folders.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';
import { agentTable, anyFolder } from '../requests/table.ts';

/**
 * The shape that the service's reply must have. The upper bound of 100 matches the `limit` sent in
 * `features`, and a reply that does not fit is refused as a whole.
 */
const Features = open({ features: list(open({ id: StrictUuid, title: text(0, 1000) }), 0, 100) });
const FeaturesRequest = agentTable.localFeatures.takes.extend(anyFolder);
const ModelsRequest = agentTable.localModels.takes.extend(anyFolder);

/** What the forms of agents and tasks offer: the project's features, a CLI's models, and its sign-in. */
export class Catalogues {
  readonly #folders: Folders;
  readonly #approvals: LocalApprovals;
  readonly #cli: AgentCliLocator;

  constructor(folders: Folders, approvals: LocalApprovals, cli: AgentCliLocator) {
    this.#folders = folders;
    this.#approvals = approvals;
    this.#cli = cli;
  }

  async features(request: unknown): Promise<{ features: ProjectFeature[] }> {
    const { identity, check } = await this.#folders.open(
      parseOrRefuse(FeaturesRequest, request, 'Invalid feature request').cwd,
    );
    const query = new URLSearchParams({ project_id: identity.projectId, status: 'active,shipped', limit: '100' });
    const reply = parseOrRefuse(
      Features,
      await identity.request(`/features?${query}`, undefined, 'GET'),
      'Feature list unavailable',
    );
    await check();
    return reply;
  }

  async models(request: unknown): Promise<{ models: CliModel[] }> {
    const { cwd, provider } = parseOrRefuse(ModelsRequest, request, 'Invalid CLI catalog request');
    const folder = await this.#folders.open(cwd);
    const models = await this.#cli.models(provider);
    await folder.check();
    return { models };
  }

  async prepareCliLogin(cwd: string, provider: CliProvider, intentId: string): Promise<CliLoginPlan> {
    // These arguments arrive without a request schema, so the provider is tested at run time. A
    // missing intent is refused before the folder is even opened.
    if (!CliProvider.safeParse(provider).success || !intentId)
      throw new AgentRefusal('NATIVE_CLI_UNAVAILABLE', 'CLI sign-in is unavailable.');
    const folder = await this.#folders.open(cwd);
    // Spent before the plan is made: if the plan or the last check fails, the user has to approve
    // again.
    this.#approvals.consumeLocalIntent(intentId, folder);
    const plan = await this.#cli.loginPlan(provider);
    await folder.check();
    return plan;
  }
}
