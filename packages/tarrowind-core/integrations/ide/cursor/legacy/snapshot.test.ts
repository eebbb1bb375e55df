/*
 * Checks what a snapshot of the old integration takes in, what it refuses, and whether it notices
 * a later change. Every test starts from a home that holds a clean Cursor setup plus the legacy
 * items, then changes a file or two through the helpers and captures again with a new session. The
 * refusals matter as much as the finds: an item that is nearly ours has to stop the capture.
 */
import { readFileSync, realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { CURSOR_PATHS, writeCleanCursor, writeLegacyCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { beforeEach, describe, expect, it } from 'vitest';
import { IntegrationSession } from '../../../hosts/integration-session.ts';
import { assertCursorLegacySnapshot, captureCursorLegacySnapshot } from './current-state.ts';

const HOOKS = '.cursor/hooks.json';
const MCP = '.cursor/mcp.json';

let home: string;

beforeEach(() => {
  // Resolved first, so that the path written into the hooks and the real path of the home are the
  // same text.
  home = realpathSync(homedir());
  writeCleanCursor(home);
  writeLegacyCursor(home);
});

const capture = () => captureCursorLegacySnapshot(new IntegrationSession({ home }), 'everything');
const write = (path: string, text: string) => writeFiles(home, { [path]: text });
/**
 * Replaces the first match only. Editing `home` in the hooks file therefore changes one hook, the
 * one for `sessionStart`, and editing `{` touches just the outermost brace.
 */
const edit = (path: string, from: string, to: string) =>
  write(path, readFileSync(join(home, path), 'utf8').replace(from, to));
/**
 * Undefined means that the file is not in the snapshot; null means that it is to be deleted.
 */
const migrated = async (path: string) =>
  (await capture()).files.find(({ relativeHomePath }) => relativeHomePath === path)?.migrated;
const stopHook = () => JSON.stringify(JSON.parse(readFileSync(join(home, HOOKS), 'utf8')).hooks.stop[0]);

describe("Cursor's legacy items", () => {
  it("are found, and none of the user's with them", async () => {
    write('.cursor/commands/mine.md', 'Mine');
    const { files, directories, legacyVsixIdentity } = await capture();
    expect([...files, ...directories].map(({ relativeHomePath }) => relativeHomePath)).toEqual([
      HOOKS,
      MCP,
      '.cursor/rules/vextal.mdc',
      '.cursor/commands/vextal-status.md',
      CURSOR_PATHS.launcher,
      CURSOR_PATHS.extension,
    ]);
    expect(legacyVsixIdentity).toBe('vextal.vextal-cursor@1.4.0');
  });

  it("leave the order and spelling of the user's values", async () => {
    // Each part would be changed by parsing and printing again: the number is beyond exact
    // integers, the key "1" would move ahead of "z", the escape would turn into a letter, and 1.0
    // would become 1.
    const mine = '{"z":12345678901234567890,"1":"\\u00e9","__proto__":1.0}';
    write(HOOKS, `{"hooks":{"stop":[${stopHook()},${mine}],"empty":[]},"2":{}}`);
    expect(String(await migrated(HOOKS))).toBe(`{
  "hooks": {
    "stop": [
      {
        "z": 12345678901234567890,
        "1": "\\u00e9",
        "__proto__": 1.0
      }
    ],
    "empty": []
  },
  "2": {}
}
`);
  });

  it('take a file with them that held nothing else, and leave one alone that holds none', async () => {
    // Our hook is all there is, so the file goes as a whole. The doubled key in the other file
    // would be refused if it were ours to edit, but nothing there mentions us.
    write(HOOKS, `{"hooks":{"stop":[${stopHook()}]}}`);
    write(MCP, '{"mcpServers":{"other":{},"other":{}}}');
    expect([await migrated(HOOKS), await migrated(MCP)]).toEqual([null, undefined]);
  });

  // A plain string where a list belongs. `JSON.stringify` doubles its backslashes, so this also
  // covers the Windows spelling of the extension's path.
  const windowsHook = JSON.stringify({
    hooks: { stop: 'node C:\\me\\.cursor\\extensions\\vextal.vextal-cursor-1.4.0' },
  });
  // The rule keeps its exact contents behind the link, so only the link itself can be the reason
  // for the refusal.
  const linkRules = () => {
    renameSync(join(home, '.cursor/rules'), join(home, 'rules'));
    symlinkSync(join(home, 'rules'), join(home, '.cursor/rules'));
  };

  it.each([
    ['stop contains an unrecognized legacy Vextal hook', () => edit(HOOKS, '"timeout": 15', '"timeout": 10')],
    ['sessionStart contains an unrecognized', () => edit(HOOKS, home, '/home/other')],
    ['stop contains an unrecognized', () => write(HOOKS, windowsHook)],
    ['hooks.json is invalid JSON', () => write(HOOKS, '{ // vextal')],
    ['hook map has an unsafe shape', () => write(HOOKS, '{"hooks":["vextal"]}')],
    ['duplicate JSON object key "version"', () => edit(HOOKS, '{', '{"version":0,')],
    ['unrecognized vextal server', () => edit(MCP, '"VEXTAL_HOST"', '"TOKEN":"x","VEXTAL_HOST"')],
    ['rules/vextal.mdc is not an exact', () => edit('.cursor/rules/vextal.mdc', 'true', 'false')],
    ['commands/vextal-mine.md is not an exact', () => write('.cursor/commands/vextal-mine.md', 'Mine')],
    ['contains a symlink', linkRules],
    ['ownership is unrecognized', () => edit(`${CURSOR_PATHS.extension}/package.json`, '1.4.0', '1.4.1')],
    ['backup ancestor is unsafe', () => write('.cursor/vextal-tarrowind-backups', '')],
  ])('are refused where they are not exact: %s', async (refusal, meddle) => {
    meddle();
    await expect(capture()).rejects.toThrow(refusal);
  });

  // The first check passes although each capture makes a new id. The command that is then deleted
  // belongs to both scopes, so both have to notice.
  it.each(['everything', 'wiring'] as const)('are looked for again as they were at first: %s', async (scope) => {
    const session = new IntegrationSession({ home });
    const snapshot = await captureCursorLegacySnapshot(session, scope);
    await assertCursorLegacySnapshot(session, snapshot);
    rmSync(join(home, '.cursor/commands/vextal-status.md'));
    await expect(assertCursorLegacySnapshot(session, snapshot)).rejects.toThrow('state changed after preview');
  });
});
