/** The stand-ins as Windows has the real agents. It starts no shell script, and the app looks there for what npm makes. */
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';
import { AGENT_SCRIPT } from '../search-path.ts';

/** Below the home, as all paths here. */
const NPM = 'AppData/Roaming/npm';
/** What the batch files of npm start, by its place below them. */
const NPM_SCRIPTS = {
  claude: 'node_modules/@anthropic-ai/claude-code/cli.js',
  codex: 'node_modules/@openai/codex/bin/codex.js',
};
/** Cursor's application runs the script that lies in it. */
const CURSOR = { application: 'AppData/Local/Programs/cursor/Cursor.exe', script: 'resources/app/out/cli.js' };
/** Of Antigravity the app needs no more than to see that it is there. */
const ANTIGRAVITY = 'AppData/Local/Programs/Antigravity/Antigravity.exe';

/** Lays the four out in a home, and answers the environment in which they are found and none of the person's own. */
export function withWindowsAgents(env: NodeJS.ProcessEnv, home: string): NodeJS.ProcessEnv {
  for (const [agent, script] of Object.entries(NPM_SCRIPTS)) {
    write(join(home, NPM, `${agent}.cmd`), `@node "%~dp0\\${win32.normalize(script)}" %*\r\n`);
    write(join(home, NPM, script), scriptOf(agent));
  }
  const cursor = join(home, CURSOR.application);
  write(join(dirname(cursor), CURSOR.script), scriptOf('cursor'));
  if (!existsSync(cursor)) copyFileSync(process.execPath, cursor);
  write(join(home, ANTIGRAVITY), '');

  const name = searchPathName(env);
  const others = (env[name] ?? '').split(win32.delimiter).filter((folder) => folder && !hasAgent(folder));
  return { ...env, [name]: [join(home, NPM), dirname(process.execPath), ...others].join(win32.delimiter) };
}

function scriptOf(agent: string): string {
  return `process.argv.splice(2, 0, '${agent}');\nimport(${JSON.stringify(pathToFileURL(AGENT_SCRIPT))});\n`;
}

/** A program in any folder counts before a batch file in the first. */
function hasAgent(folder: string): boolean {
  return ['claude', 'codex', 'agy'].some((agent) => existsSync(join(folder, `${agent}.exe`)));
}

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}
