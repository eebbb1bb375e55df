/** The frames of Supabase's Realtime in version 2.0.0, as far as changes of tables need them. */

export const FEED_PATH = '/realtime/v1/websocket';
export const FEED_VERSION = '2.0.0';

/** `joinRef` is the `ref` of the "phx_join" that began the channel. A change names none, only its topic. */
export type FeedFrame = [
  joinRef: string | null,
  ref: string | null,
  topic: string,
  event: string,
  payload: Record<string, unknown>,
];

export type ChannelStatus = 'SUBSCRIBED' | 'CHANNEL_ERROR' | 'TIMED_OUT' | 'CLOSED';

export interface ChangeFilter {
  event: '*' | Change['type'];
  schema: string;
  table: string;
  /** Of the form "account_id=eq.<value>". */
  filter?: string | undefined;
}

/**
 * A changed row, which only those hear of who may read it. Of a deleted one everybody hears who listens to its table
 * without a filter, and nobody else.
 */
export interface Change {
  type: 'INSERT' | 'UPDATE' | 'DELETE';
  record?: Record<string, unknown>;
}

export interface SystemEvent {
  status: 'ok' | 'error';
  message?: string;
}
