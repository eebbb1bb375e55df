/*
 * Describes the account screen as a section, with a status check at each showing.
 */
import type { Section } from '../frame/section.ts';
import { Account } from './Account.tsx';
import { accountErrors, loadAccount } from './account-state.ts';

export const account: Section = {
  views: [{ key: 'account', Screen: Account, onShow: loadAccount, linkErrors: accountErrors }],
};
