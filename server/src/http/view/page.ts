/*
 * Builds the live view's whole document as one string, with no separate bundle for the browser.
 * The source texts of `viewScript` and `inputQueue` are written into a module script, which calls
 * the first with the VNC client class, the second and the base address. `keys.js` is a classic
 * script and so runs before that module, which is deferred until the document is parsed. The ids
 * `screen`, `status`, `note` and `drop` in the markup must match those that `viewScript` looks up,
 * because it falls back to the body for a missing one.
 */
import { scriptValue, sourceOf } from '#base/page-script.ts';
import { inputQueue } from './input-queue.ts';
import { viewScript } from './page-script.ts';

/**
 * The page with the live view of an agent's computer. `prefix` precedes all its addresses and is `/file` on a hidden
 * server.
 */
export function viewPage(agentId: string, prefix: string): string {
  // The escape keeps the id within one path segment: with the prefix `/file`, the id `a/b` gives
  // `/file/computer/a%2Fb`. `viewScript` appends its socket and request paths to the same value.
  const base = `${prefix}/computer/${encodeURIComponent(agentId)}`;
  return `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
<title>Computer</title>
<style>${STYLE}</style>
<script>window.ReactNativeWebView?.postMessage('{"norv":"status","status":"loading"}')</script>
<script src="${base}/keys.js"></script>
</head>
<body>
<div id="screen"></div>
<p id="status">Verbinde…</p>
<p id="note" role="status" aria-live="polite"></p>
<div id="drop" hidden><p>Loslassen: Dateien kommen in Downloads › Eingefügt</p></div>
<script type="module">
import RFB from ${scriptValue(`${base}/core/rfb.js`)};
${sourceOf(viewScript)}(RFB, ${sourceOf(inputQueue)}, ${scriptValue(base)});
</script>
</body>
</html>
`;
}

/** The page is dark in every theme, like other views that show a screen. */
const STYLE = `
:root { color-scheme: dark; }
html, body { height: 100%; margin: 0; overflow: hidden; background: #111110; color: #eeeeec; }
body { font: 13px/18px system-ui, sans-serif; }
p { margin: 0; }
[hidden] { display: none !important; }
#screen { position: fixed; inset: 0; }
#status { position: fixed; inset: 0; display: grid; place-items: center; color: #b8b8b2; pointer-events: none; }
#note { position: fixed; left: 50%; bottom: calc(16px + env(safe-area-inset-bottom)); transform: translateX(-50%);
  box-sizing: border-box; width: max-content; max-width: calc(100% - 32px); padding: 8px 12px; border-radius: 10px;
  background: #2d2d2a; box-shadow: 0 0 0 1px #43433f, 0 12px 32px -12px rgb(0 0 0 / .6); overflow-wrap: anywhere;
  pointer-events: none; }
#note:empty { padding: 0; box-shadow: none; }
#note.error { background: #331a18; color: #f49a92; box-shadow: 0 0 0 1px #6b302b; }
#drop { position: fixed; inset: 0; display: grid; place-items: center; background: rgb(17 17 16 / .7);
  pointer-events: none; }
#drop p { padding: 16px 24px; border: 1px dashed #96968f; border-radius: 10px; background: #1b1b19; }
`;
