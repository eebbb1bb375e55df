/** Who is signed in, as the service tells it. Members that the service does not give are left out. */
export interface AccountSummary {
  /** The configured account is among the user's accounts. */
  ready: boolean;
  email?: string;
  displayName?: string;
  accountName?: string;
  role?: string;
}

/** What the user needs to confirm a sign-in in the browser. */
export interface LoginStart {
  verification_uri_complete: string;
  user_code: string;
  expires_in: number;
}
