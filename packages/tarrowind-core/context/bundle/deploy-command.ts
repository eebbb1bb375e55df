import { splitShellCommand } from './shell-words.ts';

const deployScript = /^(?:[\w./-]*\/)?deploy(?:-(?:web|admin|prod|mcp|scanners)(?:-local)?)?(?:\.[a-z]+)?$/i;
const deployPackageScript = /^deploy(?::[\w-]+)?$/;
const deployRemote = /^\S*(?:deploy|prod|production|heroku)$/;
const deployWorkflow = /\b(?:deploy|prod|production|release)\b/i;

/** Whether a shell line runs a deploy, as opposed to merely mentioning one in a quote, comment or here-document. */
export function isDeployCommand(command: string | null | undefined): boolean {
  if (!command) return false;
  return splitShellCommand(command).some((words) => isDeploySimpleCommand(words) || isDeployWorkflowRun(words));
}

/** Whether the words of one command run a deploy script or tool, or push to a deploy remote. */
export function isDeploySimpleCommand([program = '', first = '', second = '']: readonly string[]): boolean {
  if (deployScript.test(program === 'bash' || program === 'sh' ? first : program)) return true;
  switch (program) {
    case 'az':
      return first === 'webapp' && second === 'deploy';
    case 'azd':
    case 'fly':
    case 'flyctl':
    case 'sst':
    case 'serverless':
    case 'sls':
    case 'make':
      return first === 'deploy';
    case 'vercel':
      return first === 'deploy' || first === '--prod';
    case 'wrangler':
      return first === 'deploy' || first === 'publish';
    case 'npm':
    case 'pnpm':
    case 'yarn':
      return deployPackageScript.test(first === 'run' ? second : first);
    case 'git':
      return first === 'push' && deployRemote.test(second);
    default:
      return false;
  }
}

export function isDeployWorkflowRun([program, noun, verb, workflow = '']: readonly string[]): boolean {
  return program === 'gh' && noun === 'workflow' && verb === 'run' && deployWorkflow.test(workflow);
}
