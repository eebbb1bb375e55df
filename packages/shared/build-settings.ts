/** What is fixed when the app is built: its version, the service's addresses and whom it trusts. */
import type { IntegrationHostId } from './app-records/integrations.ts';
import type { WireProtocol } from './contracts/workflows/model-settings.ts';

const siteHost = 'vextal.example';

/** Every host the app speaks to on the service's side. All are reached over HTTPS without a port. */
export const serviceHosts = {
  site: siteHost,
  webApp: `app.${siteHost}`,
  api: `api.${siteHost}`,
  tenant: `auth.${siteHost}`,
  updateFeed: `updates.${siteHost}`,
  realtime: `realtime.${siteHost}`,
} as const;

/** The one destination that may be asked for an image. */
export const geminiApiOrigin = 'https://generativelanguage.googleapis.com';

/** The public API base of each wire protocol's own provider. */
export const providerBases: Readonly<Record<WireProtocol, string>> = {
  'anthropic-messages': 'https://api.anthropic.com/v1',
  'openai-responses': 'https://api.openai.com/v1',
  'google-gemini': `${geminiApiOrigin}/v1beta`,
  'openai-chat': 'https://api.x.ai/v1',
};

/** Where model servers on this computer usually listen. */
export const localModelBases = {
  ollama: 'http://127.0.0.1:11434/v1',
  lmstudio: 'http://127.0.0.1:1234/v1',
  other: 'http://127.0.0.1:8080/v1',
} as const;

export const appVersion = '0.3.110';

/** A Beta build looks for other Betas, and never installs one by itself. */
export const releaseChannel: 'stable' | 'beta-test' = 'stable';

/** Whether model calls can be paid with the account's credit. Not in this release. */
export const creditFundingBuiltIn: boolean = false;

export const buildSettings = {
  apiBaseUrl: `https://${serviceHosts.api}/api/v1`,
  apiAudience: `https://${serviceHosts.api}`,
  tenantClientId: 'TarrowindDesktopPublicClient0001',
  webAppUrl: `https://${serviceHosts.webApp}`,
  onboardingUrl: `https://${serviceHosts.webApp}/onboarding`,
  siteName: siteHost,
  siteUrl: `https://${siteHost}`,
  installGuideUrl: `https://${siteHost}/docs/install`,
  downloadPageUrl: `https://${siteHost}/download`,
  supportAddress: `support@${siteHost}`,
  supportMailUrl: `mailto:support@${siteHost}?subject=Vextal%20Tarrowind%20support`,
  /** Makes Cursor show its plugins. */
  cursorPluginsUrl: 'cursor://command/workbench.action.customize.openPlugins',
  /** The plugin's id in Cursor's marketplace, and the host of the repository from which Cursor once imported it. */
  cursorMarketplacePluginId: '48207',
  pluginCodeHost: 'github.com',
  remoteMcpUrl: `https://${serviceHosts.api}/mcp`,
  productId: 'example.vextal.tarrowind',
  betaProductId: 'example.vextal.tarrowind.beta',
  /** How the service's API keys begin; the log redactor masks them by it. */
  apiKeyPrefix: 'vxt_',
  /** How the credential of a workflow role begins. It begins like an API key, so the redactor masks it too. */
  executorCredentialPrefix: 'vxt_executor_',
} as const;

/**
 * The Ed25519 keys (SPKI PEM, by key id) whose signature makes a release manifest or a plugin catalog trusted.
 * Empty until a release key exists, so that nothing signed by anybody is accepted.
 */
export const trustedCatalogKeys: Readonly<Record<string, string>> = Object.freeze({});

/** The public code hosts whose SSH aliases ("github.com-work") are recognised in a git remote, in the order tried. */
export const knownGitHosts: readonly string[] = [
  'github.com',
  'gitlab.com',
  'bitbucket.org',
  'dev.azure.com',
  'ssh.dev.azure.com',
  'codeberg.org',
  'sr.ht',
  'git.sr.ht',
];

/** Where the user gets each coding agent, and its command line where that has a page of its own. */
export const agentPages: Readonly<Record<IntegrationHostId, { download: string; cliInstall?: string }>> = {
  'claude-code': { download: 'https://claude.com/download', cliInstall: 'https://code.claude.com/docs/en/setup' },
  codex: { download: 'https://openai.com/codex', cliInstall: 'https://developers.openai.com/codex/cli' },
  cursor: { download: 'https://cursor.com/download', cliInstall: 'https://cursor.com/cli' },
  antigravity: { download: 'https://antigravity.google/download' },
};
