export const WEB_TABS = ['memory', 'plans', 'skills'] as const;

const PAGE_PATH = /^\/app\/[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\/feryl$/i;

/** Whether a link leads to an account's memory-sync page on the service's own site, and carries nothing else. */
export function checkWebAppLink(link: string, allowedOrigins: readonly string[]): boolean {
  const url = link.length <= 512 && URL.parse(link);
  if (!url) return false;
  const isLocal = url.protocol === 'http:' && ['localhost', '127.0.0.1'].includes(url.hostname);
  const query = [...url.searchParams];
  return (
    (url.protocol === 'https:' || isLocal) &&
    !(url.username || url.password || url.hash) &&
    allowedOrigins.includes(url.origin) &&
    PAGE_PATH.test(url.pathname) &&
    query.length <= 1 &&
    query.every(([name, value]) => name === 'tab' && WEB_TABS.some((tab) => tab === value))
  );
}
