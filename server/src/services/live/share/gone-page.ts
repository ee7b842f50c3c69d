export const SHARE_GONE_TEXT = 'Diesen Link gibt es nicht (mehr).';

/**
 * The answer to every link that does not work. It is always the same, so that nobody can find out which links existed.
 */
export const SHARE_GONE_HTML = plainPage('Link ungültig', SHARE_GONE_TEXT);

/** The answer while too many people open a link at once. The page tries again by itself. */
export const SHARE_BUSY_HTML = plainPage(
  'Gleich geht es weiter',
  'Gerade öffnen sehr viele diese Seite. Sie lädt in etwa einer Minute von selbst.',
  '<meta http-equiv="refresh" content="15">\n',
);

export const SHARE_GONE_CSP =
  "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

function plainPage(title: string, text: string, head = ''): string {
  return `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex, nofollow">
${head}<title>${title}</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #fff; color: #666;
  font: 16px/1.5 system-ui, sans-serif; text-align: center; }
p { padding: 24px; }
@media (prefers-color-scheme: dark) { body { background: #161616; color: #a3a3a3; } }
</style>
</head>
<body><p>${text}</p></body>
</html>
`;
}
