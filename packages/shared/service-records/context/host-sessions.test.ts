/*
 * Checks the records exchanged with a coding agent's host: its events, what delivery it supports,
 * and the delivery itself. Small valid samples are changed one field at a time, and a bare event
 * is parsed to show which defaults are filled in.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ContextDelivery, DeliveryCapabilities, HostEvent } from './host-sessions.ts';
import { digest, time } from './testing/samples.ts';

const host = { version: 1, host_kind: 'codex', host_instance_id: 'h1', session_id: 's1' };
const event = { version: 1, event_id: 'e1', event: 'stop', occurred_at: time, host };

describeRecord('HostEvent', HostEvent, event, [
  [{ event: 'session_end' }, 'event: *'],
  [{ 'host.capabilities': [{ name: 'shell', state: 'limited', source: 'reported' }] }],
  [{ 'host.capabilities': [{ name: 'shell', state: 'off', source: 'reported' }] }, 'host.capabilities.0.state: *'],
]);

test('a bare event reads with an empty payload and no capabilities', () => {
  expect(HostEvent.parse(event)).toEqual({ ...event, payload: {}, host: { ...host, capabilities: [] } });
});

const capabilities = {
  version: 1,
  modes: ['inline', 'inline', 'mcp_resource'],
  max_inline_bytes: 2200,
  supports_manifest_invalidation: false,
  supports_structured_citations: true,
};

// The sample already holds three modes with `inline` twice, which is allowed. A fourth is refused
// for length, although `bundle_handle` is itself a valid mode.
describeRecord('DeliveryCapabilities', DeliveryCapabilities, capabilities, [
  [{ modes: [] }, 'modes: *'],
  [{ 'modes.3': 'bundle_handle' }, 'modes: *'],
  [{ max_inline_bytes: 0 }, 'max_inline_bytes: *'],
]);

// A manifest hash alone is a complete delivery, and an empty text is valid. A version is refused
// because the record does not accept unknown keys.
describeRecord('ContextDelivery', ContextDelivery, { manifest_hash: digest }, [
  [{ inline_markdown: '' }],
  [{ version: 1 }, '*'],
]);
