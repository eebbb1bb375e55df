/** The parsers of C# and Python, each made at its first use. One that could not be made fails every later use alike. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Node, Parser } from 'web-tree-sitter';

const installed = createRequire(import.meta.url).resolve;

/** In pages of 64 KiB, so 512 MiB at most: room for some 4 MB of dense code. */
const MEMORY = { initial: 512, maximum: 8192 };

let parsers = newParsers();

export const csharpParser = () => parsers.csharp();
export const pythonParser = () => parsers.python();

/** Takes what is wanted from a text's tree, which is then freed: the garbage collector does not see its memory. */
export function readTree<T>(parser: Parser, text: string, take: (root: Node) => T): T | undefined {
  try {
    const tree = parser.parse(text);
    const taken = tree ? take(tree.rootNode) : undefined;
    tree?.delete();
    return taken;
  } catch (error) {
    if (!(error instanceof WebAssembly.RuntimeError || error instanceof RangeError)) throw error;
    // Even a small broken file can use up the runtime's memory, and then it parses nothing ever again.
    parsers = newParsers();
    return undefined;
  }
}

function newParsers() {
  const runtime = once(loadRuntime);
  const parserOf = (grammarFile: () => string) =>
    once(async () => {
      const { Language, Parser } = await runtime();
      return new Parser().setLanguage(await Language.load(grammarFile()));
    });
  return {
    csharp: parserOf(() => locateGrammar('tree-sitter-c-sharp', 'tree-sitter-c_sharp.wasm')),
    python: parserOf(() =>
      locateGrammar('tree-sitter-python', 'tree-sitter-python.wasm', '../cli/tree-sitter-python.js'),
    ),
  };
}

/** Not by `import`: the module holds one runtime for good, so a new runtime takes a new copy of it. */
async function loadRuntime() {
  const require = createRequire(import.meta.url);
  const treeSitter: typeof import('web-tree-sitter') = require('web-tree-sitter');
  delete require.cache[installed('web-tree-sitter')];
  const options = { locateFile: locateTreeSitterRuntime, wasmMemory: new WebAssembly.Memory(MEMORY) };
  await treeSitter.Parser.init(options);
  return treeSitter;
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
