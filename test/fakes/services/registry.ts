/** A stand-in for the public MCP registry on 127.0.0.1. Point a daemon to it with `NORV_MCP_REGISTRY`. */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';

/** The `server` object of an entry. */
interface RegistryEntry {
  name: string;
  /**
   * Copied into the answer as they are, over the null defaults that the server sets.
   */
  [field: string]: unknown;
}

/**
 * Apart from `status`, these answer with the default status 200, so a client notices the fault
 * only in the body. `satisfies` keeps the exact keys, from which `fault` takes its type.
 */
const FAULTS = {
  status: (response) => response.writeHead(503).end('Service Unavailable'),
  html: (response) => response.end('<html>Wartung</html>'),
  shape: (response) => response.end('{"servers":[{"server":{"title":"Ohne Namen"}}]}'),
  // Never ends the response: the client waits until it gives up or `close` cuts the connection.
  stall: (response) => response.write('{"servers":['),
  // Valid JSON with an empty list, but more than 5 MB long.
  huge: (response) => response.end(`{"servers":[],"padding":"${'x'.repeat(5_000_000)}"}`),
} satisfies Record<string, (response: ServerResponse) => unknown>;

export interface FakeRegistry {
  url: string;
  /** A search finds the entries whose name contains the query in any case. Tests may change the list. */
  entries: RegistryEntry[];
  /** While set, every request fails in this way. */
  fault: keyof typeof FAULTS | null;
  /**
   * Also holds requests that got a fault or a 404.
   */
  requests: URL[];
  close(): void;
}

/** Entries for the query `notiz`, from the worst hit to the best. */
const NOTE_ENTRIES: RegistryEntry[] = [
  {
    name: 'example.altnotiz/mcp',
    description: 'Notizen über den alten Transport.',
    remotes: [{ type: 'sse', url: 'https://mcp.altnotiz.example/sse', headers: null }],
  },
  {
    name: 'io.github.mia/notiz-lokal',
    description: 'Liest und schreibt Notizen in einem Ordner.',
    version: '1.4.2',
    repository: { url: 'https://code.example/mia/notiz-lokal', source: 'github', subfolder: null },
    packages: [
      {
        registryType: 'npm',
        identifier: '@mia/notiz-lokal',
        version: '1.4.2',
        fileSha256: null,
        transport: { type: 'stdio' },
        environmentVariables: [
          { name: 'NOTIZ_TOKEN', description: 'Zugang zum Notizbuch', isRequired: true, format: 'string' },
          { name: 'NOTIZ_ORDNER', default: 'Notizen', isSecret: null },
        ],
      },
    ],
  },
  {
    name: 'example.notizwerk/mcp',
    title: 'Notizwerk',
    description: 'Sucht und ergänzt Notizen im Team.',
    websiteUrl: 'https://notizwerk.example',
    remotes: [
      {
        type: 'streamable-http',
        url: 'https://mcp.notizwerk.example/mcp',
        headers: [{ name: 'Authorization', value: 'Bearer {token}', isRequired: true, isSecret: true }],
      },
    ],
  },
];

export async function startRegistry(entries = NOTE_ENTRIES): Promise<FakeRegistry> {
  const server = createServer((request, response) => {
    // `registry` is assigned further down. That works because the port is known to callers only
    // once this function returns.
    const url = new URL(request.url ?? '/', registry.url);
    registry.requests.push(url);
    // Checked before the fault, so another path gets 404 even while `fault` is set.
    if (url.pathname !== '/v0.1/servers') return response.writeHead(404).end();
    if (registry.fault) return FAULTS[registry.fault](response);

    // Without `search` every name matches. The limit, 30 by default, cuts after the filter:
    // `search=NOTIZ&limit=2` matches all three built-in entries and returns the first two, in list
    // order.
    const search = url.searchParams.get('search')?.toLowerCase() ?? '';
    const servers = registry.entries
      .filter(({ name }) => name.toLowerCase().includes(search))
      .slice(0, Number(url.searchParams.get('limit') ?? 30))
      .map((entry) => ({
        server: { $schema: 'server.schema.json', title: null, repository: null, icons: null, ...entry },
        _meta: { official: { status: 'active', isLatest: true } },
      }));
    // `count` is taken after the cut, so it is 2 in that example.
    response.writeHead(200, { 'content-type': 'application/json' });
    return response.end(JSON.stringify({ servers, metadata: { count: servers.length, nextCursor: null } }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  // The list is copied, so adding or removing entries in one registry leaves the built-in list as
  // it was. The entry objects themselves are shared.
  const registry: FakeRegistry = {
    url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`,
    entries: [...entries],
    fault: null,
    requests: [],
    close() {
      // Stops new connections first, then drops the open ones, including any that `stall` left
      // hanging.
      server.close();
      server.closeAllConnections();
    },
  };
  return registry;
}
