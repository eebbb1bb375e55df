import type { Passing } from '@tarrowind/shared/agent/exchange.ts';

/** Every request about devices. They are known before their code is loaded, since the control socket opens first. */
export const deviceRequests = {
  available: { values: [] },

  workflowRecipient: {},
  workflowChat: {},
  workflowChoices: { values: ['cwd'] },
  workflowPrepare: {},
  workflowApprove: {},
  workflowStatus: { values: ['cwd', 'approvalId?'] },
  workflowDisable: { values: ['cwd', 'approvalId?'] },
  workflowRetry: { values: ['cwd', 'approvalId?'] },

  remoteStatus: { values: ['cwd'] },
  remoteSet: { values: ['cwd', 'enabled'] },

  status: { values: ['cwd'] },
  list: { values: ['cwd'] },
  pairStart: {},
  pairConfirm: {},
  trust: {},
  revoke: {},
  renew: { values: ['cwd'] },

  keyOffer: {},
  keyOffers: { values: ['cwd'] },
  keyAccept: {},
} as const satisfies Record<string, Passing>;

const { available: _, ...operations } = deviceRequests;
/** Those that the service answers: all but the question whether it is there. */
export const deviceOperations = Object.keys(operations) as (keyof typeof operations)[];
