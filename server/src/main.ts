import { createServer } from 'node:http';
import { VERSION } from '@norv/shared/version';
import { serveStatic } from './http/static-web.ts';
import { rootPath } from './root.ts';

const host = process.env.NORV_HOST || '127.0.0.1';
const port = Number(process.env.NORV_PORT || 4317);
const webDir = rootPath('web', 'dist');

const server = createServer((request, response) => {
  const [path = '/'] = (request.url ?? '/').split('?');
  if (path === '/api/health') return json(200, { ok: true, version: VERSION });
  if (path.startsWith('/api/')) return json(404, { error: 'Unbekannter Endpunkt' });
  serveStatic(response, webDir, path).catch(() => json(400, { error: 'Ungültige Adresse' }));

  function json(status: number, body: object): void {
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' });
    response.end(JSON.stringify(body));
  }
});

server.on('error', (error: NodeJS.ErrnoException) => {
  const cause = error.code === 'EADDRINUSE' ? 'Der Port ist schon belegt.' : error.message;
  console.error(`[norvd] ${host}:${port} lässt sich nicht öffnen. ${cause} Ein anderer Port: NORV_PORT=4400`);
  process.exit(1);
});
server.listen(port, host, () => console.log(`[norvd] läuft auf http://${host}:${port}`));

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.on(signal, () => {
    server.close();
    server.closeAllConnections();
    process.exit(0);
  });
}
