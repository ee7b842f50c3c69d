import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import { onTestFinished } from 'vitest';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { id, now } from '#db/store/core.ts';
import { testStore } from '#db/store/testing.ts';
import { Vault } from '#services/vault/index.ts';
import { OAuthBroker, type OAuthTarget } from './index.ts';

export const REDIRECT = 'http://127.0.0.1:4000/oauth/callback';

/** Creates a broker with an in-memory database. `states` collects the calls of its state callback. */
export function testBroker(fetch?: GuardedFetch) {
  const store = testStore();
  const { db } = store;
  const workspaceId = store.bootstrap().workspace.id;
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-oauth-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const vault = new Vault(db, workspaceId, dataDir);
  const states: (string | null)[] = [];
  const audit = store.audit.bind(store);
  const broker = new OAuthBroker(db, workspaceId, vault, audit, (_vid, state) => states.push(state), fetch);

  return {
    db,
    vault,
    broker,
    states,
    /** Inserts a connection and returns its target. */
    connect(values: Partial<OAuthTarget> & { url: string }): OAuthTarget {
      const target = {
        vid: id('con'),
        slug: 'wiki',
        name: 'Wiki',
        def: null,
        custom: null,
        owner: null,
        ...values,
      };
      db.prepare(
        `INSERT INTO connections (id, workspace_id, slug, name, transport, created, updated, user_id)
         VALUES (@vid, @workspaceId, @vid, @name, 'http', @time, @time, @owner)`,
      ).run({ ...target, workspaceId, time: now() });
      return target;
    },
    /** Starts a sign-in in the browser and returns the authorization URL. */
    async start(target: OAuthTarget, redirectUri = REDIRECT, desktop = false): Promise<URL> {
      const result = await broker.start(target, redirectUri, { desktop });
      if (!('url' in result)) throw new Error('Expected a sign-in in the browser');
      return new URL(result.url);
    },
    /** The rows of a table, or of `table WHERE …`. */
    rows: (from: string) => db.prepare(`SELECT * FROM ${from}`).all().map(fields),
  };
}

interface SentRequest {
  url: string;
  headers: Record<string, string>;
  /** The fields of a form or of a JSON body. */
  body: Record<string, unknown>;
}

/** An object is answered as JSON with status 200, and a thrown error becomes a network failure. */
export type ScriptedAnswer = object | (() => object | Promise<object>);

/** A fetch function that answers from `routes` by URL, and with 404 otherwise. A test may change `routes`. */
export function scriptedFetch(routes: Record<string, ScriptedAnswer>) {
  const sent: SentRequest[] = [];
  const fetch: GuardedFetch = async (url, { headers, body = '' } = {}) => {
    const text = String(body);
    sent.push({
      url: String(url),
      headers: Object.fromEntries(new Headers(headers)),
      body: fields(parseJson(text) ?? Object.fromEntries(new URLSearchParams(text))),
    });
    const route = routes[String(url)] ?? new Response(null, { status: 404 });
    const answer = typeof route === 'function' ? await route() : route;
    if (answer instanceof Error) throw answer;
    return answer instanceof Response ? answer : Response.json(answer);
  };
  return { fetch, sent, routes };
}

/** Creates an answer with an error status and a JSON or text body. */
export function refusal(status: number, body: object | string = ''): () => Response {
  return () => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
}

/** The error of Node's `fetch` for a closed port. */
export const UNREACHABLE = new TypeError('fetch failed', {
  cause: Object.assign(new Error('connect'), { code: 'ECONNREFUSED' }),
});
