import { componentDirectory, foldersOfOthers } from '../discovery/component-folders.ts';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { Analysis, ComponentAnalyzer, ScanComponent } from '../records.ts';
import { type ComponentScripts, MAX_FILES, neighbours, scriptsOf } from './component-scripts.ts';
import type { Compiler } from './project.ts';

/**
 * Follows imports and calls with the compiler's own symbols. Components under one tsconfig are read together, so that
 * what they share is read once, but never more scripts at a time than a single component may have.
 */
export function typeScriptAnalyzer(
  tree: FolderTree,
  components: readonly ScanComponent[],
): ComponentAnalyzer & Disposable {
  const all = components.map((each) => scriptsOf(tree, componentDirectory(each), foldersOfOthers(each, components)));
  const ready = new Map<string, Analysis>();
  let compiler: Compiler | undefined;
  const closeCompiler = () => {
    compiler?.[Symbol.dispose]();
    compiler = undefined;
  };

  async function analyze(together: readonly ComponentScripts[]): Promise<void> {
    const [{ Compiler }, { analyzeTogether }] = await Promise.all([import('./project.ts'), import('./together.ts')]);
    const isNew = !compiler;
    compiler ??= new Compiler(tree);
    try {
      for (const [{ folder }, analysis] of analyzeTogether(compiler, tree, together)) ready.set(folder, analysis);
    } catch (error) {
      closeCompiler();
      if (together.length === 1 && isNew) throw error;
      // One of them may have ended the compiler, or what it held of earlier ones, or the system for want of memory. Those
      // that are left out come when they are asked for.
      await analyze(together.slice(0, Math.ceil(together.length / 2)));
    }
  }

  return {
    name: 'typescript',
    async analyzeComponent(folder) {
      const [component, ...following] = all.slice(all.findIndex((each) => each.folder === folder));
      if (!component || component.paths.length > MAX_FILES) return { status: 'partial', facts: null };
      const hasScripts = component.paths.length > 0;
      if ((hasScripts || component.tsconfig) && !ready.has(folder)) {
        // Without scripts, a failure has left nothing unread.
        await analyze([component, ...neighbours(component, following)]).catch((error) => {
          if (hasScripts) throw error;
        });
      }
      return ready.get(folder) ?? { status: 'empty', facts: null };
    },
    [Symbol.dispose]: closeCompiler,
  };
}
