export interface RememberAccount {
  id: string;
  name: string;
  projects: { id: string; name: string }[];
}

/** Where a quick note may go. Accounts of the Feryl edition cannot take notes and are left out. */
export interface RememberCatalog {
  defaultAccountId: string | null;
  defaultAccountFeryl: boolean;
  /** Says why accounts were left out, when some were. */
  ferylNotice: string | null;
  accounts: RememberAccount[];
}
