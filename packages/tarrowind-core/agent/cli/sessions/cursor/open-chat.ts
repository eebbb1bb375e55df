/*
 * Opens the chat of a Cursor session over a connection and words the failures of doing so.
 * `openChat` runs the handshake, then loads or creates the chat; `startFailure` turns what the
 * protocol threw into an error with our own text and, where known, a code.
 */
import { checkTaskMemoryConnection, TASK_MEMORY_SERVER } from '../../task-memory/connection.ts';
import { type CliSessionOptions, CONVERSATION_GONE, NATIVE_CLI_SIGN_IN } from '../contract.ts';
import { REQUEST_TIMEOUT_MS } from '../pending-replies.ts';
import { type AcpConnection, AcpError, isSignInRefusal, RESOURCE_NOT_FOUND } from './acp-connection.ts';
import { CURSOR_TEXTS } from './texts.ts';

/**
 * Allows 8 to 128 letters, digits, underscores or hyphens, so `../x` fails.
 */
export function isChatId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{8,128}$/.test(value);
}

/** Shakes hands, makes a chat or loads the one to continue, and gives its id. */
export async function openChat(connection: AcpConnection, options: CliSessionOptions): Promise<string> {
  const { cwd, ownedThreadId, requestTimeoutMs = REQUEST_TIMEOUT_MS } = options;
  await connection.handshake(requestTimeoutMs);
  // Must follow the handshake, which sets `mcpHttpSupported`; before it the flag is false and a
  // memory server would be refused.
  const mcpServers = toolServers(connection, options);
  if (ownedThreadId) {
    await connection.request('session/load', { sessionId: ownedThreadId, cwd, mcpServers }, requestTimeoutMs);
    return ownedThreadId;
  }
  const { sessionId } = await connection.request('session/new', { cwd, mcpServers }, requestTimeoutMs);
  if (!isChatId(sessionId)) throw new Error(CURSOR_TEXTS.couldNotStart);
  return sessionId;
}

export function couldNotOpenText({ ownedThreadId }: CliSessionOptions): string {
  return ownedThreadId ? CURSOR_TEXTS.couldNotOpen : CURSOR_TEXTS.couldNotStart;
}

/** The agent's own words never reach the owner. */
export function startFailure(cause: unknown, options: CliSessionOptions): unknown {
  if (!(cause instanceof AcpError)) return cause;
  // Sign-in is tested first, so a refusal while loading an old chat is not taken for a lost chat.
  if (isSignInRefusal(cause)) {
    return Object.assign(new Error(CURSOR_TEXTS.signIn, { cause }), { code: NATIVE_CLI_SIGN_IN });
  }
  // Without an owned chat, "not found" gets no code, as there was no conversation to lose.
  const isGone = options.ownedThreadId && cause.code === RESOURCE_NOT_FOUND;
  return Object.assign(new Error(couldNotOpenText(options), { cause }), isGone && { code: CONVERSATION_GONE });
}

function toolServers(connection: AcpConnection, { memoryServer }: CliSessionOptions): object[] {
  if (!memoryServer) return [];
  checkTaskMemoryConnection(memoryServer);
  if (!connection.mcpHttpSupported) throw new Error(CURSOR_TEXTS.noToolServers);
  const headers = [{ name: 'Authorization', value: `Bearer ${memoryServer.token}` }];
  return [{ name: TASK_MEMORY_SERVER, type: 'http', url: memoryServer.url, headers }];
}
