/**
 * Searches the public registry of MCP servers: load the first page for a query or take it from the cache, turn each
 * entry into a hit for the asking person, and rank the hits. Entries are outside data, and nothing in them is run or
 * contacted. The cache holds the registry's entries and never hits, so nobody sees another person's connections.
 */
import { MCP_REGISTRY_URL, type RegistryHit } from '@norv/shared/records/apps';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { maskText } from '../access-values.ts';
import { limitedText, parseBody } from '../client/body.ts';
import { withDeadline } from '../client/deadline.ts';
import { networkFailureReason } from '../client/errors.ts';
import { type RegistryServer, registryAnswer } from './answer.ts';
import { type RegistryContext, toRegistryHit } from './hit.ts';

const CACHE_MS = 600_000;
const TIMEOUT_MS = 8000;
const PAGE_SIZE = 50;
const MAX_HITS = 24;
const MAX_CACHED_SEARCHES = 200;
const MAX_QUERY = 80;
const MAX_ANSWER_BYTES = 4_000_000;

export class McpRegistry {
  private readonly baseUrl: string;
  private readonly timeoutMs: number;
  /** The loaded entries by query in lower case, in the order of insertion. */
  private readonly cache = new Map<string, { loadedAt: number; servers: RegistryServer[] }>();

  constructor({ baseUrl, timeoutMs = TIMEOUT_MS }: { baseUrl?: string; timeoutMs?: number } = {}) {
    this.baseUrl = baseUrl || MCP_REGISTRY_URL;
    this.timeoutMs = timeoutMs;
  }

  /** The best hits for a query. Throws 400 for a query that is too short, and 502 when the registry fails. */
  async search(q: string, context: RegistryContext): Promise<RegistryHit[]> {
    const query = cut(q.trim(), MAX_QUERY);
    if (query.length < 2) throw new HttpError(400, 'Suchbegriff: mindestens 2 Zeichen');
    const hits = (await this.load(query)).map((server) => toRegistryHit(server, context));
    return hits.sort(byRank(query)).slice(0, MAX_HITS);
  }

  private async load(query: string): Promise<RegistryServer[]> {
    const key = query.toLowerCase();
    const cached = this.cache.get(key);
    if (cached && Date.now() - cached.loadedAt < CACHE_MS) return cached.servers;

    const answer = registryAnswer.safeParse(await this.request(query));
    if (!answer.success) throw new HttpError(502, 'MCP-Registry: unerwartete Antwort.');
    const byName = new Map(answer.data.servers.map(({ server }) => [server.name, server]));
    const servers = [...byName.values()].slice(0, PAGE_SIZE);

    this.cache.set(key, { loadedAt: Date.now(), servers });
    const [oldest = key] = this.cache.keys();
    if (this.cache.size > MAX_CACHED_SEARCHES) this.cache.delete(oldest);
    return servers;
  }

  /** The JSON of the first page. The time limit covers the body too. */
  private async request(query: string): Promise<unknown> {
    const errors = { timeout: () => new Error('Zeitüberschreitung') };
    try {
      const url = new URL('/v0.1/servers', this.baseUrl);
      url.searchParams.set('search', query);
      url.searchParams.set('limit', String(PAGE_SIZE));
      url.searchParams.set('version', 'latest');
      return await withDeadline({ timeoutMs: this.timeoutMs }, errors, async (signal) => {
        const response = await fetch(url, { headers: { accept: 'application/json' }, signal });
        if (!response.ok) throw new Error(`HTTP ${response.status}`);
        return parseBody(await limitedText(response, MAX_ANSWER_BYTES));
      });
    } catch (error) {
      throw new HttpError(502, `MCP-Registry nicht erreichbar (${maskText(networkFailureReason(error))}).`);
    }
  }
}

function byRank(query: string): (a: RegistryHit, b: RegistryHit) => number {
  const wanted = norm(query);
  const collator = new Intl.Collator('de');
  // The first criterion that only one of two hits meets puts that hit first.
  const criteria: ((hit: RegistryHit) => boolean)[] = [
    (hit) => hit.connectable,
    (hit) => hit.appId !== null,
    (hit) => !hit.command,
    (hit) => hit.verified,
    (hit) => norm(hit.name) === wanted,
    (hit) => norm(hit.name + hit.id).includes(wanted),
  ];
  return (a, b) => {
    const deciding = criteria.find((isMet) => isMet(a) !== isMet(b));
    if (!deciding) return collator.compare(a.name, b.name);
    return deciding(a) ? -1 : 1;
  };
}

function norm(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]+/g, '');
}
