/** The pages and routes of an app that names them by its folders. */

export const ROUTE_FILE = /apps\/.+\/app\/api\/.+\/route\.[tj]sx?$/;
export const COMPONENT_PAGE = /apps\/.+\/app\/.+\/page\.(?:tsx?|jsx)$/;
export const ANY_PAGE = /(?:^|\/)app\/(?:.*\/)?page\.[tj]sx?$/;

const HTTP_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS', 'HEAD'];

export function exportedHttpMethods(text: string): string[] {
  const exported = new Set(text.matchAll(/export\s+(?:async\s+)?function\s+(\w+)/g).map(([, name]) => name));
  return HTTP_METHODS.filter((method) => exported.has(method));
}

/** @example pageName('apps/web/app/dashboard/[team]/page.tsx') // '/dashboard/<team>' */
export function pageName(path: string): string {
  const address = path.replace(/^(?:[^/]*\/)*?app\//, '/').replace(/\/page\.[tj]sx?$/, '');
  return withParameters(address) || '/';
}

/** @example apiRouteName('apps/web/app/api/files/[...path]/route.ts') // '/api/files/:rest' */
export function apiRouteName(path: string): string {
  const address = path.replace(/^.*?\/app\//, '/').replace(/\/route\.[tj]sx?$/, '');
  return withParameters(address.replace(/\[\.\.\.\w+\]/g, ':rest'));
}

function withParameters(address: string): string {
  return address.replace(/\[(\w+)\]/g, '<$1>');
}
