/** Builds one malformed request from a target, a sender and random choices. */
import type { Dice } from '../scale.ts';
import { Junk } from './junk.ts';
import { NAMES, type Target, WORDS } from './targets.ts';
import { brokenFrames, brokenHttp, HANDSHAKE, type Request, serialized, type Transmission } from './wire.ts';
import { first, must, type Person, type Things, type World } from './world.ts';

export interface Attack {
  target: Target;
  request: Request;
  /** Raw bytes that are sent instead of `request`. */
  transmission?: Transmission;
  /**
   * Whether the daemon must refuse the request, because it names another person's record or the sender is a stranger.
   */
  trespass: boolean;
}

/**
 * Which part of a request is malformed. `sound`: none. `handler`: only values that reach the handler. `theirs`: the
 * id, which belongs to another person. `anywhere`: any part.
 */
export type Aim = 'sound' | 'handler' | 'theirs' | 'anywhere';

/** The malformed part of one request. `theirs` is the id of another person's record. */
type Flaw = 'none' | 'body' | 'query' | 'theirs' | 'address' | 'headers' | 'syntax' | 'wire';

const FLAWS: Flaw[] = ['theirs', 'address', 'address', 'query', 'headers', 'syntax', 'wire', 'wire'];

/** Matches the paths that need a paired device. */
const GUARDED = /^\/(?!api\/(health|version|devices\/pair)$)(api|file|computer|ws|node)\b/;

let named = 0;

/** Builds the requests of one sender during one wave. Without a person, the sender is a stranger. */
export class Attacker {
  readonly person: Person | null;
  readonly #world: World;
  readonly #dice: Dice;
  readonly #own: Things;
  readonly #theirs: Things;
  readonly #junk: Junk;

  constructor(world: World, person: Person | null, wave: number, dice: Dice) {
    const { owner, member, bystander } = world;
    this.person = person;
    this.#world = world;
    this.#dice = dice;
    this.#own = (person ?? member).spare[wave] ?? {};
    this.#theirs = {};
    for (const { kept } of [owner, member, bystander].filter((other) => other !== person)) {
      for (const [kind, ids] of Object.entries(kept)) {
        // The owner may remove people and devices, and has guests for that. So these ids are no trespass for them.
        if (person === owner && (kind === 'users' || kind === 'devices')) continue;
        this.#theirs[kind] = [...(this.#theirs[kind] ?? []), ...ids];
      }
    }
    if (person !== owner) this.#theirs.vault = owner.spare.flatMap(({ vault = [] }) => vault);
    const some = (things: Things) => Object.values(things).flatMap((ids) => ids.slice(0, 3));
    this.#junk = new Junk(dice, [...some(this.#own), ...some(this.#theirs)], world.decoys);
  }

  async attack(target: Target, aim: Aim): Promise<Attack> {
    const { pick, fraction } = this.#dice;
    const flaw = this.#flaw(target, aim);
    const { path, trespass } = this.#address(target, flaw);
    const request: Request = {
      method:
        flaw === 'headers' && fraction() < 0.2 ? pick(['HEAD', 'OPTIONS', 'PUT', 'POST']) : target.method,
      path,
      headers: { ...this.#credentials(target, path), ...(target.socket && HANDSHAKE), ...target.headers },
      body: target.method === 'GET' ? Buffer.alloc(0) : await this.#body(target, flaw),
    };
    if (flaw === 'headers') this.#spoilHeaders(request, target);
    const stranger = !this.person && GUARDED.test(target.path);
    // A malformed address may lead to a page that everybody may read, so it is no trespass.
    const astray = flaw === 'address' || flaw === 'wire' || target.path.endsWith('*');
    const attack = { target, request, trespass: (trespass || stranger) && !astray };
    if (flaw === 'wire') return { ...attack, transmission: brokenHttp(request, this.#dice, this.#junk) };
    if (!target.socket) return attack;
    const frames = brokenFrames(this.#dice, this.#junk);
    const end = pick(['close', 'close', 'reset'] as const);
    // In a fifth of the cases, send the frames without waiting for the handshake.
    if (fraction() < 0.2)
      return { ...attack, transmission: { bytes: Buffer.concat([serialized(request), frames]), end } };
    return { ...attack, transmission: { bytes: serialized(request), afterwards: frames, end } };
  }

  /** Chooses a malformed part that this target can have. */
  #flaw({ method, path, headers, socket }: Target, aim: Aim): Flaw {
    const { pick, fraction } = this.#dice;
    const plain = method === 'GET' ? 'query' : 'body';
    if (aim === 'sound') return 'none';
    if (aim === 'handler') return plain;
    if (aim === 'anywhere' && (headers || socket) && fraction() < 0.5) return 'headers';
    const flaw = aim === 'theirs' ? aim : pick(FLAWS);
    return (flaw === 'theirs' && !path.includes(':')) || (flaw === 'syntax' && method === 'GET')
      ? plain
      : flaw;
  }

  #address(target: Target, flaw: Flaw): { path: string; trespass: boolean } {
    const { pick, fraction, between } = this.#dice;
    const junk = this.#junk;
    const parts = target.path.split('/');
    let trespass = false;
    const filled = parts.map((part, at) => {
      if (part === '*') return pick([encodeURIComponent(junk.path()), junk.path(), junk.escaped(), 'rfb.js']);
      if (!part.startsWith(':')) return part;
      const kind = this.#kind(parts, at);
      const theirs = flaw === 'theirs' && kind !== 'history' && this.#theirs[kind];
      if (theirs) trespass = true;
      return theirs ? pick(theirs) : this.#mine(kind, target.method);
    });
    if (flaw === 'address') {
      const open = parts.flatMap((part, at) => (part.startsWith(':') ? at : []));
      filled[open.length > 0 ? pick(open) : between(1, parts.length)] = junk.escaped();
    }
    if (flaw !== 'query') return { path: filled.join('/'), trespass };
    // Often use a number that is valid as an offset, so that the handler also reads the other parameters.
    const value = () => (fraction() < 0.3 ? pick(['0', '1', '5', 'csv']) : junk.escaped());
    const query = NAMES.query.filter(() => fraction() < 0.4).map((name) => `${name}=${value()}`);
    return { path: `${filled.join('/')}?${query.join('&')}`, trespass };
  }

  /**
   * Returns the kind of record that a parameter names. That is the parameter's own name, the word before it, or for a
   * card the word before it with the word behind it.
   */
  #kind(parts: string[], at: number): string {
    const [before = '', name = '', behind = ''] = [parts[at - 1], parts[at]?.slice(1), parts[at + 1]];
    const candidates = [name, `${name.replace(/Id$/, '')}s`, `${before}/${behind}`];
    return candidates.find((kind) => kind in WORDS || kind in this.#own || kind in this.#theirs) ?? before;
  }

  #mine(kind: string, method: string): string {
    const { pick, fraction } = this.#dice;
    const shared = kind === 'agents' && method !== 'DELETE' && fraction() < 0.3;
    const self = kind === 'users' && this.person === this.#world.member ? [this.person.id] : undefined;
    return shared ? this.#world.sharedAgent : pick(WORDS[kind] ?? this.#own[kind] ?? self ?? ['unbekannt']);
  }

  async #body({ sample, envelope = (json) => json }: Target, flaw: Flaw): Promise<Buffer> {
    const world = this.#world;
    const sound = await sample?.({
      dice: this.#dice,
      secret: this.person?.secret ?? 'Hallo',
      name: `Name ${named++}`,
      own: (kind) => this.#dice.pick(this.#own[kind] ?? []),
      invitation: async () => {
        const path = `/api/users/${world.guest}/pairing-code`;
        return (await must<{ secret: string }>(world.as(world.owner), 'POST', path)).secret;
      },
      ask: async (method, path, body) => {
        const caller = this.person ? world.as(this.person) : world.daemon;
        return (await caller.api<object>(method, path, body)).body;
      },
    });
    if (flaw === 'syntax') return this.#junk.unreadable(JSON.stringify(sound ?? { text: 'Hallo' }));
    if (sound === undefined)
      return Buffer.from(this.#dice.fraction() < 0.1 ? this.#junk.value() : this.#junk.fields(NAMES.fields));
    return Buffer.from(envelope(flaw === 'body' ? this.#junk.inside(sound) : JSON.stringify(sound)));
  }

  #credentials({ method, path: pattern }: Target, path: string): Record<string, string> {
    const { pick } = this.#dice;
    const { person } = this;
    if (!person) {
      const { owner } = this.#world;
      return pick<Record<string, string>>([
        {},
        { authorization: `${pick(['Bearer', 'Nostr'])} ${this.#junk.escaped()}` },
        { authorization: `Bearer ${owner.token.slice(0, -1)}` },
        { 'x-norv-cli': this.#junk.escaped() },
        { 'x-norv-internal': this.#junk.escaped(), 'x-norv-device': first(owner.kept.devices) },
        { 'x-forwarded-for': '127.0.0.1', host: 'localhost' },
      ]);
    }
    if (!pattern.startsWith('/file/')) return { authorization: `Bearer ${person.token}` };
    const url = `https://norvd.example${path}`;
    return person.sign(path, { method, url, created_at: Math.floor(Date.now() / 1000) });
  }

  #spoilHeaders({ headers }: Request, target: Target): void {
    const { pick, between, fraction } = this.#dice;
    const own = Object.keys({ ...target.headers, ...(target.socket && HANDSHAKE) });
    for (let left = between(1, 2); left > 0; left--) {
      const name = pick(own.length > 0 && fraction() < 0.7 ? own : NAMES.headers);
      const before = pick(['', '', headers[name] ?? '', 'bytes=', 'http://', 'a:']);
      if (name !== 'content-length') headers[name] = before + this.#junk.escaped();
    }
  }
}
