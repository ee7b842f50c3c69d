import type { MouseEvent } from 'react';
import { openViewer } from '../client/loading/loaders.ts';

const OUTSIDE = new Set(['http:', 'https:', 'mailto:']);
const LOCAL_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);
/** Paths of downloads, files and agents' screens, which the daemon serves itself. */
const DAEMON_PATHS = ['/api/', '/file/', '/computer/'];
const ARTIFACT_ID = /\bart_[0-9a-f]{6,}\b/i;

/**
 * Whether a link in untrusted text may be clickable: it opens a web page, a mail or a place in this page. Show anything
 * else, scripts above all, as text.
 */
export function isSafeLink(href: string | null | undefined): href is string {
  const url = href ? parse(href) : null;
  return url !== null && (OUTSIDE.has(url.protocol) || isInPage(url));
}

/** Whether a text is the address of a web page or service, which a browser may open. */
export function isHttpUrl(text: string | null | undefined): text is string {
  return /^https?:\/\//i.test(text ?? '');
}

/**
 * Handles a click on any link. Artifacts open in the viewer, and addresses of this page change the route. The browser
 * handles everything else, including clicks that open a new tab or window.
 */
export function handleInAppLink(event: MouseEvent, href: string | null | undefined): void {
  if (!href || event.defaultPrevented || event.button !== 0) return;
  if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
  const url = parse(href);
  if (!url || !(isInPage(url) || LOCAL_HOSTS.has(url.hostname))) return;
  if (DAEMON_PATHS.some((path) => url.pathname.startsWith(path))) return;

  const [artifact] = ARTIFACT_ID.exec(url.pathname + url.hash) ?? [];
  if (artifact) {
    event.preventDefault();
    openViewer({ type: 'artifact', id: artifact.toLowerCase() });
  } else if (isInPage(url) && url.hash.startsWith('#/')) {
    event.preventDefault();
    location.hash = url.hash;
  }
}

function parse(href: string): URL | null {
  try {
    return new URL(href, location.href);
  } catch {
    return null;
  }
}

/** Compares host and protocol instead of the origin, because all addresses without a host have the origin "null". */
function isInPage(url: URL): boolean {
  return url.host !== '' && url.host === location.host && url.protocol === location.protocol;
}
