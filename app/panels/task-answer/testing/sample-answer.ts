/** An answer with some of everything. */
export const SAMPLE_ANSWER = `# Refund limits

The limit is checked **twice**, in \`refunds/approve.ts\` and in the *admin* form. See [the policy](https://example.com/policy).

## What I changed

1. Moved the check into one function.
   - It takes the amount in cents.
   - ~~It rounds.~~ It no longer rounds.
2. Added a test for the boundary.

\`\`\`ts
export function needsSecondApproval(cents: number): boolean {
  return cents > LIMIT_CENTS; // The limit itself still passes with one approval, as the policy says in its third section.
}
\`\`\`

| Amount | Approvals | Note |
| --- | --- | --- |
| 500.00 | 1 | the boundary |
| 500.01 | 2 | support must agree |

> Refunds over 500 euros need a second approval.

- [x] Tests pass
- [ ] Deployed

---

![chart](https://example.com/chart.png) <script>document.title = 'ran'</script>
`;
