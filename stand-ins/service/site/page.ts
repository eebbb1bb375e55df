/*
 * Renders the HTML pages that a browser gets, as replies ready to send. `page` puts a title and
 * some content into one fixed frame with its style inline, and `standInPage` fills that frame with
 * a fixed text; the sign-in confirmation uses the same frame for its own content.
 */
import type { Reply } from '../http/route.ts';

/**
 * The style sits inside the page because the content policy below admits inline styles but no
 * stylesheet from an address. `light-dark()` works only with the `color-scheme` set on the root.
 */
const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: light-dark(#f3f5f7, #14181d); }
  main { box-sizing: border-box; width: min(26rem, 92vw); padding: 2.25rem; border-radius: 1rem; text-align: center;
    background: light-dark(#fff, #1e242b); box-shadow: 0 1px 2px #0002, 0 12px 40px #0001; }
  header { font-size: .8rem; font-weight: 700; letter-spacing: .14em; color: light-dark(#0b6e75, #62cdd4); }
  h1 { margin: .5rem 0; font-size: 1.45rem; }
  p, footer { text-wrap: balance; color: light-dark(#55606b, #a4afba); }
  .code { margin: 1.5rem 0 1rem; padding: .9rem; border-radius: .6rem; font: 600 1.9rem ui-monospace, monospace;
    letter-spacing: .1em; color: CanvasText; background: light-dark(#f3f5f7, #14181d); }
  button { width: 100%; padding: .75rem; border: 0; border-radius: .6rem; font: inherit; font-weight: 600;
    color: #fff; background: #0b6e75; cursor: pointer; }
  button:hover { background: #095a60; }
  button:focus-visible { outline: 2px solid #62cdd4; outline-offset: 2px; }
  footer { margin-top: 1.5rem; padding-top: 1rem; border-top: 1px solid #8883; font-size: .8rem; }`;

/** A small page in the stand-in's one frame. Title and content are HTML: never pass what a request brought. */
export function page(title: string, content: string, status = 200): Reply {
  // The policy blocks scripts, images and framing by other pages. Forms still work, since
  // `form-action` does not fall back to `default-src`; the sign-in confirmation depends on that.
  return {
    status,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    },
    body: `<!doctype html>
<html lang="en">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>${STYLE}</style>
<main>
  <header>VEXTAL</header>
  <h1>${title}</h1>
  ${content}
  <footer>Local stand-in. Nothing leaves this computer.</footer>
</main>
</html>`,
  };
}

/** What the web app and the site show at every address. */
export function standInPage(): Reply {
  // Sent with the default status 200, so callers must first sort out file paths that should give a
  // 404.
  return page(
    'This is the stand-in',
    '<p>With the real service, this link opens Vextal on the web. The stand-in only answers what Tarrowind asks.</p>',
  );
}
