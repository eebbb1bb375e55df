/** `node bare-loops.ts <folder> [cs|py]`: lists and reads every file once, and with a language parses it too. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { csharpParser, pythonParser } from '@tarrowind/core/scan-worker/syntax-trees/parsers.ts';

const [folder, language] = process.argv.slice(2);
const parser = language ? await (language === 'cs' ? csharpParser() : pythonParser()) : undefined;
for (const entry of readdirSync(folder!, { recursive: true, withFileTypes: true })) {
  if (!entry.isFile()) continue;
  const text = readFileSync(join(entry.parentPath, entry.name), 'utf8');
  parser?.parse(text)?.delete();
}
