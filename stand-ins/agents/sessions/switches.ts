import type { AgentHome } from '../agent-home.ts';

/** Members of `stand-in.json`. They lie in a file since the app lets no variable through to an agent. */
export interface Switches {
  /** True unless it is set. */
  signedIn: boolean;
  /** Codex uses a provider of its own, and so needs no account. */
  ownProvider: boolean;
  session:
    | 'another-id' // Claude Code opens another session than it was told to
    | 'another-account' // Claude Code keeps the conversation that is to be resumed from the account that is signed in
    | 'silent' // Claude Code has no hooks, and so prints nothing before the first message
    | 'broken-tools' // Cursor knows no tool servers over HTTP
    | 'open-elsewhere' // another Codex process holds the thread that is to be resumed
    | 'lives-on' // it finishes its turn when the app is gone
    | 'stubborn' // neither the end of its input nor SIGTERM ends it
    | 'deaf' // it reads its input and answers nothing
    | undefined;
}

export const switchesOf = (home: AgentHome) => home.settings<Switches>();

export const isSignedIn = (home: AgentHome) => switchesOf(home).signedIn !== false;
