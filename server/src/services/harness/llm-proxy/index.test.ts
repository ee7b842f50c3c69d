import { once } from 'node:events';
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type RequestOptions,
  request,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { hostPlace } from '#runtime/host-place.ts';
import { LlmProxy, type LlmProxyOptions } from './index.ts';
import type { LlmLeaseInfo } from './leases.ts';

const log = vi.spyOn(console, 'log');
beforeEach(() => void log.mockImplementation(() => {}));
afterEach(() => log.mockReset());

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

interface Seen {
  request: IncomingMessage;
  body: Buffer;
}

/** Starts a proxy and a stand-in for the vendor, which answers each request with `answer`. */
async function proxied(
  answer: (response: ServerResponse, seen: Seen) => void = (response) => response.end('{}'),
  { hidden = false, ...options }: LlmProxyOptions & { hidden?: boolean } = {},
) {
  const seen: Seen[] = [];
  const vendor = await serve(async (incoming, response) => {
    const one = { request: incoming, body: await buffer(incoming).catch(() => Buffer.alloc(0)) };
    seen.push(one);
    answer(response, one);
  });
  const proxy = new LlmProxy({ upstream: () => `${vendor}/base/`, ...options });
  const daemon = await serve((incoming, response) => void proxy.handle(incoming, response, { hidden }));

  const lease = (info: Partial<LlmLeaseInfo> = {}) => {
    const { env, release } = proxy.issue({
      ...{ agentId: 'agt_1', kind: 'oauth', baseUrl: `${daemon}/`, credential: () => 'ECHT' },
      ...info,
    });
    const secret = env.CLAUDE_CODE_OAUTH_TOKEN ?? env.ANTHROPIC_API_KEY ?? '';
    return { secret, release, url: env.ANTHROPIC_BASE_URL ?? '' };
  };
  const { url } = lease();
  /** Sends a request and returns the response once its headers have arrived. */
  const ask = async (path: string, { body, ...more }: RequestOptions & { body?: string | Buffer } = {}) => {
    const call = request(`${url}${path}`, { method: body === undefined ? 'GET' : 'POST', ...more });
    call.end(body);
    const [response]: IncomingMessage[] = await once(call, 'response');
    return response!;
  };
  const status = async (...args: Parameters<typeof ask>) => {
    const response = await ask(...args);
    response.resume();
    return response.statusCode;
  };
  return { proxy, seen, lease, ask, status };
}

const by = (secret: string) => ({ headers: { authorization: `Bearer ${secret}` } });

describe('a request', () => {
  it.each([
    ['oauth', 'sk-ant-oat01-norvd-', { authorization: 'Bearer ECHT' }],
    ['api-key', 'sk-ant-api03-norvd-', { 'x-api-key': 'ECHT' }],
  ] as const)('is forwarded with the real login in place of the secret: %s', async (kind, prefix, login) => {
    const { ask, lease, seen } = await proxied((response) => {
      response.writeHead(201, { 'set-cookie': 'a=b', 'anthropic-organization-id': 'o1', 'request-id': 'r1' });
      response.end('ü');
    });
    const { secret } = lease({ kind });
    expect(secret).toMatch(new RegExp(`^${prefix}[\\w-]{43}$`));
    const own = kind === 'oauth' ? { authorization: `bearer ${secret}` } : { 'x-api-key': secret };
    const headers = { ...own, cookie: 'c=d', 'x-forwarded-for': '10.0.0.1', 'anthropic-beta': 'b1' };
    const response = await ask('/v1/messages?beta=true', { headers, body: '{"ä": 1}' });
    expect(response.statusCode).toBe(201);
    expect(response.headers).toMatchObject({ 'request-id': 'r1' });
    expect(Object.keys(response.headers)).not.toContain('set-cookie');
    expect(Object.keys(response.headers)).not.toContain('anthropic-organization-id');
    expect(await text(response)).toBe('ü');

    const [{ request: up, body }] = seen as [Seen];
    expect([up.method, up.url, body.toString()]).toEqual(['POST', '/base/v1/messages?beta=true', '{"ä": 1}']);
    const { host, connection, 'content-length': length, ...rest } = up.headers;
    expect(rest).toEqual({ ...login, 'anthropic-beta': 'b1' });
    expect(length).toBe('9');
  });

  it('is forwarded with masked secrets in tool calls and results, and otherwise unchanged', async () => {
    const redact = vi.fn((said: string, person: string | null) => said.replaceAll(`geheim-${person}`, '•••'));
    const { status, lease, seen } = await proxied(undefined, { redact });
    const { secret } = lease({ userId: 'usr_1' });
    const said = 'geheim-usr_1';
    const body = {
      system: said,
      messages: [
        { role: 'user', content: said },
        {
          role: 'assistant',
          content: [
            { type: 'thinking', thinking: said, signature: said },
            { type: 'tool_use', id: 't1', input: { type: 'image', list: [1, { deep: `ä ${said}` }] } },
          ],
        },
        {
          role: 'user',
          content: [
            { type: 'tool_result', content: said },
            { type: 'tool_result', content: [{ type: 'document', source: { data: said } }] },
          ],
        },
      ],
    };
    await status('/v1/messages', { ...by(secret), body: JSON.stringify(body) });
    const expected = structuredClone(body) as {
      messages: { content: { input?: unknown; content?: unknown }[] }[];
    };
    expected.messages[1]!.content[1]!.input = { type: 'image', list: [1, { deep: 'ä •••' }] };
    expected.messages[2]!.content[0]!.content = '•••';
    expect(JSON.parse(seen[0]!.body.toString())).toEqual(expected);
    expect(seen[0]!.request.headers['content-length']).toBe(String(seen[0]!.body.length));

    for (const raw of [
      '{ "messages" : [ {"content":[{"type":"tool_result","content":"ok"}]} ] }',
      'kein JSON',
    ]) {
      await status('/v1/messages', { ...by(secret), body: raw });
      expect(seen.at(-1)!.body.toString()).toBe(raw);
    }
    const bytes = Buffer.from([0xff, 0xfe, 0x00]);
    await status('/v1/messages', { ...by(secret), body: bytes });
    expect(seen.at(-1)!.body).toEqual(bytes);
  });

  it('is answered as a stream, and ends at the vendor when the client disconnects', async () => {
    let gone = Promise.resolve<unknown>(null);
    const { ask, lease } = await proxied((response) => {
      gone = once(response, 'close');
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.write('data: 1\n\n');
    });
    const response = await ask('/v1/messages', { ...by(lease().secret), body: '{}' });
    const [piece] = await once(response, 'data');
    expect(String(piece)).toBe('data: 1\n\n');
    response.destroy();
    await gone;
  });
});

describe('a refusal', () => {
  it('without a valid secret comes from the daemon, and on a hidden server does not reveal the proxy', async () => {
    const { status, ask, lease } = await proxied();
    const { secret, release } = lease();
    expect(await status('/v1/messages', { ...by(secret), body: '{}' })).toBe(200);
    release();
    release();
    expect(log.mock.calls).toEqual([
      ['[norvd] Claude-Weiterleitung: 1 Anfragen (agt_1), Geheimnis zurückgenommen'],
    ]);
    const refused = await ask('/v1/models', by(secret));
    expect(refused.statusCode).toBe(401);
    expect(JSON.parse(await text(refused))).toMatchObject({ type: 'error', error: { type: 'api_error' } });
    expect(await status('/v1/messages', { headers: { 'x-api-key': secret } })).toBe(403);
    expect(await status('/v1/messages', by('sk-ant-api03-norvd-x'))).toBe(403);

    const hidden = await proxied(undefined, { hidden: true });
    const silent = await hidden.ask('/v1/messages');
    expect([silent.statusCode, await text(silent)]).toEqual([404, '']);
  });

  it('meets all paths and methods that a run does not need', async () => {
    const { status, lease, seen } = await proxied();
    const { secret } = lease();
    for (const path of [
      '/v1/models',
      '/v1/models',
      '/v1/messages/../files',
      '/v1/messages',
      '/constructor',
    ]) {
      expect(await status(path, by(secret))).toBe(404);
    }
    expect(seen).toEqual([]);
    expect(log).toHaveBeenCalledTimes(4);
    expect(await status('/api/hello', { ...by(secret), method: 'HEAD' })).toBe(200);
  });

  it('of a large request comes before the login is read', async () => {
    const credential = vi.fn(() => 'ECHT');
    const { ask, status, lease } = await proxied(undefined, { bodyMax: 10, redact: (said) => said });
    const { secret } = lease({ credential });
    const large = await ask('/v1/messages', { ...by(secret), body: 'x'.repeat(11) });
    expect([large.statusCode, large.headers.connection]).toEqual([413, 'close']);
    expect(await text(large)).toContain('request_too_large');
    expect(credential).not.toHaveBeenCalled();

    const undeclared = { authorization: `Bearer ${secret}`, 'transfer-encoding': 'chunked' };
    expect(await status('/v1/messages', { headers: undeclared, body: 'x'.repeat(11) })).toBe(413);
    const streaming = await proxied(undefined, { bodyMax: 10 });
    const headers = { ...undeclared, authorization: `Bearer ${streaming.lease().secret}` };
    expect(await streaming.status('/v1/messages', { headers, body: 'x'.repeat(11) })).toBe(413);
  });

  it('is delayed after ten failures, but a valid secret still works at once', async () => {
    const { status, lease } = await proxied(undefined, { failDelayMs: 60_000 });
    for (let n = 1; n <= 10; n++) expect(await status('/v1/messages')).toBe(401);
    const eleventh = vi.fn();
    void status('/v1/messages').then(eleventh, () => {});
    expect(await status('/api/hello', by(lease().secret))).toBe(200);
    expect(eleventh).not.toHaveBeenCalled();
  });

  it('says why the vendor did not answer', async () => {
    const idle = await proxied(() => {}, { idleMs: 20 });
    expect(await idle.status('/api/hello', by(idle.lease().secret))).toBe(504);
    const dead = await proxied((response) => response.destroy());
    expect(await dead.status('/api/hello', by(dead.lease().secret))).toBe(502);

    const half = await proxied((response) => response.write('data: 1\n\n'), { idleMs: 50 });
    const response = await half.ask('/v1/messages', { ...by(half.lease().secret), body: '{}' });
    await expect(text(response)).rejects.toThrow('aborted');
  });
});

describe('a secret', () => {
  const HOUR = 60 * 60_000;

  it('expires a day after its last use, and after a week in any case', async () => {
    let now = 0;
    const { proxy, status, lease } = await proxied(undefined, { now: () => now });
    const [idle, busy] = [lease().secret, lease().secret];
    for (; now <= 7 * 24 * HOUR; now += 24 * HOUR) expect(await status('/api/hello', by(busy))).toBe(200);
    const { active } = proxy;
    expect(await status('/api/hello', by(busy))).toBe(401);
    expect(await status('/api/hello', by(idle))).toBe(401);
    expect(proxy.active).toBe(active - 2);
  });

  it('uses a changed login after a minute, and is refused when there is none any more', async () => {
    let now = 0;
    let login: string | null = 'alt';
    const { ask, status, lease, seen } = await proxied(undefined, { now: () => now });
    const { secret } = lease({ credential: () => login });
    const used = async () => {
      await status('/api/hello', by(secret));
      return seen.at(-1)!.request.headers.authorization;
    };
    expect(await used()).toBe('Bearer alt');
    login = 'neu';
    expect(await used()).toBe('Bearer alt');
    now += 60_001;
    expect(await used()).toBe('Bearer neu');
    login = null;
    now += 60_001;
    const refused = await ask('/api/hello', by(secret));
    expect([refused.statusCode, refused.headers['x-should-retry']]).toEqual([503, 'false']);
  });

  it('is valid as long as its process runs, and only Claude gets one', async () => {
    const proxy = new LlmProxy();
    const info = { agentId: null, kind: 'oauth', baseUrl: 'http://norv', credential: () => 'ECHT' } as const;
    const host = hostPlace();
    const place = proxy.wrap({ ...host, start: (_bin, ...rest) => host.start('env', ...rest) }, info);
    const env = { CLAUDE_CODE_OAUTH_TOKEN: 'eigenes' };
    const [claude, other] = ['claude', 'soffice'].map((bin) => place.start(bin, [], { cwd: '/', env }));
    expect(proxy.active).toBe(1);
    const closed = once(claude as never, 'close');
    expect(await text(claude!.stdout)).toContain('CLAUDE_CODE_OAUTH_TOKEN=sk-ant-oat01-norvd-');
    expect(await text(other!.stdout)).toContain('CLAUDE_CODE_OAUTH_TOKEN=eigenes');
    await closed;
    expect(proxy.active).toBe(0);

    const full = () => {
      throw new Error('kein Platz');
    };
    const broken = proxy.wrap({ ...host, start: full }, info);
    expect(() => broken.start('claude', [], { cwd: '/', env: {} })).toThrow('kein Platz');
    expect(proxy.active).toBe(0);
  });
});
