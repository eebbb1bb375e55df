import { type CodedError, codedError } from '@tarrowind/shared/agent/errors.ts';

export const REMOTE_CODE = 'NATIVE_REMOTE';

/** A refusal whose own sentence may be told to the peer. */
export function remoteRefusal(message: string): CodedError {
  return codedError(REMOTE_CODE, message);
}
