/** Which names a model may see, and which files are never recorded or read back. */
import { FileRefusal } from './file-refusal.ts';
import { boundedRepoPath } from './repo-paths.ts';

const DEPENDENCY_FOLDERS = new Set(['node_modules', 'vendor', 'dist', 'build']);
const SECRET_WORD = /(^|[-_.])(credentials?|secrets?|private[-_]?key)($|[-_.])/i;
const KEY_FILE = /\.(pem|key|p12|pfx|jks|keystore|kdbx|gpg)$|^id_(rsa|dsa|ecdsa|ed25519)/i;
const SENSITIVE_NAMES = [
  KEY_FILE,
  /^\.(env|git-credentials)|\.asc$/i,
  /^\.(ssh|aws|gnupg|kube|docker|azure|gcloud|npmrc|netrc|pypirc|pgpass|htpasswd)$/i,
  /secret|credential|private[-_.]?key/i,
];

export function isExcludedProjectName(name: string): boolean {
  return name.startsWith('.') || DEPENDENCY_FOLDERS.has(name) || SECRET_WORD.test(name) || KEY_FILE.test(name);
}

/** Whether a coding run may read or edit a path, or name it as a command's input. */
export function isVisibleProjectFile(path: unknown): path is string {
  const bounded = boundedRepoPath(path);
  return !!bounded && !bounded.includes('\x7f') && !bounded.toLowerCase().split('/').some(isExcludedProjectName);
}

export function checkVisibleProjectFile(path: unknown): asserts path is string {
  if (!isVisibleProjectFile(path)) {
    throw new FileRefusal('Choose a visible project file, without credentials or control files.');
  }
}

/** Errs on the side of caution: "secretary.md" is sensitive too. */
export function isSensitivePath(path: string): boolean {
  return path.split('/').some((name) => SENSITIVE_NAMES.some((pattern) => pattern.test(name)));
}
