/** Every request about devices. They are known before their code is loaded, since the control socket opens first. */
export const deviceOperations = [
  'workflowRecipient',
  'workflowChat',
  'workflowChoices',
  'workflowPrepare',
  'workflowApprove',
  'workflowStatus',
  'workflowDisable',
  'workflowRetry',
  'remoteStatus',
  'remoteSet',
  'status',
  'list',
  'pairStart',
  'pairConfirm',
  'trust',
  'revoke',
  'renew',
  'keyOffer',
  'keyOffers',
  'keyAccept',
] as const;

export type DeviceOperation = (typeof deviceOperations)[number];
