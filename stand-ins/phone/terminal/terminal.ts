import { stripVTControlCharacters } from 'node:util';
import type { PairedPhone } from '../paired-phone.ts';
import type { PhoneAccessClient } from '../phone-access-client.ts';
import { type Command, phoneCommands } from './commands.ts';
import { Follower } from './follower.ts';
import { told } from './requests.ts';

/** The phone as lines that are typed and lines that are printed. */
export class PhoneTerminal {
  readonly #print: (text: string) => void;
  readonly #follower: Follower;
  readonly #commands: Map<string, Command>;

  /** @param pauseMs between two looks at a running task; the computer remembers each request for five minutes */
  constructor(phone: PairedPhone, access: PhoneAccessClient, print: (text: string) => void, pauseMs = 1000) {
    // An agent's words must not steer the terminal.
    this.#print = (text) => print(stripVTControlCharacters(text).replace(/[^\P{Cc}\n\t]/gu, ''));
    this.#follower = new Follower(this.#print, pauseMs);
    this.#commands = new Map(Object.entries(phoneCommands(phone, access, this.#follower)));
  }

  /** Never fails: what went wrong is printed. */
  async type(line: string): Promise<void> {
    const [name = '', ...words] = line.trim().split(/\s+/);
    if (!name) return;
    try {
      const said = name === 'help' ? this.help() : await this.#run(name, words);
      if (typeof said === 'string') this.#print(said);
    } catch (failure) {
      this.#print(told(failure));
    }
  }

  help(): string {
    const rows = [...this.#commands].map(([name, command]) => `  ${usageOf(name, command).padEnd(28)}${command.help}`);
    return [
      ...rows,
      '  help, quit',
      'Name things by their number. In a task, \\n begins a new line: say: hello\\nrun: ls',
    ].join('\n');
  }

  close(): void {
    this.#follower.forget();
  }

  #run(name: string, words: string[]): Promise<unknown> {
    const command = this.#commands.get(name);
    if (!command) throw new Error(`There is no "${name}". Type "help".`);
    const given = command.takes.map((word, at) =>
      word === 'task' ? words.slice(at).join(' ').replaceAll('\\n', '\n') : (words[at] ?? ''),
    );
    if (given.includes('')) throw new Error(`Type: ${usageOf(name, command)}`);
    return command.run(...given);
  }
}

function usageOf(name: string, { takes }: Command): string {
  return [name, ...takes.map((word) => `<${word}>`)].join(' ');
}
