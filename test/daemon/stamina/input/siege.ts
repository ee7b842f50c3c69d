/** Sends the malformed requests, and checks everything that comes back: answers, events and the log. */
import { once } from 'node:events';
import { Agent } from 'node:http';
import type { AppState } from '@norv/shared/records/state';
import { expect, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import type { Dice } from '../scale.ts';
import type { Aim, Attack, Attacker } from './attack.ts';
import type { Target } from './targets.ts';
import { ask, type Reply, transmit } from './wire.ts';
import { belongings, must, type Person, type World } from './world.ts';

/** The number of simultaneous requests. */
const LANES = 8;

/**
 * The first requests of a person to a target. They are fixed, so that every target gets them whatever the random choices
 * are.
 */
const OPENING: Aim[] = ['sound', 'theirs', 'handler'];

/**
 * The average number of a person's agents, chats and tasks that are read one by one. Some answers need a git process.
 */
const READ_MOST = 25;

/** How many events the daemon keeps for clients that were away. */
const REPLAY_SIZE = 2000;

/** Answers with which the daemon refuses a request before a handler runs. */
const AT_THE_DOOR =
  /^\{"error":"(Nicht gekoppelt|Unbekannter Endpunkt|Ungültige Adresse|Ungültiges JSON|Zu groß"|Zu tief|Fremder Ursprung|Nur für Norvd-Läufe|Solange ein Agent|(Nicht|Agent nicht|Skill nicht) gefunden")/;

/**
 * Messages of JavaScript, SQLite or the system. They show an error that no code has foreseen, even in an answer with
 * status 400.
 */
const UNFORESEEN =
  /Cannot (read|convert|destructure|use 'in')|is not (a function|iterable)|Maximum call stack|Invalid (time|array|string|URL)|constraint failed|SQLite3? |datatype mismatch|must be (a|of type) |\bE[A-Z]{4,}: |Command failed/;

/** A stack, or one of Node's own warnings. */
const TROUBLE = /\n {4}at |^\(node:\d+\)/;

/** Log entries of routes whose service does not exist in this daemon. */
const NOT_BUILT = /^.*HttpError.*\n {4}at (missing|notFound) /;

/** A child has hit its heap limit. It runs apart from the daemon for this case, and its caller gets a refusal. */
const CHILD_OUT_OF_MEMORY = /^\[norvd\] \w+: Kindprozess beendet .* heap out of memory/;

/** The memory, files and timers that the process still holds after a garbage collection. */
export interface Held {
  bytes: number;
  files: number;
  timers: number;
}

export class Siege {
  /** The pairs of person and target for which a malformed request has reached the handler. */
  readonly reached = new Set<string>();
  /** The targets that have accepted a request. */
  readonly accepted = new Set<string>();
  /** The people whose own secret has appeared in an event. That shows that events are checked at all. */
  readonly heard = new Set<Person>();
  /** The number of malformed requests so far. */
  sent = 0;

  readonly #world: World;
  readonly #dice: Dice;
  /** The faults found so far, with one example of each kind. */
  readonly #faults = new Map<string, string>();
  readonly #tries = new Map<string, number>();
  readonly #agent = new Agent({ keepAlive: true });

  constructor(world: World, dice: Dice) {
    this.#world = world;
    this.#dice = dice;
    onTestFinished(() => this.#agent.destroy());
  }

  /** Opens an event socket for the person, and checks each event for other people's secrets. */
  async listen(person: Person): Promise<WebSocket> {
    const socket = new WebSocket(`${this.#world.daemon.url}/ws?token=${person.token}`);
    socket.on('message', (data) => {
      const text = String(data);
      if (text.includes(person.secret)) this.heard.add(person);
      this.mustKeepSecrets(person, text, 'an event');
    });
    await once(socket, 'open');
    // Ignore errors of the socket. If the daemon dies, the next request fails.
    return socket.on('error', () => {});
  }

  /** Sends one wave of requests, and expects that nothing that belongs to other people has changed. */
  async attack(attacker: Attacker, targets: Target[], deeper: number): Promise<void> {
    const { owner, member, bystander } = this.#world;
    const others = [owner, member, bystander].filter((other) => other !== attacker.person);
    const theirs = () => Promise.all(others.map((other) => belongings(this.#world, other)));
    const before = await theirs();
    await this.#wave(attacker, targets, deeper);
    expect(await theirs(), `${nameOf(attacker.person)} has changed what belongs to others`).toEqual(before);
  }

  /**
   * Sends valid requests for all lists that a person can read. Values that were accepted before must neither break
   * the answers nor reveal other people's secrets.
   */
  async readEverything(person: Person, targets: Target[]): Promise<void> {
    const caller = this.#world.as(person);
    const state = await must<Record<'agents' | 'chats' | 'tasks', { id: string }[]>>(
      caller,
      'GET',
      '/api/state',
    );
    const ids = new Map(Object.entries(state));
    for (const target of targets.filter(({ method, socket }) => method === 'GET' && !socket)) {
      const [, kind] = /^\/api\/(agents|chats|tasks)\/:id[^:]*$/.exec(target.path) ?? [];
      const things = kind ? (ids.get(kind) ?? []) : /^\/api\/[^:]*$/.test(target.path) ? [{ id: '' }] : [];
      for (const { id } of this.#some(things)) {
        const headers = { authorization: `Bearer ${person.token}` };
        const path = target.path.replace(':id', id);
        const request = { method: 'GET', path, headers, body: Buffer.alloc(0) };
        await this.ask(person, { target, request, trespass: false });
      }
    }
  }

  /** Sends one request and judges its answer. */
  async ask(person: Person, attack: Attack): Promise<Reply> {
    const reply = await ask(this.#port, this.#agent, attack.request);
    this.judge(person, attack, reply);
    return reply;
  }

  /** Records what is wrong with an answer. */
  judge(person: Person | null, attack: Attack, { status, text }: Reply): void {
    const { target, transmission, trespass } = attack;
    const example = () => `${status} ${text.slice(0, 200)} ← ${described(person, attack)}`;
    const failed = status === 500 || (transmission && text.includes('HTTP/1.1 500 '));
    if (failed) this.#fault(`500: ${target.name}`, example());
    else if (UNFORESEEN.test(text)) this.#fault(`unforeseen: ${target.name}`, example());
    this.mustKeepSecrets(person, text, target.name, example);
    if (trespass && isYes(target, status)) this.#fault(`let in: ${target.name}`, example());
  }

  /** Records a text that reached the person, but contains the secret of somebody else. */
  mustKeepSecrets(
    person: Person | null,
    text: string,
    where: string,
    example = () => text.slice(0, 300),
  ): void {
    for (const { 0: secret, index } of text.matchAll(/GEHEIM-(Olga|Mia|Tom|draussen)/gi)) {
      if (secret.toLowerCase() === person?.secret.toLowerCase()) continue;
      const place = text.slice(Math.max(0, index - 80), index + 20);
      this.#fault(`${nameOf(person)} reads ${secret}: ${where}`, `…${place}… in ${example()}`);
      return;
    }
  }

  /** Returns the faults so far, in answers, events and the log. */
  faults(): Record<string, string> {
    const { daemon, owner, member } = this.#world;
    for (const entry of daemon.log().split(/^(?=\S)/m)) {
      const isExpected = NOT_BUILT.test(entry) || CHILD_OUT_OF_MEMORY.test(entry);
      const trouble = (TROUBLE.test(entry) || UNFORESEEN.test(entry)) && !isExpected;
      const lines = entry.split('\n', 5).map((line) => line.slice(0, 300));
      if (trouble) this.#fault(`log: ${lines[1]?.trim() || lines[0]}`, lines.join('\n'));
      if (entry.startsWith('stalled for ')) this.#fault('the event loop was held', entry);
      if ([owner, member].some(({ token }) => entry.includes(token))) this.#fault('log: a token', entry);
    }
    return Object.fromEntries(this.#faults);
  }

  /** Stops all turns, and then sends many small events, which replace the larger ones in the replay buffer. */
  async settle(): Promise<void> {
    const { owner, member, bystander } = this.#world;
    for (const person of [owner, member]) await expect.poll(() => this.#stopTurns(person)).toBe(0);
    const headers = { authorization: `Bearer ${bystander.token}` };
    const request = { method: 'PUT', path: '/api/view-settings', headers, body: Buffer.alloc(0) };
    for (let i = 0; i < REPLAY_SIZE; i += LANES) {
      await Promise.all(Array.from({ length: LANES }, () => ask(this.#port, this.#agent, request)));
    }
    this.#agent.destroy();
  }

  async held(): Promise<Held> {
    const { daemon } = this.#world;
    const from = daemon.log().length;
    const line = () => /^held (.*)\n/m.exec(daemon.log().slice(from))?.[1];
    daemon.process.kill('SIGUSR2');
    await expect.poll(line).toBeDefined();
    return JSON.parse(line() ?? '');
  }

  /** Sends a request to every target, and `deeper` requests to targets whose handler reads more than the address. */
  async #wave(attacker: Attacker, targets: Target[], deeper: number): Promise<void> {
    const { fraction } = this.#dice;
    const plan = targets
      .flatMap((target) =>
        Array<Target>(isDeep(target) ? Math.ceil(deeper * (target.slow ? 0.2 : 1)) : 1).fill(target),
      )
      .map((target) => ({ target, place: fraction() + lateness(target) }))
      .sort((a, b) => a.place - b.place);
    const underWay = new Set<Promise<unknown>>();
    for (const { target } of plan) {
      const aim = this.#aim(attacker.person, target);
      if (aim !== 'sound') this.sent++;
      const sending = this.#send(attacker.person, await attacker.attack(target, aim), aim);
      const lane: Promise<unknown> = sending.then(() => underWay.delete(lane));
      underWay.add(lane);
      if (underWay.size >= LANES) await Promise.race(underWay);
      const { exitCode, signalCode } = this.#world.daemon.process;
      if (exitCode !== null || signalCode)
        throw new Error(`The daemon died:\n${this.#world.daemon.log().slice(-2000)}`);
    }
    await Promise.all(underWay);
  }

  #aim(person: Person | null, { name, sample }: Target): Aim {
    const key = `${nameOf(person)} ${name}`;
    const tries = this.#tries.get(key) ?? 0;
    this.#tries.set(key, tries + 1);
    const lucky = this.#dice.fraction() < (sample ? 0.6 : 0.2) ? 'handler' : 'anywhere';
    if (!person) return tries === 0 ? 'theirs' : lucky;
    const fixed = OPENING.filter((aim) => aim !== 'sound' || sample)[tries];
    if (fixed) return fixed;
    // Many requests are refused before the handler. So repeat what has not got through yet.
    if (sample && !this.accepted.has(name) && tries % 2 === 0) return 'sound';
    return this.reached.has(key) ? lucky : 'handler';
  }

  /**
   * Stops the person's running turns, some of which wait for a card that nobody decides. Returns how many there were.
   */
  async #stopTurns(person: Person): Promise<number> {
    const caller = this.#world.as(person);
    const running = (await must<AppState>(caller, 'GET', '/api/state')).chats.filter((chat) => chat.running);
    for (const { id } of running) await must(caller, 'POST', `/api/chats/${id}/stop`);
    return running.length;
  }

  #some<T>(things: T[]): T[] {
    return things.filter(() => this.#dice.fraction() < READ_MOST / things.length);
  }

  get #port(): number {
    return Number(new URL(this.#world.daemon.url).port);
  }

  async #send(person: Person | null, attack: Attack, aim: Aim): Promise<void> {
    const { target, request, transmission } = attack;
    try {
      const reply = await (transmission
        ? transmit(this.#port, transmission)
        : ask(this.#port, this.#agent, request));
      this.judge(person, attack, reply);
      const { status, text } = reply;
      const asMeant = request.method === target.method && (target.socket || !transmission);
      if (!asMeant || (status === 0 && !target.socket) || status === 429 || AT_THE_DOOR.test(text)) return;
      if (aim !== 'sound') this.reached.add(`${nameOf(person)} ${target.name}`);
      if (isYes(target, status)) this.accepted.add(target.name);
    } catch (error) {
      this.#fault(`no answer: ${target.name}`, `${error} ← ${described(person, attack)}`);
    }
  }

  #fault(kind: string, example: string): void {
    if (!this.#faults.has(kind)) this.#faults.set(kind, example);
  }
}

function isYes({ socket }: Target, status: number): boolean {
  return socket ? status === 101 : status >= 200 && status < 300;
}

function isDeep({ sample, socket, headers }: Target): boolean {
  return Boolean(sample || socket || headers);
}

/**
 * Orders the targets within a wave. Deletions come last, so that the other requests find their records. Requests to
 * the model proxy come first, because it makes strangers wait, which can happen while the others run.
 */
function lateness({ method, path }: Target): number {
  if (method === 'DELETE') return /^\/api\/(agents|chats)\/:id$/.test(path) ? 2 : 1;
  return path.startsWith('/llm/') ? -0.5 : 0;
}

function nameOf(person: Person | null): string {
  return person?.name ?? 'nobody';
}

function described(person: Person | null, { request, transmission }: Attack): string {
  const { method, path, headers, body } = request;
  const sent = transmission
    ? transmission.bytes.toString('latin1')
    : `${method} ${path} ${JSON.stringify(headers)} ${body}`;
  return `${nameOf(person)}: ${sent.replace(/(.{1,6}?)\1{20,}/gs, '$1$1$1…').slice(0, 700)}`;
}
