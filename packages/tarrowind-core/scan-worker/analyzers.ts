/** Chooses an analyser for each component and runs it. */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { componentDirectory, foldersOfOthers } from './discovery/component-folders.ts';
import { extensionOf, type FolderTree } from './folders/folder-tree.ts';
import type { Analysis, ComponentAnalyzer, ComponentFacts, ScanComponent } from './records.ts';
import { csharpAnalyzer } from './syntax-trees/csharp-analyzer.ts';
import type { CSharpFiles } from './syntax-trees/csharp-file.ts';
import { pythonAnalyzer } from './syntax-trees/python-analyzer.ts';
import { typeScriptAnalyzer } from './typescript/analyzer.ts';
import { SCRIPT_EXTENSIONS } from './typescript/component-scripts.ts';

const ENOUGH_FILES = 400;

type Language = 'cs' | 'py' | 'tsjs';

/**
 * Takes the components one after another and returns their facts in the same order. Unless
 * `polyglot` is set, all go to the TypeScript analyser, and no files are counted.
 */
export async function analyzeComponents(
  tree: FolderTree,
  components: readonly ScanComponent[],
  csharp: CSharpFiles,
  polyglot: boolean,
): Promise<ComponentFacts[]> {
  // `using` disposes of this analyser when the function ends, even by an error, so each analysis
  // has to be awaited before that.
  using tsjs = typeScriptAnalyzer(tree, components);
  const analyzers = { tsjs, cs: csharpAnalyzer(tree, csharp), py: pythonAnalyzer(tree) };
  const all: ComponentFacts[] = [];
  for (const component of components) {
    const others = foldersOfOthers(component, components);
    const analyzer = analyzers[polyglot ? chooseAnalyzer(tree, componentDirectory(component), others) : 'tsjs'];
    all.push({ slug: component.slug, ...(await analyze(analyzer, component, others)), analyzerName: analyzer.name });
  }
  return all;
}

/**
 * Turns a failure into a result without facts, so one component can't stop the rest.
 */
async function analyze(analyzer: ComponentAnalyzer, component: ScanComponent, others: string[]): Promise<Analysis> {
  try {
    return await analyzer.analyzeComponent(componentDirectory(component), others);
  } catch (error) {
    console.error(`[run-scan] analyzer (${analyzer.name}) failed for ${component.slug}: ${errorMessage(error)}`);
    // The system may have ended the compiler for want of memory, and the code is there all the same.
    return { status: analyzer.name === 'typescript' ? 'partial' : 'empty', facts: null };
  }
}

function chooseAnalyzer(tree: FolderTree, folder: string, without: string[]): Language {
  const { cs, py, tsjs } = countLanguageFiles(tree, folder, without);
  // Ties go to TypeScript first, then C#: 5 C# and 5 script files give "tsjs", while 5 C#, 5
  // Python and 3 script files give "cs". With no files at all it is "tsjs".
  if (cs > tsjs && cs >= py) return 'cs';
  return py > tsjs && py > cs ? 'py' : 'tsjs';
}

function countLanguageFiles(tree: FolderTree, folder: string, without: string[]): Record<Language, number> {
  const counts = { cs: 0, py: 0, tsjs: 0 };
  // The running total is read at each call. At exactly 400 files a folder may still be entered, at
  // 401 no more, so the counts are a sample in large trees.
  const enters = (depth: number) => depth <= 8 && counts.cs + counts.py + counts.tsjs <= ENOUGH_FILES;
  for (const path of tree.files(folder, { skip: ['bin', 'obj'], without, enters })) {
    const extension = extensionOf(path).toLowerCase();
    if (extension === '.cs') counts.cs++;
    else if (extension === '.py') counts.py++;
    else if (SCRIPT_EXTENSIONS.has(extension)) counts.tsjs++;
  }
  return counts;
}
