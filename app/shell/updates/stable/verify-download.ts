import type { UpdateArtifact } from '@tarrowind/core/engine/release/artifacts.ts';
import { verifyDownloadedArtifact } from '@tarrowind/core/engine/release/downloaded-file.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { AppUpdateVerificationError } from '../failures.ts';

/** Fails with the given message unless the file is the signed artifact. A file that is not is removed. */
export async function verifyOrDiscard(path: string, artifact: UpdateArtifact, message: string): Promise<void> {
  try {
    await verifyDownloadedArtifact([path], artifact);
  } catch (cause) {
    await removeFile(path).catch(() => {});
    throw new AppUpdateVerificationError(message, { cause });
  }
}
