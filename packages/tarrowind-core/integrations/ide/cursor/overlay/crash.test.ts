import { join } from 'node:path';
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { FolderPicture } from '@tarrowind/shared/testing/folder-picture.ts';
import {
  CURSOR_PATHS,
  writeInstalledCursorPlugin,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { json } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { expect, test } from 'vitest';
import { proveCrashSafe } from '../../../testing/crash-proof.ts';
import { OVERLAY_MARKER, overlayMarker } from '../owners/overlay-marker.ts';
import { overlayablePlugin } from '../testing/quick-cursor.ts';

const { cachedImport, registeredImport } = CURSOR_PATHS;

const HOMES: Record<string, (home: string) => void> = {
  first: (home) => writeRetiredImport(home, { active: true }),
  later(home) {
    writeRetiredImport(home, { active: true, registered: false });
    writeInstalledCursorPlugin(home, { files: overlayablePlugin('0.9.0'), launcher: false });
    const earlier = { [OVERLAY_MARKER]: json(overlayMarker('0.9.0')), 'hooks/hooks.json': json({ hooks: {} }) };
    writeFiles(join(home, cachedImport), earlier);
  },
};

/** The plugin is whole, and a copy bears the old marker or the new only if all its files go with that marker. */
function isHalfway(picture: FolderPicture, ends: { before: FolderPicture; after: FolderPicture }): boolean {
  const agreesWith = (end: FolderPicture, matters: (path: string) => boolean) =>
    Object.keys({ ...picture, ...end }).every((path) => !matters(path) || picture[path] === end[path]);
  const copies = [cachedImport, registeredImport];
  const tellsTheTruth = (copy: string, end: FolderPicture) =>
    picture[`${copy}/${OVERLAY_MARKER}`] !== end[`${copy}/${OVERLAY_MARKER}`] ||
    agreesWith(end, (path) => path.startsWith(copy));
  return (
    Object.values(ends).some((end) => agreesWith(end, (path) => !copies.some((copy) => path.startsWith(copy)))) &&
    Object.values(ends).every((end) => copies.every((copy) => tellsTheTruth(copy, end)))
  );
}

test.each(Object.entries(HOMES))(
  'the next update finishes a %s overlay, wherever it was killed',
  async (_, prepare) => {
    const pictures = await proveCrashSafe({
      hostId: 'cursor',
      program: 'cursor',
      action: 'update',
      release: { version: '1.0.0', files: overlayablePlugin('1.0.0') },
      prepare,
      alsoAllowed: isHalfway,
      pairStride: 16,
    });
    expect(pictures.length).toBeGreaterThan(5);
  },
  CRASH_TEST_TIMEOUT,
);
