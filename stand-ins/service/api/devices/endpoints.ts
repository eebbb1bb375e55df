/*
 * Maps the HTTP routes of device pairing, token renewal and the message relay to their handlers. A
 * device is paired in two calls, the second of which hands out its token. The relay asks for that
 * token, and renewal replaces it, again in two calls.
 */
import type { Endpoint } from '../rules/access.ts';
import { beginPairing, confirmPairing, listDevices, revokeDevice } from './registry.ts';
import { postEnvelope, readPage } from './relay.ts';
import { confirmRenewal, startRenewal } from './renewal.ts';

export const deviceEndpoints: Endpoint[] = [
  { method: 'GET', path: '/agent/native/devices', handle: listDevices },
  { method: 'DELETE', path: '/agent/native/devices/:id', handle: revokeDevice },
  { method: 'POST', path: '/agent/native/pairing', handle: beginPairing },
  { method: 'POST', path: '/agent/native/pairing/confirm', handle: confirmPairing },
  { method: 'POST', path: '/agent/native/devices/:id/renewal', handle: startRenewal },
  { method: 'POST', path: '/agent/native/devices/:id/renewal/confirm', handle: confirmRenewal },
  { method: 'POST', path: '/agent/native/relay', handle: postEnvelope },
  { method: 'GET', path: '/agent/native/relay', handle: readPage },
];
