/** The fixed words of credit funding. Why a call stopped is told by `shared/failures/credit`. */

export { creditEndpointId } from '@tarrowind/shared/agent/credit-views.ts';

export const creditFundingTexts = Object.freeze({
  label: 'Processed by Vextal',
  endpointName: 'Vextal credits',
  consentTitle: 'Use Vextal credits',
  consentMessage: 'Send these tasks through Vextal?',
  consentAccept: 'Use Vextal credits',
  consentCancel: 'Cancel',
  taskDisclosure:
    'Vextal’s server and the model provider processed this task’s prompt, tool results and output in plaintext. Device-to-device encryption does not cover them.',
  consentDetail: [
    'For a task paid for with Vextal credits, Vextal’s server and the model provider process the prompt, tool results and output in plaintext. That includes the task, the project context added to it, file contents and command output a tool returns, and everything the model writes. Device-to-device encryption does not cover them.',
    'Tasks that use your own API key, a local model or a coding agent’s own sign-in are not changed by this and are not sent to Vextal this way.',
    'Each model call is charged to this workspace’s Vextal credits. If a reply is lost after the call was sent, the call can still be charged, and running the task again is a new call that is charged separately.',
    'Vextal asks this once on this computer for this account.',
  ].join('\n\n'),
});
