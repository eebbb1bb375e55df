/** Markdown from a model, turned into plain elements within limits that hold whatever the model writes. */
import type { Image, ImageReference, Link, LinkReference, Nodes, Root, Table } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmStrikethroughFromMarkdown } from 'mdast-util-gfm-strikethrough';
import { gfmTableFromMarkdown } from 'mdast-util-gfm-table';
import { gfmTaskListItemFromMarkdown } from 'mdast-util-gfm-task-list-item';
import { gfmStrikethrough } from 'micromark-extension-gfm-strikethrough';
import { gfmTable } from 'micromark-extension-gfm-table';
import { gfmTaskListItem } from 'micromark-extension-gfm-task-list-item';
import type { AnswerElement, AnswerNode } from './answer-nodes.ts';

/**
 * Counted in UTF-16 units and checked before the parser starts. The other two limits are checked
 * only while its finished tree is converted.
 */
const MAX_LENGTH = 500_000;
const MAX_NODES = 20_000;
const MAX_DEPTH = 64;

/** The screen's own headings take the first two levels. */
const HEADINGS = { 1: 'h3', 2: 'h4', 3: 'h5', 4: 'h6', 5: 'h6', 6: 'h6' } as const;

/**
 * The element for these five types is just a tag around the children. A type added here also needs
 * its case in convert.
 */
const WRAPPERS = { paragraph: 'p', strong: 'strong', emphasis: 'em', delete: 'del', blockquote: 'blockquote' } as const;

/** Null for an answer that is too long, too large or too deep, or that cannot be parsed. */
export function parseAnswer(text: string): AnswerNode[] | null {
  if (text.length > MAX_LENGTH) return null;
  try {
    // Each extension comes as a pair: the first recognises the syntax, the second turns it into
    // tree nodes. One without the other does not work.
    const root = fromMarkdown(text, {
      extensions: [gfmTable(), gfmStrikethrough(), gfmTaskListItem()],
      mdastExtensions: [gfmTableFromMarkdown(), gfmStrikethroughFromMarkdown(), gfmTaskListItemFromMarkdown()],
    });
    // A new Conversion for each answer starts the node count at zero. An error thrown anywhere in
    // the walk ends in the catch below, so no half-converted answer is returned.
    return new Conversion(root).convert(root, 0);
  } catch {
    return null;
  }
}

class Conversion {
  readonly #targets: Map<string, string>;
  #nodes = 0;

  constructor(root: Root) {
    // Only definitions at the top level are collected, before the walk starts, because a reference
    // may stand above its definition. One inside a quote gives its references no target.
    const definitions = root.children.filter((node) => node.type === 'definition');
    this.#targets = new Map(definitions.map(({ identifier, url }) => [identifier, url]));
  }

  /**
   * Returns a list because a node may yield nothing, as a definition does, or many nodes, as the
   * root does. flatMap joins the lists in reading order.
   */
  convert(node: Nodes, depth: number): AnswerNode[] {
    this.#count();
    if (depth > MAX_DEPTH) throw new RangeError('The answer nests too deep.');
    // Tables leave before the children are converted. #table converts the cells itself, and doing
    // both would count them twice.
    if (node.type === 'table') return [this.#table(node, depth)];

    const children = 'children' in node ? node.children.flatMap((child) => this.convert(child, depth + 1)) : [];
    switch (node.type) {
      case 'paragraph':
      case 'strong':
      case 'emphasis':
      case 'delete':
      case 'blockquote':
        return [{ tag: WRAPPERS[node.type], children }];
      case 'heading':
        return [{ tag: HEADINGS[node.depth], children }];
      case 'inlineCode':
        return [{ tag: 'code', children: [node.value] }];
      case 'code':
        return [{ tag: 'pre', class: 'native-code-block', children: [{ tag: 'code', children: [node.value] }] }];
      // Raw HTML is kept as a string, which is later put in the page as text, so its tags show as
      // characters.
      case 'html':
        // Two blocks of it would run together.
        return [depth === 1 ? { tag: 'p', children: [node.value] } : node.value];
      case 'break':
        return [{ tag: 'br', children }];
      case 'thematicBreak':
        return [{ tag: 'hr', children }];
      case 'list':
        return [
          node.ordered
            ? { tag: 'ol', ...(node.start ? { start: node.start } : {}), children }
            : { tag: 'ul', children },
        ];
      case 'listItem':
        // An ordinary item has null here, not false, so only a real boolean makes a task item.
        return [typeof node.checked === 'boolean' ? taskItem(node.checked, children) : { tag: 'li', children }];
      case 'link':
      case 'linkReference':
        // The target is written out as text after the label: [docs](x) reads "docs (x)".
        return [{ tag: 'span', class: 'native-answer-link', children: [...children, this.#targetOf(node)] }];
      case 'image':
      case 'imageReference':
        return [`[Image: ${node.alt || 'image'}]${this.#targetOf(node)}`];
      default:
        // Plain text has a value. The root and table cells hand on their children without an
        // element of their own.
        return 'value' in node ? [node.value] : children;
    }
  }

  #count(): void {
    if (++this.#nodes > MAX_NODES) throw new RangeError('The answer has too many parts.');
  }

  /**
   * A direct link or image carries its url, a reference only an identifier to look up. Without a
   * target the label stands alone.
   */
  #targetOf(node: Link | LinkReference | Image | ImageReference): string {
    const target = 'url' in node ? node.url : this.#targets.get(node.identifier);
    return target ? ` (${target})` : '';
  }

  /**
   * Rows do not pass through convert, so they are counted here. Cells get depth + 2, as if table,
   * row and cell had each been a step down. The first row becomes the head.
   */
  #table(table: Table, depth: number): AnswerElement {
    const rows = table.children.map((row, place): AnswerElement => {
      this.#count();
      const tag = place === 0 ? 'th' : 'td';
      return { tag: 'tr', children: row.children.map((cell) => ({ tag, children: this.convert(cell, depth + 2) })) };
    });
    const sections: AnswerNode[] = [
      { tag: 'thead', children: rows.slice(0, 1) },
      { tag: 'tbody', children: rows.slice(1) },
    ];
    return { tag: 'div', class: 'native-answer-table', children: [{ tag: 'table', children: sections }] };
  }
}

/** The mark of a task-list item goes into its first paragraph, or it would stand on a line of its own. */
function taskItem(checked: boolean, children: AnswerNode[]): AnswerElement {
  const mark = checked ? '☑ ' : '☐ ';
  const [first, ...rest] = children;
  // An empty item, or one that begins with another block such as a list, gets the mark as bare
  // text in front.
  const startsWithText = typeof first === 'object' && first.tag === 'p';
  return {
    tag: 'li',
    class: 'native-answer-task',
    children: startsWithText ? [{ ...first, children: [mark, ...first.children] }, ...rest] : [mark, ...children],
  };
}
