/**
 * What five coding agents leave in the home folder of someone who works on a web shop.
 * Claude Code and Codex both know how refunds are rounded; the skill "release-notes" lies in two places.
 */
import { basename, join } from 'node:path';
import { type Computer, json, lines, placeFiles, skillFile } from './place-files.ts';

/**
 * Two ids with a slash between them, so the plan lies two folders deep under `plans`.
 */
const CODEX_PLAN = '0199a3f2-6c41-7d20-8b5e-3f9a1c7d2e40/0199a3f2-7e88-7a13-9c06-5b2d8e4f6a71';
/**
 * Stands in the summary's line about the session, in the session's own file and in its rollout
 * path. The three have to agree for a reader to follow one to the other.
 */
const CODEX_THREAD = '019ae8a2-5b1c-7c43-9d0e-6a4f2b8c1e95';
/**
 * Relative to `memories_v2`: it is both the place of the file and the name by which the summary
 * there points to it.
 */
const CODEX_SESSION = 'rollout_summaries/2026-12-04T09-12-40-k3R6-payments.md';
const CONVERSATION = '7d3e9b14-2a6f-4c85-b0d7-91e4a5c3f268';

/**
 * One constant for both agents, so that their memories hold the very same sentence and can be
 * recognised as one.
 */
const REFUNDS =
  'Prices are kept in cents. A partial refund is rounded once, at the very end, in favour of the customer.';
/**
 * Both copies of the skill have this text, but `template.md`, which it mentions, is placed only
 * beside the one in `.claude`.
 */
const RELEASE_NOTES = skillFile(
  'release-notes',
  'Write the release notes from the merged pull requests.',
  '1. List what was merged since the last tag.',
  '2. Fill in `template.md`, in words that a customer would use.',
);

/**
 * Each character that is no ASCII letter or digit becomes a hyphen, so `/home/me/web_shop` gives
 * `-home-me-web-shop`. The way back is lost: `/home/me/web-shop` has the same folder.
 */
export function claudeMemoryFolder(home: string, root: string): string {
  return join(home, '.claude', 'projects', root.replace(/[^a-zA-Z0-9]/g, '-'), 'memory');
}

/** Files that are there already stay as they are. */
export function writeAgentHomes(computer: Computer): void {
  for (const write of [writeClaudeHome, writeCodexHome, writeCursorHome, writeAntigravityHome, writeWindsurfHome]) {
    write(computer);
  }
  // This copy lies in a folder that none of the five writers above fills.
  placeFiles(computer.home, { '.agents/skills/release-notes/SKILL.md': RELEASE_NOTES });
}

/**
 * Leaves memories for the project at `root`, and in the home folder a plan and two skills, one of
 * them inside a plugin's cache.
 */
export function writeClaudeHome({ home, root }: Computer): void {
  // The index links to two files beside it, while its last two entries have no file and say
  // everything in their line. The front matter differs too: `staging.md` has no description.
  placeFiles(claudeMemoryFolder(home, root), {
    'MEMORY.md': lines(
      '# Memory',
      '',
      '- [Refund rounding](refunds.md) — cents, rounded once',
      '- [Staging deploys](staging.md) — migrations come first',
      '- Package manager — use pnpm; npm breaks the workspace links',
      '- Commit messages — Robin wants one plain line, without a prefix',
    ),
    'refunds.md': lines(
      '---',
      'name: Refund rounding',
      'description: How refunds are rounded',
      'type: project',
      '---',
      '',
      REFUNDS,
    ),
    'staging.md': lines(
      '---',
      'name: Staging deploys',
      'type: project',
      '---',
      '',
      'Run the migrations before deploying to staging: the health check queries the newest table.',
    ),
  });
  // Here the project goes by its path as it is, not by the hyphenated name of its memory folder.
  placeFiles(home, {
    '.claude.json': json({ projects: { [root]: { hasTrustDialogAccepted: true } } }),
    '.claude/settings.json': json({}),
    '.claude/plans/guest-checkout.md': lines(
      '# Guest checkout',
      '',
      `Let people buy in ${basename(root)} without an account.`,
      '',
      '## Steps',
      '',
      '- [x] Make the customer of an order optional',
      '- [ ] Send the receipt to the address given',
      '',
      '## Risks',
      '',
      'Refunds look the customer up today.',
    ),
    '.claude/skills/release-notes/SKILL.md': RELEASE_NOTES,
    '.claude/skills/release-notes/template.md': lines('## New', '', '## Fixed'),
    '.claude/plugins/cache/harbor/shop-tools/1.2.0/skills/seed-orders/SKILL.md': skillFile(
      'seed-orders',
      'Fill the local database with sample orders.',
      'Run `pnpm seed --orders 200`.',
    ),
  });
}

/**
 * Fills two generations of memories, which tell different things about the same project, so a
 * reader that stops at one of them misses the other.
 */
export function writeCodexHome({ home, root }: Computer): void {
  // Of the three task groups in `MEMORY.md` two apply to `root` and the third to another folder,
  // so reading for this project has to leave the tide charts out. The first `applies_to` goes on
  // after a semicolon, so the path ends there and not at the end of the line.
  placeFiles(join(home, '.codex'), {
    'config.toml': lines('[features]', 'memories = true', 'memory_tool = true'),
    'memories/MEMORY.md': lines(
      '# Task Group: Refund rounding',
      `applies_to: cwd=${root}; reuse_rule=safe for this checkout`,
      '',
      REFUNDS,
      '',
      '### keywords',
      '- refund, cents',
      '',
      '# Task Group: Flaky basket test',
      `applies_to: cwd=${root}`,
      '',
      'The basket test fails around midnight UTC unless its clock is frozen.',
      '',
      '# Task Group: Tide chart colours',
      'applies_to: cwd=/srv/tide-charts',
      '',
      'High water is drawn in navy, low water in sand.',
    ),
    'memories/memory_summary.md': lines(
      '## User preferences',
      '',
      'Prefers small pull requests, with the test written first.',
    ),
    // The desktop application may begin newer ones beside those that the terminal goes on with.
    'memories_v2/memory_summary.md': lines(
      'v1',
      '',
      "## What's in Memory",
      '',
      `### ${root}`,
      '',
      '#### 2026-12-04',
      '',
      `- ${CODEX_SESSION} — Orders live in Postgres, and payments go through one gateway module; thread_id=${CODEX_THREAD}`,
    ),
    [`memories_v2/${CODEX_SESSION}`]: lines(
      `thread_id: ${CODEX_THREAD}`,
      'updated_at: 2026-12-04T09:31:07+00:00',
      `rollout_path: ${home}/.codex/sessions/2026/12/04/rollout-2026-12-04T09-12-40-${CODEX_THREAD}.jsonl`,
      `cwd: ${root}`,
      '',
      'A second gateway was tried and dropped: refunds failed there.',
    ),
    [`plans/${CODEX_PLAN}/PLAN.md`]: lines(
      '# Retry failed webhooks',
      '',
      `In ${basename(root)}, queue each failed webhook and try it again with growing pauses.`,
    ),
    'skills/review-migration/SKILL.md': skillFile(
      'review-migration',
      'Check a database migration before it ships.',
      'Look for locks on large tables, and for a way back.',
    ),
  });
}

/**
 * Takes no `root`, since nothing here names the project. The plan has front matter and no text
 * below it.
 */
export function writeCursorHome({ home }: Computer): void {
  placeFiles(join(home, '.cursor'), {
    'plans/dotfiles_4b1e.plan.md': lines(
      '---',
      'name: Tidy the dotfiles',
      'overview: Move the shell setup into one folder.',
      '---',
    ),
    'skills/explain-query/SKILL.md': skillFile('explain-query', 'Explain why a query is slow.', 'Begin with its plan.'),
    'plugins/local/design-kit/skills/check-contrast/SKILL.md': skillFile(
      'check-contrast',
      'Check the contrast of a page.',
      'Text needs 4.5 to 1.',
    ),
  });
  // The export lies outside `.cursor`, where a user might have saved it. It holds two memories in
  // three lines: the second runs on in an indented line, so splitting at each line break would
  // tear it apart.
  placeFiles(home, {
    'Downloads/cursor-memories.mdc': lines(
      '---',
      'description: Exported memories',
      '---',
      '- Product photos are served as WebP. Originals stay in the archive bucket.',
      '- Shipping zones — the islands count as zone 3,',
      '  whatever their postcode says',
    ),
  });
}

/**
 * Leaves one knowledge item and the three artifacts of a single conversation, the same in the
 * folders of both programs.
 */
export function writeAntigravityHome({ home, root }: Computer): void {
  // Gives the two files of an artifact, its text and the metadata beside it. For `task` they are
  // `task.md` and `task.md.metadata.json`, and only the plan asks for feedback.
  const artifact = (type: string, summary: string, text: string) => ({
    [`brain/${CONVERSATION}/${type}.md`]: text,
    [`brain/${CONVERSATION}/${type}.md.metadata.json`]: json({
      summary,
      updatedAt: '2026-12-04T09:36:54.945482Z',
      requestFeedback: type === 'implementation_plan',
      userFacing: true,
    }),
  });
  // The paths are relative, so that the same set can be placed under more than one program's
  // folder.
  const files = {
    'knowledge/stock_reservations/metadata.json': json({
      title: 'Stock reservations',
      summary: 'How a basket holds on to stock.',
    }),
    'knowledge/stock_reservations/artifacts/overview.md': lines(
      'A reservation lapses after fifteen minutes without payment.',
    ),
    ...artifact(
      'implementation_plan',
      'Index the catalogue',
      lines(
        '# Faster product search',
        '',
        '## Approach',
        '',
        `Give the catalogue of ${basename(root)} a trigram index.`,
      ),
    ),
    ...artifact(
      'task',
      'Steps',
      lines('- [x] Measure the slow queries', '- [/] Add the index', '- [ ] Remove the cache'),
    ),
    ...artifact('walkthrough', 'What changed', lines('Searches were measured on a copy of the live catalogue.')),
  };
  // What only one of the two has: the skill lies with the first, and the second has an empty lock
  // file. In that one `knowledge` therefore holds a plain file beside the item's folder.
  placeFiles(join(home, '.gemini'), {
    'antigravity/skills/record-demo/SKILL.md': skillFile(
      'record-demo',
      'Record a short demo of a change.',
      'Keep it under a minute.',
    ),
    'antigravity-ide/knowledge/knowledge.lock': '',
  });
  // The IDE has become an application of its own, and took along what was there.
  for (const program of ['antigravity', 'antigravity-ide']) placeFiles(join(home, '.gemini', program), files);
}

/**
 * Spreads its files over three folders of the home. One of the plans lies a level deeper, in
 * `archive`, and the rules lie among the memories though they are no memory of a project.
 */
export function writeWindsurfHome({ home }: Computer): void {
  placeFiles(home, {
    '.codeium/windsurf/memories/invoice-numbers.md': lines(
      '# Invoice numbers',
      '',
      'They must have no gaps within a tax year.',
    ),
    '.codeium/windsurf/memories/global_rules.md': lines('Answer briefly.'),
    '.devin/plans/gift-cards.md': lines('# Gift cards', '', '- [ ] Keep a balance for each card'),
    '.windsurf/plans/archive/newsletter.md': lines('# Newsletter sign-up', '', '- [x] Ask for consent twice'),
  });
}
