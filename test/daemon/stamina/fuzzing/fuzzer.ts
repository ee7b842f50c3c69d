/** Sends malformed requests, and checks everything that comes back: answers, events and the log. */
import { once } from 'node:events';
import { Agent } from 'node:http';
import type { AppState } from '@norv/shared/records/state';
import { expect, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import { ok } from '../../requests.ts';
import { withSourcePositions } from '../../source-positions.ts';
import type { Random } from '../run-options.ts';
import { type Reply, sendBytes, sendRequest } from './raw-requests.ts';
import type { FlawScope, FuzzRequest, RequestBuilder } from './request-builder.ts';
import { type Person, readProtectedRecords, type Setup } from './setup.ts';
import type { Target } from './targets.ts';

/** The number of simultaneous requests. */
const MAX_PARALLEL = 8;

/**
 * The malformed parts of a person's first requests to a target. They are fixed, so that every target gets them whatever
 * the random choices are.
 */
const FIRST_SCOPES: FlawScope[] = ['none', 'foreign-id', 'handler'];

/**
 * The average number of a person's agents, chats and tasks that are read one by one. Some answers need a git process.
 */
const AVERAGE_READS = 25;

/** How many events the daemon keeps for clients that were away. */
const REPLAY_SIZE = 2000;

/** Answers with which the daemon refuses a request before a handler runs. */
const REFUSED_BEFORE_HANDLER =
  /^\{"error":"(Nicht gekoppelt|Unbekannter Endpunkt|Ungültige Adresse|Ungültiges JSON|Zu groß"|Zu tief|Fremder Ursprung|Nur für Norvd-Läufe|Solange ein Agent|(Nicht|Agent nicht|Skill nicht) gefunden")/;

/**
 * Messages of JavaScript, SQLite or the system. They show an error that no code has foreseen, even in an answer with
 * status 400.
 */
const UNEXPECTED_ERROR =
  /Cannot (read|convert|destructure|use 'in')|is not (a function|iterable)|Maximum call stack|Invalid (time|array|string|URL)|constraint failed|SQLite3? |datatype mismatch|must be (a|of type) |\bE[A-Z]{4,}: |Command failed/;

/** A stack, or one of Node's own warnings. */
const STACK_OR_WARNING = /\n {4}at |^\(node:\d+\)/;

/** A child has hit its heap limit. It runs apart from the daemon for this case, and its caller gets a refusal. */
const CHILD_OUT_OF_MEMORY = /^\[norvd\] \w+: Kindprozess beendet .* heap out of memory/;

/** The memory, files and timers that the process still holds after a garbage collection. */
export interface ResourceUsage {
  bytes: number;
  files: number;
  timers: number;
}

/** Keeps the faults of one test, and counts what its requests have reached. */
export class Fuzzer {
  /** The pairs of person and target for which a malformed request has reached the handler. */
  readonly reachedHandlers = new Set<string>();
  /** The targets that have accepted a request. */
  readonly accepted = new Set<string>();
  /** The people whose own secret has appeared in an event. That shows that events are checked at all. */
  readonly receivedOwnSecret = new Set<Person>();
  /** The number of malformed requests so far. */
  sent = 0;

  readonly #setup: Setup;
  readonly #random: Random;
  /** The faults found so far, with one example of each kind. */
  readonly #faults = new Map<string, string>();
  readonly #tries = new Map<string, number>();
  readonly #agent = new Agent({ keepAlive: true });

  constructor(setup: Setup, random: Random) {
    this.#setup = setup;
    this.#random = random;
    onTestFinished(() => this.#agent.destroy());
  }

  /** Opens an event socket for the person, and checks each event for other people's secrets. */
  async openEventSocket(person: Person): Promise<WebSocket> {
    const socket = new WebSocket(`${this.#setup.daemon.url}/ws?token=${person.token}`);
    socket.on('message', (data) => {
      const text = String(data);
      if (text.includes(person.secret)) this.receivedOwnSecret.add(person);
      this.checkForSecrets(person, text, 'an event');
    });
    await once(socket, 'open');
    // Ignore errors of the socket. If the daemon dies, the next request fails.
    return socket.on('error', () => {});
  }

  /** Sends one wave of requests, and expects that nothing that belongs to other people has changed. */
  async sendWave(builder: RequestBuilder, targets: Target[], repeats: number): Promise<void> {
    const { owner, member, bystander } = this.#setup;
    const others = [owner, member, bystander].filter((other) => other !== builder.person);
    const othersRecords = () => Promise.all(others.map((other) => readProtectedRecords(this.#setup, other)));
    const before = await othersRecords();
    await this.#wave(builder, targets, repeats);
    expect(await othersRecords(), `${nameOf(builder.person)} has changed what belongs to others`).toEqual(
      before,
    );
  }

  /**
   * Sends valid requests for all lists that a person can read. Values that were accepted before must neither break
   * the answers nor reveal other people's secrets.
   */
  async readEverything(person: Person, targets: Target[]): Promise<void> {
    const caller = this.#setup.callerOf(person);
    const state = await ok<Record<'agents' | 'chats' | 'tasks', { id: string }[]>>(
      caller,
      'GET',
      '/api/state',
    );
    const ids = new Map(Object.entries(state));
    for (const target of targets.filter(({ method, socket }) => method === 'GET' && !socket)) {
      const [, kind] = /^\/api\/(agents|chats|tasks)\/:id[^:]*$/.exec(target.path) ?? [];
      const records = kind ? (ids.get(kind) ?? []) : /^\/api\/[^:]*$/.test(target.path) ? [{ id: '' }] : [];
      for (const { id } of this.#sample(records)) {
        const headers = { authorization: `Bearer ${person.token}` };
        const path = target.path.replace(':id', id);
        const request = { method: 'GET', path, headers, body: Buffer.alloc(0) };
        await this.send(person, { target, request, mustBeRefused: false });
      }
    }
  }

  /** Sends one request and checks its answer. */
  async send(person: Person, fuzzRequest: FuzzRequest): Promise<Reply> {
    const reply = await sendRequest(this.#port, this.#agent, fuzzRequest.request);
    this.checkReply(person, fuzzRequest, reply);
    return reply;
  }

  /** Records what is wrong with an answer. */
  checkReply(person: Person | null, fuzzRequest: FuzzRequest, { status, text }: Reply): void {
    const { target, transmission, mustBeRefused } = fuzzRequest;
    const example = () => `${status} ${text.slice(0, 200)} ← ${described(person, fuzzRequest)}`;
    const failed = status === 500 || (transmission && text.includes('HTTP/1.1 500 '));
    if (failed) this.#fault(`500: ${target.name}`, example());
    else if (UNEXPECTED_ERROR.test(text)) this.#fault(`unexpected error: ${target.name}`, example());
    this.checkForSecrets(person, text, target.name, example);
    if (mustBeRefused && isAccepted(target, status)) this.#fault(`accepted: ${target.name}`, example());
  }

  /** Records a text that reached the person, but contains the secret of somebody else. */
  checkForSecrets(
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
    const { daemon, owner, member } = this.#setup;
    for (const entry of daemon.log().split(/^(?=\S)/m)) {
      const isFault =
        (STACK_OR_WARNING.test(entry) || UNEXPECTED_ERROR.test(entry)) && !CHILD_OUT_OF_MEMORY.test(entry);
      const lines = entry.split('\n', 5).map((line) => line.slice(0, 300));
      if (isFault) this.#fault(`log: ${lines[1]?.trim() || lines[0]}`, withSourcePositions(lines.join('\n')));
      if (entry.startsWith('stalled for ')) this.#fault('the event loop was blocked', entry);
      if ([owner, member].some(({ token }) => entry.includes(token))) this.#fault('log: a token', entry);
    }
    return Object.fromEntries(this.#faults);
  }

  /** Stops all turns, and then sends many small events, which replace the larger ones in the replay buffer. */
  async settle(): Promise<void> {
    const { owner, member, bystander } = this.#setup;
    for (const person of [owner, member]) await expect.poll(() => this.#stopTurns(person)).toBe(0);
    const headers = { authorization: `Bearer ${bystander.token}` };
    const request = { method: 'PUT', path: '/api/view-settings', headers, body: Buffer.alloc(0) };
    for (let i = 0; i < REPLAY_SIZE; i += MAX_PARALLEL) {
      await Promise.all(
        Array.from({ length: MAX_PARALLEL }, () => sendRequest(this.#port, this.#agent, request)),
      );
    }
    this.#agent.destroy();
  }

  async resourceUsage(): Promise<ResourceUsage> {
    const { daemon } = this.#setup;
    const from = daemon.log().length;
    const line = () => /^resources (.*)\n/m.exec(daemon.log().slice(from))?.[1];
    daemon.process.kill('SIGUSR2');
    await expect.poll(line).toBeDefined();
    return JSON.parse(line() ?? '');
  }

  /** Sends a request to every target, and `repeats` requests to targets whose handler reads more than the address. */
  async #wave(builder: RequestBuilder, targets: Target[], repeats: number): Promise<void> {
    const { fraction } = this.#random;
    const plan = targets
      .flatMap((target) =>
        Array<Target>(readsMoreThanAddress(target) ? Math.ceil(repeats * (target.slow ? 0.2 : 1)) : 1).fill(
          target,
        ),
      )
      .map((target) => ({ target, place: fraction() + positionInWave(target) }))
      .sort((a, b) => a.place - b.place);
    const running = new Set<Promise<unknown>>();
    for (const { target } of plan) {
      const scope = this.#scope(builder.person, target);
      if (scope !== 'none') this.sent++;
      const sending = this.#sendInWave(builder.person, await builder.build(target, scope), scope);
      const request: Promise<unknown> = sending.then(() => running.delete(request));
      running.add(request);
      if (running.size >= MAX_PARALLEL) await Promise.race(running);
      const { exitCode, signalCode } = this.#setup.daemon.process;
      if (exitCode !== null || signalCode)
        throw new Error(`The daemon died:\n${this.#setup.daemon.log().slice(-2000)}`);
    }
    await Promise.all(running);
  }

  #scope(person: Person | null, { name, sample }: Target): FlawScope {
    const key = `${nameOf(person)} ${name}`;
    const tries = this.#tries.get(key) ?? 0;
    this.#tries.set(key, tries + 1);
    const usual = this.#random.fraction() < (sample ? 0.6 : 0.2) ? 'handler' : 'anywhere';
    if (!person) return tries === 0 ? 'foreign-id' : usual;
    const fixed = FIRST_SCOPES.filter((scope) => scope !== 'none' || sample)[tries];
    if (fixed) return fixed;
    // Many requests are refused before the handler. So repeat what has not got through yet.
    if (sample && !this.accepted.has(name) && tries % 2 === 0) return 'none';
    return this.reachedHandlers.has(key) ? usual : 'handler';
  }

  /**
   * Stops the person's running turns, some of which wait for a card that nobody decides. Returns how many there were.
   */
  async #stopTurns(person: Person): Promise<number> {
    const caller = this.#setup.callerOf(person);
    const running = (await ok<AppState>(caller, 'GET', '/api/state')).chats.filter((chat) => chat.running);
    for (const { id } of running) await ok(caller, 'POST', `/api/chats/${id}/stop`);
    return running.length;
  }

  #sample<T>(records: T[]): T[] {
    return records.filter(() => this.#random.fraction() < AVERAGE_READS / records.length);
  }

  get #port(): number {
    return Number(new URL(this.#setup.daemon.url).port);
  }

  async #sendInWave(person: Person | null, fuzzRequest: FuzzRequest, scope: FlawScope): Promise<void> {
    const { target, request, transmission } = fuzzRequest;
    try {
      const reply = await (transmission
        ? sendBytes(this.#port, transmission)
        : sendRequest(this.#port, this.#agent, request));
      this.checkReply(person, fuzzRequest, reply);
      const { status, text } = reply;
      const isAsBuilt = request.method === target.method && (target.socket || !transmission);
      if (
        !isAsBuilt ||
        (status === 0 && !target.socket) ||
        status === 429 ||
        REFUSED_BEFORE_HANDLER.test(text)
      )
        return;
      if (scope !== 'none') this.reachedHandlers.add(`${nameOf(person)} ${target.name}`);
      // No speech service can be reached, so it alone refuses a valid voice memo.
      const isRecording = status === 424 && text.includes('Die Abschrift geht gerade nicht');
      if (isAccepted(target, status) || isRecording) this.accepted.add(target.name);
    } catch (error) {
      this.#fault(`no answer: ${target.name}`, `${error} ← ${described(person, fuzzRequest)}`);
    }
  }

  #fault(kind: string, example: string): void {
    if (!this.#faults.has(kind)) this.#faults.set(kind, example);
  }
}

function isAccepted({ socket }: Target, status: number): boolean {
  return socket ? status === 101 : status >= 200 && status < 300;
}

function readsMoreThanAddress({ sample, socket, headers }: Target): boolean {
  return Boolean(sample || socket || headers);
}

/**
 * Orders the targets within a wave. Deletions come last, so that the other requests find their records. Requests to
 * the model proxy come first, because it makes strangers wait, which can happen while the others run.
 */
function positionInWave({ method, path }: Target): number {
  if (method === 'DELETE') return /^\/api\/(agents|chats)\/:id$/.test(path) ? 2 : 1;
  return path.startsWith('/llm/') ? -0.5 : 0;
}

function nameOf(person: Person | null): string {
  return person?.name ?? 'nobody';
}

function described(person: Person | null, { request, transmission }: FuzzRequest): string {
  const { method, path, headers, body } = request;
  const sent = transmission
    ? transmission.bytes.toString('latin1')
    : `${method} ${path} ${JSON.stringify(headers)} ${body}`;
  return `${nameOf(person)}: ${sent.replace(/(.{1,6}?)\1{20,}/gs, '$1$1$1…').slice(0, 700)}`;
}
