/** The parsers of C# and Python, each made at its first use. One that could not be made fails every later use alike. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Node, Parser } from 'web-tree-sitter';

const installed = createRequire(import.meta.url).resolve;

const runtime = once(async () => {
  const treeSitter = await import('web-tree-sitter');
  await treeSitter.Parser.init({ locateFile: locateTreeSitterRuntime });
  return treeSitter;
});

export const csharpParser = once(() => createParser(locateGrammar('tree-sitter-c-sharp', 'tree-sitter-c_sharp.wasm')));
export const pythonParser = once(() =>
  createParser(locateGrammar('tree-sitter-python', 'tree-sitter-python.wasm', '../cli/tree-sitter-python.js')),
);

/** Takes what is wanted from a text's tree, which is then freed: the garbage collector does not see its memory. */
export function readTree<T>(parser: Parser, text: string, take: (root: Node) => T): T | undefined {
  const tree = parser.parse(text);
  if (!tree) return undefined;
  try {
    return take(tree.rootNode);
  } finally {
    tree.delete();
  }
}

async function createParser(grammarFile: string): Promise<Parser> {
  const { Language, Parser } = await runtime();
  return new Parser().setLanguage(await Language.load(grammarFile));
}

function locateTreeSitterRuntime(): string {
  return inWasmFolder('tree-sitter.wasm') ?? installed('web-tree-sitter/web-tree-sitter.wasm');
}

function locateGrammar(packageName: string, file: string, elsewhere?: string): string {
  return inWasmFolder(file) || (elsewhere && inWasmFolder(elsewhere)) || installed(`${packageName}/${file}`);
}

function inWasmFolder(name: string): string | undefined {
  const folder = process.env.VEXTAL_WASM_DIR;
  return folder && existsSync(join(folder, name)) ? join(folder, name) : undefined;
}

function once<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined;
  return () => {
    made ??= Promise.try(make);
    return made;
  };
}
