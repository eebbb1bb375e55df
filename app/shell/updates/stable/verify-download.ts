import type { UpdateArtifact } from '@tarrowind/core/engine/release/artifacts.ts';
import { verifyDownloadedArtifact } from '@tarrowind/core/engine/release/downloaded-file.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { AppUpdateVerificationError } from '../failures.ts';

/** The path, provided that the signed artifact lies there. Else removes what does, and fails with the given message. */
export async function verifyOrDiscard(path: string, artifact: UpdateArtifact, message: string): Promise<string> {
  try {
    return await verifyDownloadedArtifact([path], artifact);
  } catch (cause) {
    await removeFile(path).catch(() => {});
    throw new AppUpdateVerificationError(message, { cause });
  }
}
