/** A thread of its own: on Linux, starting to watch a large tree blocks for most of a second. */
import { parentPort } from 'node:worker_threads';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { watchFolder } from './watch-folder.ts';

/** Without a root, the source is watched no longer. */
export interface WatchOrder {
  sourceId: string;
  root?: string;
}

/** Without a failure, something has changed. */
export interface WatchNews {
  sourceId: string;
  failure?: string;
}

const endings = new Map<string, () => void>();

parentPort?.on('message', ({ sourceId, root }: WatchOrder) => {
  const tell = (news: WatchNews) => parentPort?.postMessage(news);
  const fail = (error: unknown) => tell({ sourceId, failure: errorMessage(error) });
  const endPrevious = endings.get(sourceId);
  if (root)
    endings.set(
      sourceId,
      watchFolder(root, () => tell({ sourceId }), fail),
    );
  else endings.delete(sourceId);
  // Only now, so that nothing is missed in between.
  endPrevious?.();
});
