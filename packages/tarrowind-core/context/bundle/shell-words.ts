/**
 * The simple commands of a shell line, each as its words without leading variable assignments.
 * At anything it cannot follow (an open quote, a here-string) it gives the commands finished before.
 *
 * @example splitShellCommand('cd web && CI=1 npm run "deploy"') // [['cd', 'web'], ['npm', 'run', 'deploy']]
 */
export function splitShellCommand(line: string): string[][] {
  // A command made of assignments alone stays in the result as an empty list: "A=1" gives [[]].
  return new ShellScanner(line).scan().map(withoutAssignments);
}

/**
 * Queued where "<<" opens it, because its body begins only after the next newline.
 */
interface HereDocument {
  delimiter: string;
  stripsTabs: boolean;
}

/**
 * The lone "<" becomes part of a word, so "cat <in" gives "cat" and "<in". The doubled form never
 * gets here, as #step tests for it first.
 */
const plainRun = /[^\s'"\\;|&<]+|</y;
/**
 * A here-string fails to match, since the third "<" can begin no delimiter; that ends the scan.
 */
const hereDocumentOpening = /<<(-?)\s*(?:'([^']+)'|"([^"]+)"|([\w-]+))/y;

class ShellScanner {
  readonly #line: string;
  /**
   * May move past the end, after a trailing backslash for example, so loops compare with < and not
   * for equality.
   */
  #position = 0;
  /** Undefined until a word has started; an empty pair of quotes starts an empty one. */
  #word: string | undefined;
  #words: string[] = [];
  readonly #commands: string[][] = [];
  readonly #hereDocuments: HereDocument[] = [];

  constructor(line: string) {
    this.#line = line;
  }

  scan(): string[][] {
    while (this.#position < this.#line.length) {
      // Returns without closing the open command, so its words are dropped: 'ls; echo "x' gives
      // only [['ls']].
      if (!this.#step()) return this.#commands;
    }
    // The last command usually has no separator to finish it.
    this.#endCommand();
    return this.#commands;
  }

  /** Reads the next piece of the line; false when the rest cannot be followed. */
  #step(): boolean {
    const character = this.#line.charAt(this.#position);
    if (character === "'") return this.#readSingleQuoted();
    if (character === '"') return this.#readDoubleQuoted();
    if (this.#line.startsWith('<<', this.#position)) return this.#queueHereDocument();

    if (character === '\\') {
      this.#readEscape();
    } else if (character === '#' && this.#word === undefined) {
      // Stops at the newline without consuming it, so that the newline still ends the command and
      // starts any queued bodies.
      this.#position = this.#endOfLine();
    } else if (';|&\n'.includes(character)) {
      // For "&&" the second character ends a command without words, which is not recorded.
      this.#endCommand();
      this.#position++;
      // Bodies follow in the order of their openings. splice(0) empties the queue, and every stops
      // at the first body that has no end.
      if (character === '\n') return this.#hereDocuments.splice(0).every((document) => this.#skipBody(document));
    } else {
      this.#readPlainTextOrSpace();
    }
    return true;
  }

  #readSingleQuoted(): boolean {
    const closing = this.#line.indexOf("'", this.#position + 1);
    if (closing < 0) return false;
    this.#append(this.#line.slice(this.#position + 1, closing));
    this.#position = closing + 1;
    return true;
  }

  #readDoubleQuoted(): boolean {
    const start = this.#position + 1;
    let closing = start;
    // A backslash takes the next character with it, so an escaped quote does not close the string.
    // The step of two can overshoot the end.
    while (closing < this.#line.length && this.#line[closing] !== '"') closing += this.#line[closing] === '\\' ? 2 : 1;
    if (closing >= this.#line.length) return false;
    // Drops the backslash before a quote, backslash, dollar or backtick, and removes an escaped
    // newline entirely; other backslashes stay.
    this.#append(this.#line.slice(start, closing).replace(/\\(?:(["\\$`])|\n)/g, '$1'));
    this.#position = closing + 1;
    return true;
  }

  #readEscape(): void {
    const escaped = this.#line[this.#position + 1];
    // An escaped newline joins two lines and adds nothing to the word.
    if (escaped !== undefined && escaped !== '\n') this.#append(escaped);
    this.#position += 2;
  }

  #readPlainTextOrSpace(): void {
    const run = this.#take(plainRun);
    if (run) {
      this.#append(run[0]);
    } else {
      this.#endWord();
      this.#position++;
    }
  }

  #queueHereDocument(): boolean {
    const opening = this.#take(hereDocumentOpening);
    if (!opening) return false;
    const [, dash, singleQuoted, doubleQuoted, bare = ''] = opening;
    // The rest of the line still belongs to the command line: "cat <<EOF | sort" gives "cat" and
    // "sort", and the delimiter is no word.
    this.#endWord();
    this.#hereDocuments.push({ delimiter: singleQuoted ?? doubleQuoted ?? bare, stripsTabs: dash === '-' });
    return true;
  }

  #skipBody({ delimiter, stripsTabs }: HereDocument): boolean {
    while (this.#position < this.#line.length) {
      const end = this.#endOfLine();
      const bodyLine = this.#line.slice(this.#position, end).replace(/\r$/, '');
      // Moves on before the comparison, so that scanning resumes behind the delimiter line.
      this.#position = end + 1;
      if ((stripsTabs ? bodyLine.replace(/^\t+/, '') : bodyLine) === delimiter) return true;
    }
    return false;
  }

  #take(stickyPattern: RegExp): RegExpExecArray | null {
    // The patterns are shared by all scanners, so the start is set anew before each match.
    stickyPattern.lastIndex = this.#position;
    const match = stickyPattern.exec(this.#line);
    if (match) this.#position += match[0].length;
    return match;
  }

  #endOfLine(): number {
    const newline = this.#line.indexOf('\n', this.#position);
    return newline < 0 ? this.#line.length : newline;
  }

  #append(text: string): void {
    this.#word = (this.#word ?? '') + text;
  }

  #endWord(): void {
    if (this.#word !== undefined) this.#words.push(this.#word);
    this.#word = undefined;
  }

  #endCommand(): void {
    this.#endWord();
    if (this.#words.length > 0) this.#commands.push(this.#words);
    // A new array is needed, because #commands now holds the old one.
    this.#words = [];
  }
}

function withoutAssignments(words: string[]): string[] {
  const command = fromFirstNonAssignment(words);
  // Assignments may stand on both sides of env: "A=1 env B=2 npm test" gives "npm test".
  return command[0] === 'env' ? fromFirstNonAssignment(command.slice(1)) : command;
}

function fromFirstNonAssignment(words: string[]): string[] {
  const start = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word));
  return start < 0 ? [] : words.slice(start);
}
