export const SHARE_GONE_TEXT = 'Diesen Link gibt es nicht (mehr).';

/**
 * The answer to every link that does not work. It is always the same, so that nobody can find out which links existed.
 */
export const SHARE_GONE_HTML = `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex, nofollow">
<title>Link ungültig</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #fff; color: #666;
  font: 16px/1.5 system-ui, sans-serif; text-align: center; }
p { padding: 24px; }
@media (prefers-color-scheme: dark) { body { background: #161616; color: #a3a3a3; } }
</style>
</head>
<body><p>${SHARE_GONE_TEXT}</p></body>
</html>
`;

export const SHARE_GONE_CSP =
  "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";
