interface Kind<Item> {
  /** "agent": the command that lists them is its plural. */
  name: string;
  load(): Promise<Item[]>;
  label(item: Item): string;
  /** What to do when there is none. */
  none: string;
}

/** A numbered list. A number means what it meant when the list was last shown. */
export class Choices<Item> {
  readonly #kind: Kind<Item>;
  #shown: Item[] = [];

  constructor(kind: Kind<Item>) {
    this.#kind = kind;
  }

  async list(): Promise<string> {
    const { load, label, none } = this.#kind;
    this.#shown = await load();
    return this.#shown.map((item, at) => `  ${at + 1}  ${label(item)}`).join('\n') || none;
  }

  async pick(number = ''): Promise<Item> {
    const { name, none } = this.#kind;
    if (this.#shown.length === 0) await this.list();
    const item = this.#shown[Number(number) - 1];
    if (item) return item;
    throw new Error(this.#shown.length === 0 ? none : `Give the number of one of the ${name}s: "${name}s" lists them.`);
  }
}
