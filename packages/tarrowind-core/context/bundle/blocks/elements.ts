// The lines of the tagged form. Nothing is escaped here: each caller decides for each value.

/** Written in their order; an undefined value leaves its attribute out. */
export type Attributes = Record<string, string | number | boolean | undefined>;

function openingLine(indent: number, name: string, attributes: Attributes = {}): string {
  return `${tagStart(indent, name, attributes)}>`;
}

function closingLine(indent: number, name: string): string {
  return `${' '.repeat(indent)}</${name}>`;
}

export function emptyElement(indent: number, name: string, attributes: Attributes): string {
  return `${tagStart(indent, name, attributes)} />`;
}

export function oneLineElement(indent: number, name: string, content: string, attributes: Attributes = {}): string {
  return `${openingLine(indent, name, attributes)}${content}</${name}>`;
}

export function container(indent: number, name: string, content: string[], attributes: Attributes = {}): string[] {
  return [openingLine(indent, name, attributes), ...content, closingLine(indent, name)];
}

function tagStart(indent: number, name: string, attributes: Attributes): string {
  let tag = `${' '.repeat(indent)}<${name}`;
  for (const key in attributes) {
    if (attributes[key] !== undefined) tag += ` ${key}="${attributes[key]}"`;
  }
  return tag;
}
