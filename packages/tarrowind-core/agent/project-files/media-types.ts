export const UNKNOWN_MEDIA_TYPE = 'application/octet-stream';

const EXTENSIONS: Record<string, string> = {
  'text/markdown; charset=utf-8': 'md markdown',
  'text/html; charset=utf-8': 'html htm',
  'text/css; charset=utf-8': 'css',
  'text/csv; charset=utf-8': 'csv',
  'application/json; charset=utf-8': 'json',
  'application/xml; charset=utf-8': 'xml',
  'image/svg+xml; charset=utf-8': 'svg',
  'text/plain; charset=utf-8':
    'txt log ts tsx js jsx mjs cjs py rb go rs java kt swift c h cc cpp hpp cs php sh bash zsh sql yml yaml toml ini ' +
    'cfg conf gitignore lock vue svelte graphql proto tf diff patch',
  'image/png': 'png',
  'image/jpeg': 'jpg jpeg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'application/gzip': 'gz',
  'application/wasm': 'wasm',
};

const MEDIA_TYPES = new Map(
  Object.entries(EXTENSIONS).flatMap(([type, extensions]) => extensions.split(' ').map((one) => [one, type] as const)),
);

export function mediaTypeOf(path: string): string {
  const dot = path.lastIndexOf('.');
  const extension = dot > path.lastIndexOf('/') ? path.slice(dot + 1) : '';
  return MEDIA_TYPES.get(extension.toLowerCase()) ?? UNKNOWN_MEDIA_TYPE;
}
