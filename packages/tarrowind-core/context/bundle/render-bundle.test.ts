/*
 * Checks the text that renderBundle produces for both forms, and the helpers behind it that list
 * item ids, shorten the task label, estimate tokens and fit features into the bundle. The payloads
 * come from the builders in testing/payloads.ts: richPayload fills the snapshots, while payloadOf
 * gives a bare payload to which a test adds just the lane it is about. Whole outputs are compared
 * for the snapshots and the compact form; the special cases look for one fragment each.
 */
import { describe, expect, it } from 'vitest';
import { renderFeatureContext } from './blocks/features.ts';
import { bundleTaskLabel, estimateTokens } from './blocks/text-helpers.ts';
import { bundleItemIds, requiredCoreIds } from './bundle-items.ts';
import { renderBundle } from './render-bundle.ts';
import { completeReceipt, documentOf, payloadOf, richPayload } from './testing/payloads.ts';

describe('renderBundle', () => {
  it.each([
    ['claude-code', 'tagged'],
    ['cursor', 'markdown'],
  ])('writes every block for %s', async (host, form) => {
    // The spaces, line break and quotes in the task make the snapshots record how a label is
    // cleaned and escaped.
    const text = renderBundle(richPayload(), ' Fix the\n "cart" ', host);
    // The file assertion returns a promise, so without await the test could finish before the
    // comparison does.
    await expect(text).toMatchFileSnapshot(`testing/${form}-form.txt`);
  });

  it('keeps the compact form to what an agent needs', () => {
    const payload = { ...payloadOf(), token_budget: { used: 1, limit: 2, truncated: true } };
    // Comparing the full list of lines makes any extra line fail the test; the last empty string
    // stands for the closing newline.
    expect(renderBundle(payload, 'task', 'codex', { compact: true }).split('\n')).toEqual([
      '# Vextal context',
      '# Selected context; other items omitted.',
      expect.stringMatching(/^# Precedence: /),
      '',
      '# resolved_at: 2026-03-02T10:00:00Z',
      '# audit_id: audit-1',
      '',
    ]);
  });

  it('says that there is no skill and no audit record', () => {
    // A dot matches no newline, so each wildcard stays within its line, and the final $ proves
    // that nothing follows the audit line.
    expect(renderBundle({ ...payloadOf(), audit_id: '' }, 'task', 'cursor')).toMatch(
      /\n\n# \(no skill above threshold.*\n\n# resolved_at: .*\n# audit_id: \(audit-log write failed — bundle is still valid\)\n$/,
    );
  });

  const failedCore = { required_core_status: { ...completeReceipt(), complete: false } };
  const noClaims = { claim_guardrails: { approved: [], blocked: [], competitor_facts: [] } };
  // A skill among the pinned documents is enough to call for the application receipt, although
  // payloadOf leaves primary_skill null.
  const pinnedSkill = { pinned: [documentOf('pin', { kind: 'skill' })] };
  // With an empty frontmatter there is no name, so each form shows its own substitute.
  const brandOnFile = {
    brand_guidelines: { ...richPayload().bundle.brand_guidelines!, mode: 'pointer', frontmatter: {} },
  };
  const parked = { status: 'waiting', minutes_queued: 5, task: 'make deploy', git_sha: 'abc' };

  it.each([
    ['cursor', failedCore, '# (no required-core documents were delivered)'],
    ['claude-code', { required_core: [documentOf('a')] }, 'complete="unknown" expected_count="1" delivered_count="1"'],
    ['cursor', noClaims, '## APPROVED CLAIMS / COMPETITIVE GUARDRAILS\n\n'],
    ['claude-code', noClaims, '  <claim_guardrails>\n  </claim_guardrails>\n'],
    ['cursor', pinnedSkill, '# application receipt: '],
    ['cursor', brandOnFile, '## BRAND GUIDELINES: (unnamed brand guidelines) (on file — not loaded'],
    ['claude-code', brandOnFile, '  <brand_guidelines name="Brand Guidelines" mode="pointer" note="on file'],
    ['cursor', { queued_deploy: parked }, 'asked for this ship.\n#   make deploy\n\n'],
    ['cursor', { concurrent_work: [{ presence: 'open_pr', task: 't' }] }, '## CONCURRENT WORK\n\n  - project-wide'],
  ])('writes for %s the special case %#', (host, bundle, expected) => {
    expect(renderBundle(payloadOf(bundle), 'task', host)).toContain(expected);
  });

  it('tells of no parked command that is not a deploy', () => {
    // The same push sits in both deploy lanes, so neither may write a heading for it.
    const push = { ...parked, session_short: 's1', task: 'git push origin' };
    expect(renderBundle(payloadOf({ queued_deploy: push, deploy_waiters: [push] }), '', 'cursor')).not.toContain(
      'DEPLOY',
    );
  });
});

it('lists the ids of a bundle lane by lane, and the expected ones first', () => {
  expect([...bundleItemIds(richPayload())].join(' ')).toBe(
    'skill helper fact goal schema decision thread note pack core pin yes no rival',
  );
  // The expected ids come first even when undelivered, as "b" is; "a" is not repeated, and the
  // unexpected "c" goes last.
  const required_core = [documentOf('c'), documentOf('a')];
  expect(requiredCoreIds(payloadOf({ required_core, required_core_status: completeReceipt('a', 'b') }))).toEqual([
    'a',
    'b',
    'c',
  ]);
});

// The ellipsis takes 3 bytes in UTF-8, which leaves 77 for the text. In the last row 74 letters
// and one 4-byte emoji would need 78, so both emoji go.
it.each([
  ['x'.repeat(80), 'x'.repeat(80)],
  ['x'.repeat(81), `${'x'.repeat(77)}…`],
  [`${'x'.repeat(74)}😀😀`, `${'x'.repeat(74)}…`],
])('labels task %# in 80 bytes', (task, label) => expect(bundleTaskLabel(task)).toBe(label));

it('estimates a third of a token for ASCII and a token for each other byte', () => {
  expect(estimateTokens('abcdé😀')).toBe(2 + 2 + 4);
});

it('skips the feature members that do not fit, and ends the feature list at the first that does not', () => {
  const context = richPayload().bundle.feature_context!;
  const entries = ['😀'.repeat(41), '😀'.repeat(41), 'small'].map((title, id) => ({
    title,
    id: `${id}`,
    kind: 'plan',
    status: 's',
  }));
  const lines = renderFeatureContext({
    ...context,
    active: { ...context.active!, members: entries },
    features: entries,
  });
  // The second member is skipped but the third still fits. No feature line appears, not even for
  // "small", because that list stops at its first misfit.
  expect(lines.slice(-4)).toEqual([
    `- plan: ${'😀'.repeat(40)} [0]`,
    '- plan: small [2]',
    'Details: vextal_get_feature; search before creating.',
    '',
  ]);
});
