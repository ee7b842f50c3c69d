import type { IncomingMessage } from 'node:http';
import type { Answer, Method, NameOf, ParamName, PathOf, QueryName } from '@norv/shared/api/index';
import { actingAs } from '#base/acting-person.ts';
import { HttpError } from '#base/http-error.ts';
import { mustBePaired, sourceOf } from './access/index.ts';
import { roundActionDenied } from './access/round-rules.ts';
import { mustSeeSkill, type Params, scopedAgent, scopedChat } from './access/scoping.ts';
import { json, NO_FRAMING } from './answers.ts';
import { readJson } from './body.ts';
import type { Exchange, HttpContext } from './context.ts';
import { answerError } from './failures.ts';
import { LargeJson } from './large-json.ts';
import { foreignOrigin, queryOf } from './request.ts';
import { actingWishOf, LateAttempt, Wishes } from './wishes.ts';

/** The query of a request. Only the contract's names can be read, and their values are unchecked texts. */
export interface Query<Name extends string> {
  get(name: Name): string | null;
  has(name: Name): boolean;
}

/** The request as a handler gets it. */
interface Call<Path extends string = string, QueryName extends string = string> {
  /** The parameters in the path, percent-decoded. */
  params: Record<ParamName<Path>, string>;
  query: Query<QueryName>;
  /** The body, which can be any JSON value. Read it with the functions in `body.ts`. Null for GET. */
  body: unknown;
  req: IncomingMessage;
  /** The id of the person who sent the request. */
  user: string;
}

/** The return value of a handler: data to send as JSON, or a reply that writes the response itself. */
type Reply<T> = T | LargeJson<T> | RawReply;

/**
 * Declares a route of the contract in `shared/src/api/`. The handler returns the contract's answer, or throws
 * `HttpError` to refuse the request. The first matching route answers, so declare literal paths before those with
 * parameters.
 */
export type Route = <M extends Method, Path extends PathOf<M>>(
  method: M,
  path: Path,
  handler: (
    call: Call<Path, QueryName<NameOf<M, Path>>>,
  ) => Reply<Answer<NameOf<M, Path>>> | Promise<Reply<Answer<NameOf<M, Path>>>>,
) => void;

/** Declares a route of any path and answer. The router accepts these, and tests declare routes of their own. */
export type UntypedRoute = <Path extends string>(
  method: Method,
  path: Path,
  handler: (call: Call<Path>) => unknown,
) => void;

/** An answer that is not JSON, such as a CSV file. */
export class RawReply {
  readonly contentType: string;
  readonly body: string;
  /** If set, the browser saves the answer under this name. */
  readonly filename: string | undefined;

  constructor(contentType: string, body: string, filename?: string) {
    this.contentType = contentType;
    this.body = body;
    this.filename = filename;
  }
}

export interface RegisteredRoute {
  method: Method;
  path: string;
  /** The names of the path's parameters. */
  keys: string[];
}

interface RouteEntry extends RegisteredRoute {
  pattern: RegExp;
  handler: (call: Omit<Call, 'params'> & { params: Params }) => unknown;
}

/** The JSON interface under `/api`: a table of routes, and the checks that apply to all of them. */
export class Router {
  readonly #http: HttpContext;
  readonly #routes: RouteEntry[] = [];
  readonly #wishes: Wishes;
  readonly #beforeAnswer: () => void;

  /** `beforeAnswer` is called when a handler has ended, before its answer is sent. */
  constructor(http: HttpContext, beforeAnswer: () => void) {
    this.#http = http;
    this.#wishes = new Wishes(http.engine);
    this.#beforeAnswer = beforeAnswer;
  }

  readonly route: UntypedRoute = (method, path, handler) => {
    const keys = Array.from(path.matchAll(/:(\w+)/g), ([, key = '']) => key);
    const pattern = path.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:\w+/g, '([^/]+)');
    this.#routes.push({
      method,
      path,
      keys,
      pattern: new RegExp(`^${pattern}$`),
      // The cast is safe, because the pattern was built from the same path as the parameters' type.
      handler: handler as RouteEntry['handler'],
    });
  };

  /** Copies of the routes, in the order in which they are tried. */
  get routes(): RegisteredRoute[] {
    return this.#routes.map(({ method, path, keys }) => ({ method, path, keys: [...keys] }));
  }

  async handleApi(exchange: Exchange): Promise<void> {
    const { request, response, path } = exchange;
    const method = request.method ?? 'GET';
    if (method !== 'GET' && foreignOrigin(request)) {
      const { origin = '–', host = '–', 'sec-fetch-site': site = '–' } = request.headers;
      const diagnosis = `origin=${origin} host=${host} sec-fetch-site=${site}`;
      console.warn(`[norvd] 403 Fremder Ursprung ${method} ${path} ${diagnosis}`);
      return json(response, 403, { error: `Fremder Ursprung (${diagnosis})` });
    }

    const route = this.#routes.find((entry) => entry.method === method && entry.pattern.test(path));
    if (!route) return json(response, 404, { error: 'Unbekannter Endpunkt' });
    const params = paramsOf(route, path);
    const user = this.#http.viewerOf(request);
    this.#mustBeAllowed(method, path, params, user);

    try {
      const body = method === 'GET' ? null : await readJson(request);
      if (method !== 'GET') {
        mustBePaired(this.#http, request);
        this.#mustBeAllowed(method, path, params, user);
        // Open pages send this report by themselves, so it doesn't show that a person is active.
        if (path !== '/api/seen') this.#noteActivity(request, user);
      }
      const handle = () => route.handler({ params, query: queryOf(request), body, req: request, user });
      const result = await (method === 'GET'
        ? handle()
        : this.#wishes.answer({ path: route.path, id: params.id, user, body }, () =>
            actingAs(user, actingWishOf(body), handle),
          ));
      this.#beforeAnswer();
      if (result instanceof LargeJson) return result.send(response);
      if (!(result instanceof RawReply)) return json(response, 200, result);
      response.writeHead(200, {
        'content-type': result.contentType,
        'cache-control': 'no-store',
        'x-content-type-options': 'nosniff',
        ...NO_FRAMING,
        ...(result.filename && { 'content-disposition': `attachment; filename="${result.filename}"` }),
      });
      response.end(result.body);
    } catch (error) {
      if (error instanceof LateAttempt) {
        return json(response, error.status, { error: error.message, now: Date.now() });
      }
      answerError(exchange, error);
    }
  }

  /** Throws if the person may not do this. Objects that they can't see are answered like missing ones. */
  #mustBeAllowed(method: string, path: string, params: Params, user: string): void {
    const { engine } = this.#http;
    const chat = scopedChat(engine, path, params);
    if (chat !== undefined && !engine.store.canSee(chat, user)) throw new HttpError(404, 'Nicht gefunden');
    const denied = chat && roundActionDenied(engine.store, method, path, params, chat, user);
    if (denied) throw new HttpError(403, denied);

    const agent = scopedAgent(path, params);
    if (agent !== undefined && !engine.store.seesAgent(agent, user)) {
      throw new HttpError(404, 'Agent nicht gefunden');
    }
    if (params.id && path.startsWith('/api/skills/')) mustSeeSkill(engine, params.id, user, method !== 'GET');
  }

  /** Tells the push service which device the person is using, so that their own actions cause no notifications. */
  #noteActivity(request: IncomingMessage, user: string): void {
    const access = this.#http.accessOf(request);
    const viaRelay = access?.kind === 'device' && access.route === 'nostr';
    this.#http.engine.push?.action(user, { source: sourceOf(access), viaRelay });
  }
}

function paramsOf({ pattern, keys }: RouteEntry, path: string): Params {
  const values = pattern.exec(path)?.slice(1) ?? [];
  return Object.fromEntries(keys.map((key, i) => [key, decodeURIComponent(values[i] ?? '')]));
}
