/** What the Feryl edition takes of a project. */
export const memorySyncQuotas = {
  files: 50,
  fileBytes: 16_384,
  plans: 20,
  planBytes: 65_536,
  skills: 50,
  skillBytes: 65_536,
  /** In one quota period. */
  writes: 1000,
};
