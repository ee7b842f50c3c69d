/**
 * The page that a read-only link opens. It belongs to the daemon, and shows the page that an agent built in a frame.
 */

import { ARTIFACT_SANDBOX } from '@norv/shared/sandbox';
import { escapeHtml } from '@norv/shared/text';
import { scriptValue, sourceOf } from '#base/page-script.ts';
import { frameScript } from './frame-script.ts';
import { SHARE_GONE_TEXT } from './gone-page.ts';
import { ARTIFACT_LINK_LIMITS } from './types.ts';

const SCRIPT = sourceOf(frameScript);

const STYLE = `
html, body { margin: 0; height: 100%; overflow: hidden; background: #fff; color: #666;
  font: 16px/1.5 system-ui, sans-serif; }
/* The badge stands below the page. On top of it, it would cover the page's own messages. */
body { display: flex; flex-direction: column; }
#newer { padding: 6px 12px; background: #eee; color: #333; font-size: 14px; }
#newer button { padding: 4px 10px; font: inherit; }
#page { flex: 1; min-height: 0; }
iframe { display: block; width: 100%; height: 100%; border: 0; background: #fff; }
#badge { align-self: flex-end; box-sizing: border-box; max-width: min(560px, 100vw - 24px);
  margin: 8px calc(12px + env(safe-area-inset-right)) calc(12px + env(safe-area-inset-bottom)) 12px;
  padding: 6px 10px; border-radius: 8px; background: rgb(20 20 20 / 88%); color: #eee;
  border: 1px solid rgb(255 255 255 / 18%); font-size: 12px; line-height: 1.4; overflow-wrap: anywhere; }
#badge b, #badge span { display: block; }
#badge .warning { color: #ffc24d; }
#gone { display: grid; place-items: center; height: 100%; text-align: center; }
#gone p { padding: 24px; }
[hidden] { display: none !important; }
@page { size: A4; margin: 12mm; }
/* The script tells how large the page in the frame is. On paper, all of it is shown, reduced to the paper's width. */
@media print {
  #newer { display: none; }
  html, body { display: block; height: auto; overflow: visible; background: none; }
  html[data-sized] #page { height: calc(var(--page-height) * var(--page-scale) * 1px); overflow: hidden; }
  html[data-sized] iframe { width: calc(var(--page-width) * 1px); height: calc(var(--page-height) * 1px);
    transform: scale(var(--page-scale)); transform-origin: 0 0; }
}
@media (prefers-color-scheme: dark) {
  html, body, iframe { background: #161616; }
  html, body { color: #a3a3a3; }
}
`;

export interface FramePageValues {
  nonce: string;
  title: string;
  /** The name of the agent that built the shown page. */
  author: string;
  /** The address of the agent's page. It works only once. */
  pagePath: string;
  dataPath: string;
  version: number;
  /** Whether the page has data that its visitors do not see. */
  isPartial: boolean;
}

/** Builds the frame page. Escape title and author, because agents wrote them. */
export function framePage(values: FramePageValues): string {
  const { nonce, title, author, pagePath, dataPath, version, isPartial } = values;
  const settings = scriptValue({ dataPath, version, pollMs: ARTIFACT_LINK_LIMITS.pollMs });
  return `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
<meta name="robots" content="noindex, nofollow">
<meta name="referrer" content="no-referrer">
<meta name="color-scheme" content="light dark">
<title>${escapeHtml(title)}</title>
<style nonce="${nonce}">${STYLE}</style>
</head>
<body>
<div id="newer" role="status" hidden><b id="outdated" hidden>Hier ist nicht mehr alles aktuell.</b> In der neuen Fassung beginnst du von vorn.
<button type="button">Neue Fassung — anzeigen</button></div>
<div id="page"><iframe title="${escapeHtml(title)}" src="${pagePath}" sandbox="${ARTIFACT_SANDBOX}" referrerpolicy="no-referrer"></iframe></div>
<div id="badge" role="status">
<b>Inhalt von ${escapeHtml(author)} — nicht von Norvd. Gib hier keine Passwörter ein.</b>
<span id="partial"${isPartial ? '' : ' hidden'}>Diese Seite zeigt hier nicht alle Angaben.</span>
<span id="status">Nur lesen</span>
</div>
<div id="gone" hidden><p>${SHARE_GONE_TEXT}</p></div>
<script nonce="${nonce}">(${SCRIPT})(${settings});</script>
</body>
</html>
`;
}

/**
 * The content policy of the frame page. The frame can load the agent's page and nothing else, even if that page tries
 * to open another address.
 */
export function framePolicy(nonce: string, host: string, pagePath: string): string {
  // IPv6 addresses are not allowed in a policy.
  const page = host.startsWith('[') ? "'self'" : host + pagePath;
  return [
    "default-src 'none'",
    `script-src 'nonce-${nonce}'`,
    `style-src 'nonce-${nonce}'`,
    "connect-src 'self'",
    `frame-src ${page}`,
    "img-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}
