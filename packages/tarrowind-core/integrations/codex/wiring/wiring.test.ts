/*
 * Runs both analyses on texts in memory, without touching a file. The references that the hooks
 * analysis finds are handed to the config analysis, as the two files have to agree on which trust
 * is ours. The cases show what is taken out, what is left alone because it is the user's, and what
 * is refused because it is only nearly ours.
 */
import { describe, expect, test } from 'vitest';
import { CACHE, codexSettings, legacyHandler, legacyServer, trustTable } from '../testing/codex-files.ts';
import { analyzeCodexConfig } from './config-file.ts';
import { analyzeCodexHooks } from './hooks-file.ts';

/**
 * The fixtures and the analyses must share this folder, since a path counts as legacy only beneath
 * the Codex folder that is passed in.
 */
const home = '/home/ada';
const hooksOf = (text: string) => analyzeCodexHooks(text, `${home}/.codex`);
const configOf = (text: string, ...references: string[]) =>
  analyzeCodexConfig(text, `${home}/.codex`, `${home}/.codex/hooks.json`, new Set(references));

test('our entries go, and every other byte stays', () => {
  const [before, after] = [codexSettings(home, 'legacy'), codexSettings(home, 'migrated')];
  const hooks = hooksOf(before['.codex/hooks.json']!);
  // Only "stop:0:0" is passed on, so the trust table for "stop:1:0", a hook of the user's, has to
  // stay.
  const config = configOf(before['.codex/config.toml']!, ...hooks.trustReferences);
  expect({ '.codex/hooks.json': hooks.migrated, '.codex/config.toml': config.migrated }).toEqual(after);
  // Written out as text, so that a change to the order of keys or to the fields shows up here.
  expect(hooks.ownedFingerprint).toBe(
    '{"entries":[{"event":"Stop","groupIndex":0,"handlerIndex":0,"version":"0.9.0"}],"role":"hooks"}',
  );
  expect(config.ownedFingerprint).toBe(
    '{"nodeExecutable":"/home/ada/tools/node","role":"config","trustReferences":["stop:0:0"],"versions":["0.9.0"]}',
  );
  // A second run over the results finds nothing more to take.
  expect([hooksOf(hooks.migrated).matched, configOf(config.migrated).matched]).toEqual([false, false]);
});

describe('hooks.json', () => {
  const file = (hooks: unknown) => JSON.stringify({ hooks });
  const stop = legacyHandler(home, 'stop.js', 15);
  const limited = { ...legacyHandler(home, 'user-prompt-submit.js', 12, '0.10.0'), additionalContextLimit: 2400 };
  // Differs from the limited form in both the flag and `async`. With only one of them it would not
  // be recognised.
  const background = { ...limited, command: `${limited.command} --background`, async: true };
  const afterTool = legacyHandler(home, 'post-tool-use.js', 10);
  const matcher = 'Edit|Write|MultiEdit|Bash';

  test('several events, versions and the pair of prompt handlers are taken together', () => {
    // Builds the input and the expected result alike, so that only the lists may differ. The 'odd'
    // entry comes first to push our `Stop` group to index 1.
    const layout = (...lists: unknown[][]) =>
      file({
        Stop: ['odd', { hooks: lists[0] }],
        PostToolUse: [{ matcher, hooks: lists[1] }],
        UserPromptSubmit: [{ hooks: lists[2] }],
      });
    // 0.10.0 comes after 0.9.0, which sorting as plain text would turn round.
    expect(hooksOf(layout([stop], [afterTool], [limited, background]))).toMatchObject({
      migrated: layout([], [], []),
      versions: ['0.9.0', '0.10.0'],
      trustReferences: new Set(['user_prompt_submit:0:0', 'user_prompt_submit:0:1', 'post_tool_use:0:0', 'stop:1:0']),
    });
  });

  test('paths of Windows, and paths behind escapes, are recognised', () => {
    // The path has capitals where the Codex folder passed below has none, and they must still
    // match.
    const command = 'node "C:\\Users\\Ada\\.codex\\plugins\\cache\\vextal\\vextal\\1.0.0\\dist\\hooks\\stop.js"';
    expect(
      analyzeCodexHooks(file({ Stop: [{ hooks: [{ ...stop, command }] }] }), 'c:\\users\\ada\\.codex').matched,
    ).toBe(true);
    // No slash is left in the raw text, so only the check on decoded strings can find the path.
    expect(hooksOf(file({ Stop: [{ hooks: [stop] }] }).replaceAll('/', '\\u002f')).matched).toBe(true);
  });

  // The last text has a duplicate key, yet it passes, because the strict parser is not reached
  // unless something of ours is mentioned.
  test.each(['', '{broken', '[]', '{"a":1,"a":2}'])('%j, with nothing of ours, is none of our business', (text) => {
    expect(hooksOf(text)).toMatchObject({ matched: false, migrated: text });
  });

  // Each row has a part of the expected message and a text that strays from the installer's in one
  // respect. The first three stay unrecognised and are caught only by the check after the removal.
  test.each([
    ['not exact Tarrowind-owned hooks', file({ Stop: [{ hooks: [{ ...stop, timeout: 11 }] }] })],
    ['not exact Tarrowind-owned hooks', file({ Stop: [{ hooks: [{ ...stop, command: `${stop.command} && mine` }] }] })],
    ['not exact Tarrowind-owned hooks', file({ UserPromptSubmit: [{ hooks: [{ ...limited, async: true }] }] })],
    ['with user handlers in one Stop group', file({ Stop: [{ hooks: [stop, { command: 'mine' }] }] })],
    ['wrapper for PostToolUse', file({ PostToolUse: [{ matcher: 'Edit|Write', hooks: [afterTool] }] })],
    ['wrapper for Stop', file({ Stop: [{ matcher, hooks: [stop] }] })],
    ['duplicate legacy Vextal handlers', file({ UserPromptSubmit: [{ hooks: [background, limited] }] })],
    ['unsupported shape', file([stop])],
    ['duplicate JSON object key "hooks"', file({ Stop: [{ hooks: [stop] }] }).replace('{', '{"hooks":0,')],
    ['unterminated JSON object', file({ Stop: [{ hooks: [stop] }] }).slice(0, -1)],
    ['invalid JSON value', `[${JSON.stringify(stop)},]`],
    ['unexpected trailing JSON content', `${file({ Stop: [{ hooks: [stop] }] })} // mine`],
  ])('is refused for "%s"', (refusal, text) => {
    expect(() => hooksOf(text)).toThrow(refusal);
  });
});

describe('config.toml', () => {
  const server = legacyServer(home);

  test('comments within our tables stay, as do line ends and a list of tables that follows', () => {
    // `replace` changes the first match only: the bracket that closes the first header, and the 20
    // of the timeout. The brackets in the added comment must not keep the header from being
    // recognised.
    const text = `${server.replace(']', '] # from [the] installer').replace('20', '20 # slow')}[[profiles]]\nname = "a"\n`;
    const rest = '# from [the] installer\n# slow\n[[profiles]]\nname = "a"\n';
    expect(configOf(text).migrated).toBe(rest);
    // The same text with CRLF must come back with CRLF throughout.
    expect(configOf(text.replaceAll('\n', '\r\n')).migrated).toBe(rest.replaceAll('\n', '\r\n'));
  });

  test("the user's strings are no tables, and their quotes and brackets hide none", () => {
    const trust = trustTable(home, 'stop:0:0');
    // Two copies of our trust table lie within long strings and must stay. The quotes in the first
    // line's string and comment open nothing, and the escaped quote after `b` does not close its
    // string.
    const before = `a = '"""' # '''\nnotes = '''\n${trust}[x]\n'''\nb = """\\"""\n${trust}[x]\n""""\n`;
    // A header whose quoted key has brackets must still end the table before it.
    const after = `[projects.'/app/[id]']\ntrust_level = "trusted"\n`;
    expect(configOf(before + server + trust + after, 'stop:0:0').migrated).toBe(before + after);
  });

  test("a server of the user's own under our name is left alone", () => {
    // Changes the path in `args`, the only mention of the cache, so the server no longer counts as
    // legacy even though its name is ours.
    const text = server.replace(`${home}/${CACHE}`, '/my/checkout');
    expect(configOf(text)).toMatchObject({ matched: false, migrated: text });
  });

  // The rows add a key, an argument or a table, make versions differ, make the program's path
  // relative, drop or double a table, or leave a legacy path elsewhere. Each has to be refused as
  // a whole.
  test.each([
    ['not the exact no-git installer block', server.replace('20\n', '20\nenabled = false\n')],
    ['not the exact no-git installer block', server.replace('= "0.9.0"', '= "0.9.1"')],
    ['not the exact no-git installer block', server.replace('.js"]', '.js", "--mine"]')],
    ['not the exact no-git installer block', server.replace(`"${home}/tools/node"`, '"node"')],
    ['not the exact no-git installer block', `${server}[mcp_servers.vextal.tools.search]\napproval_mode = "approve"\n`],
    ['incomplete or duplicate', server.slice(0, server.indexOf('[mcp_servers.vextal.env]'))],
    ['incomplete or duplicate', `${server}[mcp_servers.vextal]\n`],
    ['trust section with unsupported content', `${trustTable(home, 'stop:0:0')}enabled = false\n`],
    ['outside the exact no-git installer block', `notify = ["${home}/${CACHE}/0.9.0/x"]\n${server}`],
  ])('is refused for "%s"', (refusal, text) => {
    expect(() => configOf(text, 'stop:0:0')).toThrow(refusal);
  });
});
