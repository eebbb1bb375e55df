/** What a plugin may consist of in the agents in which the app lays it out itself. */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { DEFAULT_TREE_LIMITS, type TreeLimits } from '../files/file-trees.ts';
import type { MarketplaceHostId } from './release-folders.ts';

/** An agent without a plugin manager that we could leave the files to. */
export type IdeHostId = Exclude<IntegrationHostId, MarketplaceHostId>;

export interface ArtifactRules {
  requiredFiles: readonly string[];
  /** What may come beside the required files. Anything else in a bundle is left out. */
  allowedPathPatterns: readonly RegExp[];
  maxFiles: number;
  maxFileBytes: number;
  maxTotalBytes: number;
  /** For each event, the script below `dist/hooks` and its time-out in seconds. */
  hookEvents: Readonly<Record<string, { script: string; timeout: number }>>;
}

const MIB = 1024 * 1024;
const COMMAND_LINE = /^dist\/cli\/[a-z0-9-]+\.js$/;
const RUNTIME = /^runtime\/(contract\.json|launch\.sh|launch\.ps1)$/;
const ACTIVITY = { script: 'activity.js', timeout: 5 };

export const ARTIFACT_ALLOWLIST: Readonly<Record<IdeHostId, ArtifactRules>> = {
  cursor: {
    requiredFiles: [
      '.cursor-plugin/plugin.json',
      'commands/vextal-status.md',
      'dist/cli/main.js',
      'dist/cli/login.js',
      'dist/hooks/activity.js',
      'dist/hooks/after-file-edit.js',
      'dist/hooks/before-submit-prompt.js',
      'dist/hooks/post-tool-use.js',
      'dist/hooks/pre-tool-use.js',
      'dist/hooks/session-start.js',
      'dist/hooks/stop.js',
      'dist/mcp-server.js',
      'dist/wasm/tree-sitter-c_sharp.wasm',
      'dist/wasm/tree-sitter.wasm',
      'hooks/hooks.json',
      'mcp.json',
      'package.json',
      'README.md',
      'rules/vextal.mdc',
    ],
    allowedPathPatterns: [
      /^commands\/vextal-[a-z0-9-]+\.md$/,
      COMMAND_LINE,
      /^dist\/wasm\/tree-sitter(-[a-z0-9_]+)?\.wasm$/,
      RUNTIME,
    ],
    maxFiles: 160,
    maxFileBytes: 32 * MIB,
    maxTotalBytes: 128 * MIB,
    hookEvents: {
      sessionStart: { script: 'session-start.js', timeout: 10 },
      sessionEnd: ACTIVITY,
      beforeSubmitPrompt: { script: 'before-submit-prompt.js', timeout: 10 },
      preToolUse: { script: 'pre-tool-use.js', timeout: 5 },
      postToolUse: { script: 'post-tool-use.js', timeout: 5 },
      postToolUseFailure: ACTIVITY,
      subagentStart: ACTIVITY,
      subagentStop: ACTIVITY,
      beforeShellExecution: ACTIVITY,
      afterShellExecution: ACTIVITY,
      beforeMCPExecution: ACTIVITY,
      afterMCPExecution: ACTIVITY,
      beforeReadFile: ACTIVITY,
      afterFileEdit: { script: 'after-file-edit.js', timeout: 10 },
      preCompact: ACTIVITY,
      stop: { script: 'stop.js', timeout: 15 },
      afterAgentResponse: ACTIVITY,
      afterAgentThought: ACTIVITY,
      workspaceOpen: ACTIVITY,
    },
  },
  antigravity: {
    requiredFiles: [
      'dist/hooks/post-tool-use.js',
      'dist/hooks/pre-tool-use.js',
      'dist/hooks/session-start.js',
      'dist/hooks/stop.js',
      'dist/mcp-server.js',
      'hooks.json',
      'mcp_config.json',
      'package.json',
      'plugin.json',
      'rules/vextal.md',
      'skills/vextal/SKILL.md',
    ],
    allowedPathPatterns: [/^dist\/hooks\/user-prompt-submit\.js$/, COMMAND_LINE, /^rules\/AGENTS\.md$/, RUNTIME],
    maxFiles: 32,
    maxFileBytes: 32 * MIB,
    maxTotalBytes: 64 * MIB,
    hookEvents: {},
  },
};

const treeLimits = ({ maxFiles, maxTotalBytes }: ArtifactRules): TreeLimits => ({ maxFiles, maxTotalBytes });

/** How much of an installed plugin is read: no more than a release could have put there. */
export const installedTreeLimits: Readonly<Record<IdeHostId | 'other', TreeLimits>> = {
  cursor: treeLimits(ARTIFACT_ALLOWLIST.cursor),
  antigravity: treeLimits(ARTIFACT_ALLOWLIST.antigravity),
  other: DEFAULT_TREE_LIMITS,
};
