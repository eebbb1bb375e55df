import { analyzeComponents } from './analyzers.ts';
import { discoverComponents } from './discovery/components.ts';
import { collectSignals, readmeProposals } from './discovery/signals.ts';
import { collectMarkdownDocs } from './documents/markdown-docs.ts';
import type { FolderTree } from './folders/folder-tree.ts';
import { collectFunctions } from './functions/collect.ts';
import type { Scan, ScanManifest } from './records.ts';
import { buildSqlSchema } from './sql/schema.ts';
import { CSharpFiles } from './syntax-trees/csharp-file.ts';

/** All that can be told of a folder, source excerpts included. With `polyglot`, C# and Python are analysed too. */
export async function runScan(tree: FolderTree, repositoryName: string, polyglot: boolean): Promise<Scan> {
  const csharp = new CSharpFiles(tree, polyglot);
  const manifest = await discoverRepository(tree, csharp, repositoryName);
  const componentFacts = await analyzeComponents(tree, manifest.components, csharp, polyglot);
  return { manifest, componentFacts, sqlSchema: buildSqlSchema(tree) };
}

async function discoverRepository(tree: FolderTree, csharp: CSharpFiles, name: string): Promise<ScanManifest> {
  const signals = collectSignals(tree, name);
  const components = discoverComponents(tree, signals);
  return {
    components,
    functions: await collectFunctions(tree, components, csharp),
    proposals: readmeProposals(signals),
    markdownDocs: collectMarkdownDocs(tree, components),
    signals: { ...signals, component_count: components.length },
  };
}
