/** Signing in, listing models and holding a conversation. A conversation's code loads only when one is held. */
import type { AgentHome } from '../agent-home.ts';
import type { Command, Commands } from '../run-command.ts';
import { MODELS } from './models.ts';
import { isSignedIn, type Switches } from './switches.ts';

export function claudeSessionCommands(home: AgentHome): Commands {
  return {
    'auth login': signIn(home),
    'auth status': signInStatus(home, 'loggedIn'),
    '-p --output-format json': async () => (await import('./claude-answer.ts')).answerOnce(home),
    '-p': async (args) => new (await import('./claude.ts')).ClaudePrint(home, args).run(),
  };
}

export function codexSessionCommands(home: AgentHome): Commands {
  return {
    login: signIn(home),
    'app-server': async (args) => new (await import('./codex.ts')).CodexAppServer(home, args).run(),
  };
}

export function cursorSessionCommands(home: AgentHome): Commands {
  // Serves both `acp` and `--model`. It takes no arguments, so a model named on the command line
  // does not reach `CursorAcp`.
  const acp = async () => new (await import('./cursor.ts')).CursorAcp(home).run();
  // The codes show the id in cyan (36, ended by 39) and the label dim (2, ended by 22), even when
  // the output is not a terminal.
  const coloured = MODELS.map(({ id, label }) => `\u001b[36m${id}\u001b[39m \u001b[2m- ${label}\u001b[22m`);
  return {
    login: signIn(home),
    status: signInStatus(home, 'isAuthenticated'),
    '--list-models': () => ['Available models', '', ...coloured].join('\n'),
    acp,
    '--model': acp,
  };
}

function signIn(home: AgentHome): Command {
  return () => {
    home.change<Switches>({ signedIn: true });
    return 'Signed in.';
  };
}

/**
 * An agent whose switch was never set counts as signed in, because `isSignedIn` looks only for
 * `false`.
 */
function signInStatus(home: AgentHome, field: string): Command {
  return () => {
    // Setting the code instead of exiting lets the answer still be returned: signed out, `auth
    // status` gives `{"loggedIn":false}` and exit code 1.
    if (!isSignedIn(home)) process.exitCode = 1;
    return JSON.stringify({ [field]: isSignedIn(home) });
  };
}
