/** HTTP or HTTPS, without name, password, query or fragment. */
export function isBareWebAddress(url: URL): boolean {
  return ['http:', 'https:'].includes(url.protocol) && !(url.username || url.password || url.search || url.hash);
}

/** Ready for "/" and a path. An empty "?" or "#" goes too: it would swallow that path. */
export function baseAddress({ origin, pathname }: URL): string {
  let end = pathname.length;
  while (pathname[end - 1] === '/') end--;
  return origin + pathname.slice(0, end);
}
