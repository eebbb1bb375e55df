/** A memory to save. Without an account it goes to the user's default one. */
export interface RememberRequest {
  text: string;
  accountId?: string | null;
  projectId?: string | null;
}

/** The service's answer to a save, or the app's own outcomes: "queued", "feryl_gated" and those of `modeRefusals`. */
export interface RememberResult {
  ok: boolean;
  outcome?: string;
  reason?: string;
  queued?: boolean;
}

/** Why a note was neither saved nor queued, by its outcome. */
export const modeRefusals = {
  private_mode: 'Private mode is on, so your note wasn’t saved. Turn it off to save it.',
  read_only_mode: 'Read-only mode is on, so your note wasn’t saved. Turn it off to save it.',
};
