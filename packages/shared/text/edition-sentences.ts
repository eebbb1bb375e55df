/** What Vextal Feryl offers in place of the features that it lacks. Refusals end in these, and the Memory screen shows them. */
export const editionSentences = {
  keepsOwnMemory: "Feryl keeps your agents' own memory on and syncs it.",
  addANote: 'To save something yourself, use "Add a note" in Vextal Feryl.',
};
