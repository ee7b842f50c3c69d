/** Builds a request, most often a malformed one, from a target, a sender and random choices. */

import { ok } from '../../requests.ts';
import type { Random } from '../run-options.ts';
import { InvalidValues } from './invalid-values.ts';
import {
  type HttpRequest,
  malformedFrames,
  malformedHttp,
  serializeRequest,
  type Transmission,
  WEBSOCKET_HEADERS,
} from './raw-requests.ts';
import { firstId, type Person, type RecordIds, type Setup } from './setup.ts';
import { KNOWN_NAMES, PARAMETER_VALUES, type Target } from './targets.ts';

export interface FuzzRequest {
  target: Target;
  request: HttpRequest;
  /** Raw bytes that are sent instead of `request`. */
  transmission?: Transmission;
  /**
   * Whether the daemon must refuse the request, because it names another person's record or the sender is a stranger.
   */
  mustBeRefused: boolean;
}

/**
 * Which part of a request is malformed. `none`: no part. `handler`: only values that reach the handler.
 * `foreign-id`: the id, which belongs to another person. `anywhere`: any part.
 */
export type FlawScope = 'none' | 'handler' | 'foreign-id' | 'anywhere';

/** The malformed part of one request. `foreign-id` is the id of another person's record, and `http` the protocol. */
type Flaw = 'none' | 'body' | 'query' | 'foreign-id' | 'address' | 'headers' | 'syntax' | 'http';

const FLAWS: Flaw[] = ['foreign-id', 'address', 'address', 'query', 'headers', 'syntax', 'http', 'http'];

/** Matches the paths that need a paired device. */
const GUARDED = /^\/(?!api\/(health|version|devices\/pair)$)(api|file|computer|ws|node)\b/;

/** Makes the names of created records unique. */
let nameCount = 0;

/** Builds the requests of one sender during one wave. Without a person, the sender is a stranger. */
export class RequestBuilder {
  readonly person: Person | null;
  readonly #setup: Setup;
  readonly #random: Random;
  readonly #ownIds: RecordIds;
  readonly #foreignIds: RecordIds;
  readonly #invalid: InvalidValues;

  constructor(setup: Setup, person: Person | null, wave: number, random: Random) {
    const { owner, member, bystander } = setup;
    this.person = person;
    this.#setup = setup;
    this.#random = random;
    this.#ownIds = (person ?? member).changeableIds[wave] ?? {};
    this.#foreignIds = {};
    for (const { protectedIds } of [owner, member, bystander].filter((other) => other !== person)) {
      for (const [kind, ids] of Object.entries(protectedIds)) {
        // The owner may remove people and devices, and has guests for that. So the daemon may accept these ids.
        if (person === owner && (kind === 'users' || kind === 'devices')) continue;
        this.#foreignIds[kind] = [...(this.#foreignIds[kind] ?? []), ...ids];
      }
    }
    if (person !== owner) this.#foreignIds.vault = owner.changeableIds.flatMap(({ vault = [] }) => vault);
    // Leave out people: a request that names one may invite them to a round, which they may then read.
    const some = ({ users, ...recordIds }: RecordIds) =>
      Object.values(recordIds).flatMap((ids) => ids.slice(0, 3));
    this.#invalid = new InvalidValues(
      random,
      [...some(this.#ownIds), ...some(this.#foreignIds)],
      setup.decoys,
    );
  }

  async build(target: Target, scope: FlawScope): Promise<FuzzRequest> {
    const { pick, fraction } = this.#random;
    const flaw = this.#flaw(target, scope);
    const { path, mustBeRefused } = this.#path(target, flaw);
    const request: HttpRequest = {
      method:
        flaw === 'headers' && fraction() < 0.2 ? pick(['HEAD', 'OPTIONS', 'PUT', 'POST']) : target.method,
      path,
      headers: {
        ...this.#credentials(target, path),
        ...(target.socket && WEBSOCKET_HEADERS),
        ...target.headers,
      },
      body: target.method === 'GET' ? Buffer.alloc(0) : await this.#body(target, flaw),
    };
    if (flaw === 'headers') this.#corruptHeaders(request, target);
    const isStranger = !this.person && GUARDED.test(target.path);
    // A malformed address may lead to a page that everybody may read, so it may be accepted.
    const leadsElsewhere = flaw === 'address' || flaw === 'http' || target.path.endsWith('*');
    const fuzzRequest = { target, request, mustBeRefused: (mustBeRefused || isStranger) && !leadsElsewhere };
    if (flaw === 'http')
      return { ...fuzzRequest, transmission: malformedHttp(request, this.#random, this.#invalid) };
    if (!target.socket) return fuzzRequest;
    const frames = malformedFrames(this.#random, this.#invalid);
    const end = pick(['close', 'close', 'reset'] as const);
    // In a fifth of the cases, send the frames without waiting for the handshake.
    if (fraction() < 0.2)
      return {
        ...fuzzRequest,
        transmission: { bytes: Buffer.concat([serializeRequest(request), frames]), end },
      };
    return { ...fuzzRequest, transmission: { bytes: serializeRequest(request), afterwards: frames, end } };
  }

  /** Chooses a malformed part that this target can have. */
  #flaw({ method, path, headers, socket }: Target, scope: FlawScope): Flaw {
    const { pick, fraction } = this.#random;
    const simplest = method === 'GET' ? 'query' : 'body';
    if (scope === 'none') return 'none';
    if (scope === 'handler') return simplest;
    if (scope === 'anywhere' && (headers || socket) && fraction() < 0.5) return 'headers';
    const flaw = scope === 'foreign-id' ? scope : pick(FLAWS);
    return (flaw === 'foreign-id' && !path.includes(':')) || (flaw === 'syntax' && method === 'GET')
      ? simplest
      : flaw;
  }

  #path(target: Target, flaw: Flaw): { path: string; mustBeRefused: boolean } {
    const { pick, fraction, between } = this.#random;
    const invalid = this.#invalid;
    const parts = target.path.split('/');
    let mustBeRefused = false;
    const filled = parts.map((part, at) => {
      if (part === '*')
        return pick([encodeURIComponent(invalid.path()), invalid.path(), invalid.escaped(), 'rfb.js']);
      if (!part.startsWith(':')) return part;
      const kind = this.#kind(parts, at);
      const foreignIds = flaw === 'foreign-id' && kind !== 'history' && this.#foreignIds[kind];
      if (foreignIds) mustBeRefused = true;
      return foreignIds ? pick(foreignIds) : this.#ownIdOf(kind, target.method);
    });
    if (flaw === 'address') {
      const parameters = parts.flatMap((part, at) => (part.startsWith(':') ? at : []));
      filled[parameters.length > 0 ? pick(parameters) : between(1, parts.length)] = invalid.escaped();
    }
    if (flaw !== 'query') return { path: filled.join('/'), mustBeRefused };
    // Often use a number that is valid as an offset, so that the handler also reads the other parameters.
    const value = () => (fraction() < 0.3 ? pick(['0', '1', '5', 'csv']) : invalid.escaped());
    const query = KNOWN_NAMES.query.filter(() => fraction() < 0.4).map((name) => `${name}=${value()}`);
    return { path: `${filled.join('/')}?${query.join('&')}`, mustBeRefused };
  }

  /**
   * Returns the kind of record that a parameter names. That is the parameter's own name, the word before it, or for a
   * card the word before it with the word behind it.
   */
  #kind(parts: string[], at: number): string {
    const [before = '', name = '', behind = ''] = [parts[at - 1], parts[at]?.slice(1), parts[at + 1]];
    const candidates = [name, `${name.replace(/Id$/, '')}s`, `${before}/${behind}`];
    return (
      candidates.find(
        (kind) => kind in PARAMETER_VALUES || kind in this.#ownIds || kind in this.#foreignIds,
      ) ?? before
    );
  }

  #ownIdOf(kind: string, method: string): string {
    const { pick, fraction } = this.#random;
    const shared = kind === 'agents' && method !== 'DELETE' && fraction() < 0.3;
    const self = kind === 'users' && this.person === this.#setup.member ? [this.person.id] : undefined;
    return shared
      ? this.#setup.sharedAgent
      : pick(PARAMETER_VALUES[kind] ?? this.#ownIds[kind] ?? self ?? ['unbekannt']);
  }

  async #body({ sample, envelope = (json) => json }: Target, flaw: Flaw): Promise<Buffer> {
    const setup = this.#setup;
    const valid = await sample?.({
      random: this.#random,
      secret: this.person?.secret ?? 'Hallo',
      name: `Name ${nameCount++}`,
      ownId: (kind) => this.#random.pick(this.#ownIds[kind] ?? []),
      invitation: async () => {
        const path = `/api/users/${setup.guest}/pairing-code`;
        return (await ok<{ secret: string }>(setup.callerOf(setup.owner), 'POST', path)).secret;
      },
      request: async (method, path, body) => {
        const caller = this.person ? setup.callerOf(this.person) : setup.daemon;
        return (await caller.api<object>(method, path, body)).body;
      },
    });
    if (flaw === 'syntax') return this.#invalid.unreadableJson(JSON.stringify(valid ?? { text: 'Hallo' }));
    if (valid === undefined)
      return Buffer.from(
        this.#random.fraction() < 0.1 ? this.#invalid.value() : this.#invalid.fields(KNOWN_NAMES.fields),
      );
    return Buffer.from(
      envelope(flaw === 'body' ? this.#invalid.withInvalidPart(valid) : JSON.stringify(valid)),
    );
  }

  #credentials({ method, path: pattern }: Target, path: string): Record<string, string> {
    const { pick } = this.#random;
    const { person } = this;
    if (!person) {
      const { owner } = this.#setup;
      return pick<Record<string, string>>([
        {},
        { authorization: `${pick(['Bearer', 'Nostr'])} ${this.#invalid.escaped()}` },
        { authorization: `Bearer ${owner.token.slice(0, -1)}` },
        { 'x-norv-cli': this.#invalid.escaped() },
        { 'x-norv-internal': this.#invalid.escaped(), 'x-norv-device': firstId(owner.protectedIds.devices) },
        { 'x-forwarded-for': '127.0.0.1', host: 'localhost' },
      ]);
    }
    if (!pattern.startsWith('/file/')) return { authorization: `Bearer ${person.token}` };
    const url = `https://norvd.example${path}`;
    return person.sign(path, { method, url, created_at: Math.floor(Date.now() / 1000) });
  }

  #corruptHeaders({ headers }: HttpRequest, target: Target): void {
    const { pick, between, fraction } = this.#random;
    const usedNames = Object.keys({ ...target.headers, ...(target.socket && WEBSOCKET_HEADERS) });
    for (let left = between(1, 2); left > 0; left--) {
      const name = pick(usedNames.length > 0 && fraction() < 0.7 ? usedNames : KNOWN_NAMES.headers);
      const before = pick(['', '', headers[name] ?? '', 'bytes=', 'http://', 'a:']);
      if (name !== 'content-length') headers[name] = before + this.#invalid.escaped();
    }
  }
}
