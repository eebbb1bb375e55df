/** The change feed's messages: one JSON object a WebSocket frame. `ref` names one channel on one socket. */

export const FEED_PATH = '/feed';

/** The header of the opening request that carries the feed's public client key. */
export const KEY_HEADER = 'apikey';

export type ChannelStatus = 'SUBSCRIBED' | 'CHANNEL_ERROR' | 'TIMED_OUT' | 'CLOSED';

export interface ChangeFilter {
  event: '*' | Change['event'];
  schema: string;
  table: string;
  /** Of the form "account_id=eq.<value>". */
  filter?: string | undefined;
}

/** Says that a row changed, not how: the listener asks the API. */
export interface Change {
  event: 'INSERT' | 'UPDATE' | 'DELETE';
  table: string;
  id: string;
}

export interface SystemEvent {
  status: 'ok' | 'error';
  message?: string;
}

export type ClientMessage =
  | { type: 'join'; ref: number; name: string; changes: ChangeFilter[]; token: string }
  | { type: 'leave'; ref: number }
  | { type: 'token'; token: string };

export type ServerMessage =
  | { type: 'status'; ref: number; status: ChannelStatus }
  /** `index` is the place of the matching filter in the join's `changes`. */
  | { type: 'change'; ref: number; index: number; change: Change }
  | { type: 'system'; ref: number; event: SystemEvent };
