import { execFileSync } from 'node:child_process';
import { demo } from '../../service/data/demo-ids.ts';
import { json, lines, placeFiles, skillFile } from './place-files.ts';

/** A real Git repository with nothing committed, linked to a project, with instructions that a person wrote. */
export function writeWorkspace(
  root: string,
  binding: { account_id: string; project_id: string } = { account_id: demo.accountId, project_id: demo.projects[0].id },
): void {
  execFileSync('git', ['init', '--quiet', root], { env: { PATH: process.env.PATH }, stdio: 'pipe' });
  placeFiles(root, {
    '.vextal/config.json': json(binding),
    'AGENTS.md': lines('# Harbor Shop', '', 'Run the tests before you commit.'),
    'CLAUDE.md': lines('# Notes for Claude', '', 'Ask before you change the schema.'),
    '.claude/settings.json': json({}),
    '.cursor/rules/style.mdc': lines('---', 'alwaysApply: true', '---', '- Name things after what they are for.'),
  });
  writeWorkspacePlansAndSkills(root);
}

export function writeWorkspacePlansAndSkills(root: string): void {
  placeFiles(root, {
    '.cursor/plans/saved_baskets_9f2c.plan.md': lines(
      '---',
      'name: Saved baskets',
      'overview: Keep a basket for thirty days.',
      'todos:',
      '  - { id: table, content: Store baskets in a table, status: completed }',
      '  - { id: merge, content: Merge two baskets at sign-in, status: pending }',
      '---',
      '',
      '## Storage',
      '',
      'One row for each line of a basket.',
    ),
    '.claude/skills/deploy-staging/SKILL.md': skillFile(
      'deploy-staging',
      'Deploy to staging.',
      'Migrate, then deploy.',
    ),
    '.agents/skills/add-payment-method/SKILL.md': skillFile(
      'add-payment-method',
      'Add a payment method to the checkout.',
      'Begin in the gateway module.',
    ),
  });
}
