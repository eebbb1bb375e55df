/** What an agent may not be given without the user's word, asked in a dialog that no page can draw or answer. */
import { creditFundingTexts } from '@tarrowind/core/agent/credit/texts.ts';
import { openCliSignIn } from '@tarrowind/core/agent/service/requests/cli-sign-in.ts';
import type { AgentChannelHooks } from '@tarrowind/core/agent/service/requests/hooks.ts';
import type { DesktopWindow } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { createGates } from '../../gate/window-gate.ts';
import { requireEngine, type Shell } from '../../shell.ts';

/**
 * One yes-or-no question. The paragraphs are joined by blank lines into the dialog's detail, and
 * accept is the label of the button that means yes.
 */
interface Consent {
  title: string;
  message: string;
  paragraphs: string[];
  accept: string;
}

type Dialogs = Required<Pick<AgentChannelHooks, 'signInCli' | 'approveCli' | 'approve' | 'approveCredits'>>;

/**
 * Builds four questions on one helper, agreedIn, which asks over the manager window and checks
 * that window again after the answer. Three of them need just the yes or no. signInCli also needs
 * the window itself, because it waits for a plan after the yes and has to check once more before
 * opening anything.
 */
export function approvalDialogs(shell: Shell): Dialogs {
  const { dialogs, application, opener } = shell.desktop;
  const gate = createGates(shell).manager;
  // Puts the window through the manager's gate as if its main frame had asked just now. The
  // address is read at each call, so a page that moved elsewhere while a dialog was open is judged
  // by its present address.
  const requireManager = (window: DesktopWindow) =>
    gate({ windowId: window.id, address: window.address(), mainFrame: true });

  /** Gives the window for which the user agreed. An answer for a window that is no longer the manager fails. */
  async function agreedIn({ title, message, paragraphs, accept }: Consent): Promise<DesktopWindow | undefined> {
    const window = shell.slots.surfaceWindow('manager');
    // With no manager window there is nobody to ask, which counts as a no.
    if (!window) return undefined;
    const detail = paragraphs.join('\n\n');
    const chosen = await dialogs.ask(window, { type: 'question', title, message, detail, buttons: ['Cancel', accept] });
    // Comes before the answer is looked at, so a window that fails the gate makes the request fail
    // whichever button was pressed.
    requireManager(window);
    // The answer is the button's position: 0 is Cancel and 1 is accept. Anything but 1 is a no.
    return chosen === 1 ? window : undefined;
  }
  const agrees = async (consent: Consent) => (await agreedIn(consent)) !== undefined;

  return {
    async signInCli({ cwd, provider, intentId }) {
      const name = hostDisplayName(provider);
      const window = await agreedIn({
        title: `Sign in to ${name}`,
        message: `Open ${name} sign-in?`,
        paragraphs: [
          `Terminal will open ${name}’s sign-in flow for this Tarrowind profile. Complete sign-in with the provider, then return here and choose Check again.`,
          'This does not start an agent task or copy sign-in details from another profile.',
        ],
        accept: 'Open sign-in',
      });
      if (!window) return false;
      // Asked for after the yes, so a declined sign-in leaves no plan behind.
      const plan = await requireEngine(shell).nativeAgent.nativeCliLoginPlan(cwd, provider, intentId);
      // Fetching the plan took time in which the window may have changed, so the check made in
      // agreedIn no longer suffices.
      requireManager(window);
      await openCliSignIn(provider, plan, application.paths.applicationData, (path) => opener.openFile(path));
      return true;
    },
    approveCli({ cwd, provider }) {
      const name = hostDisplayName(provider);
      return agrees({
        title: 'Connect a coding agent',
        message: `Use ${name} for this project?`,
        paragraphs: [
          `${name} will use its sign-in, model settings, and configured integrations in this Tarrowind profile. Tasks and retrieved Vextal memories, rules and decisions from this project and its shared account context may be sent to its provider and use your subscription or billing. Remember enables saving verified notes back to this project only after successful tasks.`,
          `It can edit files in this folder under its normal permission rules:\n${cwd}`,
          'Tasks run until finished or stopped unless you set an optional time limit. Tarrowind still stops at the output limit. Model token and dollar limits set in Tarrowind do not apply to CLI tasks. Requests needing additional permission require review.',
        ],
        accept: `Use ${name}`,
      });
    },
    // The address is part of the question because the key goes there. The sentence about local
    // inference is added just for connections that claim it, as the user is the one confirming it.
    approve: ({ name, baseUrl, localInference }) =>
      agrees({
        title: 'Connect this model?',
        message: `Connect ${name}?`,
        paragraphs: [
          `Your tasks and model credentials will be sent to ${baseUrl}.`,
          ...(localInference
            ? ['You confirm this service runs all inference locally, with cloud forwarding disabled.']
            : []),
          'Changing this connection requires a new approval.',
        ],
        accept: 'Connect model',
      }),
    approveCredits: () =>
      agrees({
        title: creditFundingTexts.consentTitle,
        message: creditFundingTexts.consentMessage,
        paragraphs: [creditFundingTexts.consentDetail],
        accept: creditFundingTexts.consentAccept,
      }),
  };
}
