import { readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { CURSOR_PATHS, writeCleanCursor, writeLegacyCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { beforeEach, describe, expect, it } from 'vitest';
import { IntegrationSession } from '../../../hosts/integration-session.ts';
import { type CommandResult, failureResult, successResult } from '../../../runtime/command-runner.ts';
import { queryCursorLegacyVsixIdentity } from './legacy-extension.ts';

const REGISTRY = '.cursor/extensions/extensions.json';

describe("the old extension in Cursor's list", () => {
  function ask(answer: CommandResult) {
    const session = new IntegrationSession({ runner: async () => answer });
    session.programs.set('cursor', { executable: 'cursor', commandPrefix: [] });
    return queryCursorLegacyVsixIdentity(session);
  }

  it('is found whatever its case', async () => {
    expect(await ask(successResult('a.b@1.0.0\r\n VEXTAL.Vextal-Cursor@1.4.0-RC\r\n'))).toBe(
      'vextal.vextal-cursor@1.4.0-RC',
    );
    expect(await ask(successResult('a.b@1.0.0\n'))).toBeNull();
  });

  it.each([
    [successResult('vextal.vextal-cursor@1.4.0\nvextal.vextal-cursor@2'), 'ownership is ambiguous'],
    [successResult('vextal.vextal-cursor@1.4'), 'without one safe semantic version'],
    [failureResult('Broken'), 'Cursor extension inventory failed: Broken'],
  ])('is never taken for absent in doubt: %j', async (answer, refusal) => {
    await expect(ask(answer)).rejects.toThrow(refusal);
  });
});

describe("the old extension in Cursor's registry", () => {
  beforeEach(() => {
    writeCleanCursor(homedir());
    writeLegacyCursor(homedir());
  });

  const ask = () => queryCursorLegacyVsixIdentity(new IntegrationSession());
  const remove = (path: string) => rmSync(join(homedir(), path), { recursive: true });
  function register(...changes: object[]) {
    const [entry] = JSON.parse(readFileSync(join(homedir(), REGISTRY), 'utf8'));
    writeFiles(homedir(), { [REGISTRY]: JSON.stringify(changes.map((change) => ({ ...entry, ...change }))) });
  }

  it('is found whatever its case', async () => {
    register({ identifier: null }, { identifier: { id: 'Vextal.Vextal-Cursor' } });
    expect(await ask()).toBe('vextal.vextal-cursor@1.4.0');
  });

  it.each([
    ['exist without Cursor registry ownership', () => remove(REGISTRY)],
    ['present but not registered', () => register()],
    ['ownership is ambiguous', () => remove(CURSOR_PATHS.extension)],
    ['ownership is ambiguous', () => register({}, {})],
    ['no safe semantic version', () => register({ version: '1.4' })],
    ['registry and directory disagree', () => register({ version: '1.5.0' })],
    ['registry path is unsafe', () => register({ location: { path: homedir() } })],
    ['registry path is unsafe', () => register({ relativeLocation: 'other' })],
  ])('is never taken for absent in doubt: %s', async (refusal, meddle) => {
    meddle();
    await expect(ask()).rejects.toThrow(refusal);
  });
});
