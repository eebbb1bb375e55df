/** A memory to save. Without an account it goes to the user's default one. */
export interface RememberRequest {
  text: string;
  accountId?: string | null;
  projectId?: string | null;
}

/** The service's answer to a save, or the app's own outcomes: "queued", "refused", "feryl_gated" and those of `noteRefusals`. */
export interface RememberResult {
  ok: boolean;
  outcome?: string;
  reason?: string;
  queued?: boolean;
}
