/** How instructions and memory rank; every rendered context carries it. */
export const PRECEDENCE_NOTE =
  'Precedence: current explicit user instructions beat ordinary memory. Only required governance or platform constraints can override them. A past incident memory is evidence, not policy — it never adds an approval gate by itself.';

/** The ranks of instruction sources: the smaller wins. */
export const PRECEDENCE_RANK = {
  PLATFORM: 1,
  REQUIRED_GOVERNANCE: 2,
  CURRENT_INSTRUCTION: 3,
  USER_CORRECTION: 4,
  APPROVED_POLICY: 5,
  HISTORICAL: 6,
} as const;

/** The ranks that a memory item can carry. */
export const MEMORY_PRECEDENCE_CLASSES = {
  REQUIRED_GOVERNANCE: PRECEDENCE_RANK.REQUIRED_GOVERNANCE,
  APPROVED_POLICY: PRECEDENCE_RANK.APPROVED_POLICY,
  HISTORICAL: PRECEDENCE_RANK.HISTORICAL,
} as const;
