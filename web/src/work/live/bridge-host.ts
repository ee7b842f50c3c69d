/**
 * The viewer's side of the bridge to a live page, without any view.
 *
 * `show` says which page is shown. It makes a link with an address for the frame, and the page that the frame loads
 * binds itself to that link with the nonce in its address. From then on the host passes datasets, activity and theme to
 * the page and carries out its requests. When another document appears in the frame, the link is dead, and only
 * `reload` makes a new one.
 *
 * A new version replaces the page by itself only if nobody has touched the page since it was loaded. What somebody has
 * typed or chosen there may exist only in the page's own script. So a touched page stays and works on with the present
 * data, and `state.newer` offers the new version.
 *
 * Datasets also go into `state`, for the views around the frame. Their values reach the page directly.
 */

import { errorText } from '@norv/shared/errors';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import { type Fields, isRecord } from '@norv/shared/json';
import {
  appValuesAllowed,
  type FrameLink,
  isAppValue,
  linkOpen,
  newLink,
  onConfirmed,
  onFrameLoad,
  onReady,
} from '@norv/shared/live/frame-link';
import { appBound, hasAppSource, namesInPage, pageMeta, presentName } from '@norv/shared/live/rules';
import type { ArtifactMember } from '@norv/shared/records/artifact';
import type { LiveActivity, LiveDataset, LiveKeptDataset, LiveTriggerState } from '@norv/shared/records/live';
import { api } from '../../client/api/index.ts';
import { NO_ANSWER } from '../../client/http.ts';
import { keptList, randomId } from '../../client/wishes/kept.ts';
import { isMissingAnswer } from '../../client/wishes/repeat.ts';
import { type Confirmation, PAGE_REQUESTS, type RequestScope, type ShownPage } from './page-requests.ts';
import { PageSaves, type SaveCalls } from './page-saves.ts';

const BRIDGE_PENDING_MAX = 3;
const WAITS_FOR_PERSON = 'Bestätigung im Viewer ausstehend';
/** Delay before failed requests are repeated. Nobody can reload a wall display. */
const RETRY_MS = 10_000;
/** A wall display that nobody has touched for this long takes the new version. Nothing can be saved there. */
const KIOSK_REST_MS = 5 * 60_000;
/** The time after a click outside the page in which a save still counts as the person's own, in milliseconds. */
const LEAVE_MS = 1000;

/**
 * The inputs without an answer, each with the id of its page. A phone may end the page meanwhile, so the next window that
 * shows it tells the person.
 */
const unansweredInputs = keptList<string>('input', () => {});

/** A newer version than the one in the frame, which somebody has touched. */
export interface NewerVersion {
  version: number;
  /** The datasets whose changes reach only the new version. */
  missed: readonly string[];
}

export interface BridgeState {
  /** The frame to render, or null before the first `show`. When the key changes, mount a new frame element. */
  frame: { key: string; src: string; sealed: boolean } | null;
  /** The frame has navigated to another page or has reloaded by itself. */
  disconnected: boolean;
  newer: NewerVersion | null;
  /** The datasets by name, in the order of the schema. */
  datasets: ReadonlyMap<string, LiveDataset>;
  /** The agents working on the artifact, by id. */
  activities: ReadonlyMap<string, LiveActivity>;
  members: readonly ArtifactMember[];
  triggers: readonly LiveTriggerState[];
  /** Entries that the person still has to keep or delete. The page never gets them. */
  held: readonly LiveKeptDataset[];
  confirmations: readonly Confirmation[];
}

const EMPTY: BridgeState = {
  frame: null,
  disconnected: false,
  newer: null,
  datasets: new Map(),
  activities: new Map(),
  members: [],
  triggers: [],
  held: [],
  confirmations: [],
};

export class BridgeHost {
  #state = EMPTY;
  readonly #listeners = new Set<() => void>();
  readonly #onProblem: (message: string, lostInPage?: string) => void;

  /** The page that the viewer wants to show. */
  #page: ShownPage | null = null;
  /** The page in the frame, which can be an earlier version. */
  #framed: Pick<ShownPage, 'artifact' | 'version'> | null = null;
  /** The time of the last touch of the page in the frame, in epoch milliseconds. Null if the page is untouched. */
  #touched: number | null = null;
  /** Counts the inputs in the page, and how many of them came before its last successful save. */
  #inputs = 0;
  #savedInputs = 0;
  #rest: ReturnType<typeof setTimeout> | undefined;
  #frame: HTMLIFrameElement | null = null;
  /** Whether the page in the frame has the keyboard focus. */
  #hasFocus = false;
  /** The time at which the person last left the page, for example with a click beside it. */
  #left = 0;
  #link: FrameLink | null = null;
  #port: MessagePort | null = null;
  /** The saves of the page in the frame. */
  #saves = new PageSaves();
  /** True after the first successful load of the artifact's data. */
  #loaded = false;
  #lastConfirmation = 0;

  /** Increased with every load and event, to determine which of two answers about a dataset is newer. */
  #clock = 0;
  readonly #changedAt = new Map<string, number>();
  #lastLoad = 0;
  /** True after a failed load. Only the first of several failures in a row is reported. */
  #isFailing = false;
  #retry: ReturnType<typeof setTimeout> | undefined;

  /**
   * `onProblem` receives German sentences about data that could not be loaded or sent. With the title `lostInPage`, an
   * input in that page may be lost, and its person may not be looking any more.
   */
  constructor(onProblem: (message: string, lostInPage?: string) => void) {
    this.#onProblem = onProblem;
    window.addEventListener('message', this.#onWindowMessage);
    window.addEventListener('keydown', this.#onKeyDown);
    window.addEventListener('blur', this.#onBlur);
    window.addEventListener('focus', this.#onFocus);
  }

  // Functions for `useSyncExternalStore`.

  readonly getState = (): BridgeState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  // Methods that the view calls.

  /** Call this after every change of these values. The existing frame is kept unless its page has to load again. */
  show(page: ShownPage): void {
    const before = this.#page;
    this.#page = page;
    if (before?.artifact.id !== page.artifact.id) this.#forgetArtifact();
    if (before?.theme !== page.theme) this.#post({ type: 'theme', theme: page.theme });
    if (this.#isFramed(page)) {
      this.#framed = page;
      if (this.#state.newer !== null) this.#change({ newer: null });
      return;
    }
    // The person has not chosen this version, it is just the newest one.
    const follows =
      before?.artifact.id === page.artifact.id &&
      before.version === before.latest &&
      page.version === page.latest;
    if (follows) this.#follow(page);
    else this.reload();
  }

  /** Shows a new version that the person has not chosen. */
  #follow({ artifact: { schema }, version, kiosk }: ShownPage): void {
    clearTimeout(this.#rest);
    const restsIn = kiosk ? (this.#touched ?? 0) + KIOSK_REST_MS - Date.now() : Number.POSITIVE_INFINITY;
    if (this.#touched === null || restsIn <= 0) {
      this.reload();
      return;
    }
    if (kiosk) this.#rest = setTimeout(() => this.#page && this.#follow(this.#page), restsIn);
    const missed = Object.keys(this.#framed?.artifact.schema?.datasets ?? {})
      .map((used) => this.#presentName(used))
      .filter((name) => !schema || !Object.hasOwn(schema.datasets, name) || appBound(schema, name));
    this.#change({ newer: { version, missed } });
    // The new version may have renamed datasets.
    this.#sendInit();
  }

  #isFramed({ artifact, version }: ShownPage): boolean {
    const framed = this.#framed;
    return (
      framed?.artifact.id === artifact.id &&
      framed.version === version &&
      hasAppSource(framed.artifact.schema) === hasAppSource(artifact.schema)
    );
  }

  /**
   * Whether somebody has entered something in the page since it last saved anything, or still has to confirm what the
   * page wants to send to an agent.
   */
  get hasUnsavedInput(): boolean {
    return this.#inputs > this.#savedInputs || this.#state.confirmations.length > 0;
  }

  /** Loads the page into a new frame, under a new nonce. */
  reload(): void {
    if (!this.#page) return;
    const { artifact, version } = this.#page;
    const nonce = randomNonce();
    const src = api.artifactUrl(artifact.id, { version, bridge: nonce });
    const sealed = hasAppSource(artifact.schema);
    const key = `${src}|${sealed ? 's' : 'o'}`;
    this.#closePort();
    this.#link = newLink(key, nonce, sealed);
    this.#saves = new PageSaves();
    this.#forgetTouches();
    this.#framed = { artifact, version };
    // App data is removed until the daemon provides it again for the new page.
    const datasets = new Map(
      [...this.#state.datasets].map(([name, dataset]) => [
        name,
        isAppValue(dataset) ? { ...dataset, value: null } : dataset,
      ]),
    );
    this.#change({ frame: { key, src, sealed }, disconnected: false, newer: null, datasets });
    void this.load();
  }

  /** Ref callback for the frame element that shows `state.frame`. */
  readonly attach = (frame: HTMLIFrameElement | null): void => {
    this.#frame?.removeEventListener('load', this.#onLoad);
    this.#frame = frame;
    frame?.addEventListener('load', this.#onLoad);
  };

  /** Loads the artifact's data. Also call it after each reconnect, because missed events aren't replayed. */
  async load(): Promise<void> {
    const artifactId = this.#page?.artifact.id;
    if (!artifactId) return;
    clearTimeout(this.#retry);
    this.#clock += 1;
    const started = this.#clock;
    this.#lastLoad = started;
    try {
      const live = await api.live(artifactId);
      if (this.#lastLoad !== started) return;
      this.#loaded = true;
      this.#isFailing = false;
      this.#change({
        datasets: this.#mergeDatasets(live.datasets, started),
        activities: new Map(live.activities.map((activity) => [activity.agentId, activity])),
        members: live.members,
        triggers: live.triggers,
      });
      this.#sendInit();
      void this.#loadHeld(artifactId);
      while (unansweredInputs.takeLeft((pageId) => pageId === artifactId)) {
        this.#onProblem(NO_ANSWER, this.#page?.artifact.title);
      }
    } catch (error) {
      if (this.#lastLoad !== started) return;
      if (!this.#isFailing) this.#onProblem(`Live-Daten nicht geladen: ${errorText(error)}`);
      this.#isFailing = true;
      this.#loadLater();
    }
  }

  #loadLater(): void {
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => void this.load(), RETRY_MS);
  }

  /** Pass every event of the daemon to this method. */
  readonly onServerEvent = (event: ServerEvent): void => {
    const artifactId = this.#page?.artifact.id;
    if (event.type === 'artifact.data' && event.artifactId === artifactId) this.#onData(event);
    if (event.type === 'artifact.activity' && event.activity.artifactId === artifactId) {
      this.#onActivity(event.activity);
    }
    if (event.type === 'artifact.trigger' && event.artifactId === artifactId) {
      this.#change({ triggers: event.triggers });
    }
    if (event.type === 'artifact.updated' && event.artifact.id === artifactId) {
      void this.#loadMembers(artifactId);
      void this.#loadHeld(artifactId);
    }
  };

  /** Keeps or deletes the held entries as the person has read them. */
  async decideHeld({ name, updated }: LiveKeptDataset, accept: boolean): Promise<void> {
    const artifactId = this.#page?.artifact.id;
    if (!artifactId) return;
    try {
      await api.decideKept(artifactId, name, { into: accept ? name : null, updated });
    } catch (error) {
      this.#onProblem(errorText(error));
    }
    await this.#loadHeld(artifactId);
  }

  /** Executes a request of the page that the person has confirmed, or discards it. */
  async decide(key: number, accept: boolean): Promise<void> {
    const item = this.#state.confirmations.find((confirmation) => confirmation.key === key);
    if (!item || !this.#page) return;
    const { artifact } = this.#page;
    this.#change({ confirmations: this.#state.confirmations.filter((other) => other !== item) });
    if (!accept) return;
    if (item.kind === 'instruct') {
      // A text that can't be sent returns to the field below the page, where a note says why.
      await api.instructArtifact(artifact.id, item.text).catch(() => {});
      return;
    }
    try {
      await api.artifactAction(artifact.id, item.name, item.args, item.version, true);
    } catch (error) {
      this.#tellOfInput({ artifact }, error);
      // Pages empty their fields after a request, so its arguments exist only here. A repeated request counts once.
      if (this.#page?.artifact.id === artifact.id) {
        this.#change({ confirmations: [...this.#state.confirmations, item] });
      }
    }
  }

  /** Closes the connection to the page permanently. */
  close(): void {
    window.removeEventListener('message', this.#onWindowMessage);
    window.removeEventListener('keydown', this.#onKeyDown);
    window.removeEventListener('blur', this.#onBlur);
    window.removeEventListener('focus', this.#onFocus);
    this.attach(null);
    this.#closePort();
    clearTimeout(this.#retry);
    clearTimeout(this.#rest);
    this.#link = null;
    this.#page = null;
    this.#lastLoad = 0;
    this.#listeners.clear();
  }

  #change(patch: Partial<BridgeState>): void {
    this.#state = { ...this.#state, ...patch };
    for (const listener of [...this.#listeners]) listener();
  }

  #forgetArtifact(): void {
    this.#loaded = false;
    this.#changedAt.clear();
    this.#state = EMPTY;
  }

  // Data from the daemon.

  /**
   * Merges loaded datasets into the state. Datasets that an event has changed since the load began keep that newer
   * value.
   */
  #mergeDatasets(loaded: readonly LiveDataset[], started: number): Map<string, LiveDataset> {
    const overtaken = (name: string) => (this.#changedAt.get(name) ?? 0) > started;
    const datasets = new Map<string, LiveDataset>();
    for (const dataset of loaded) {
      const current = this.#state.datasets.get(dataset.name);
      if (!overtaken(dataset.name)) {
        datasets.set(dataset.name, dataset);
        this.#changedAt.set(dataset.name, started);
      } else if (current) datasets.set(dataset.name, current);
    }
    for (const [name, dataset] of this.#state.datasets) {
      if (!datasets.has(name) && overtaken(name)) datasets.set(name, dataset);
    }
    return datasets;
  }

  #onData({ artifactId, name, dataset }: ServerEventOf<'artifact.data'>): void {
    this.#clock += 1;
    const changed = this.#clock;
    this.#changedAt.set(name, changed);
    if (!dataset) {
      // The dataset may only have lost its value. If a new version no longer has it, an older page keeps the last one.
      void this.load();
      return;
    }
    if (!dataset.large) {
      this.#applyDataset(name, dataset);
      return;
    }
    api.dataset(artifactId, name).then(
      (whole) => {
        if (this.#isLatest(artifactId, name, changed)) this.#applyDataset(name, whole);
      },
      (error) => {
        if (!this.#isLatest(artifactId, name, changed)) return;
        this.#onProblem(`„${name}“ nicht geladen: ${errorText(error)}`);
        this.#loadLater();
      },
    );
  }

  #isLatest(artifactId: string, name: string, changed: number): boolean {
    return this.#page?.artifact.id === artifactId && this.#changedAt.get(name) === changed;
  }

  #applyDataset(name: string, dataset: LiveDataset): void {
    this.#change({ datasets: new Map(this.#state.datasets).set(name, dataset) });
    if (isAppValue(dataset) && !this.#appValuesAllowed()) return;
    this.#saves.give(name, dataset.rev, dataset.value);
    const sent = { value: dataset.value, rev: dataset.rev, ...pageMeta(dataset) };
    for (const used of this.#namesInPage(name)) this.#post({ type: 'data', name: used, dataset: sent });
  }

  #namesInPage(name: string): string[] {
    const schema = this.#page?.artifact.schema;
    return schema && this.#framed ? namesInPage(schema, this.#framed.version, name) : [name];
  }

  #presentName(used: string): string {
    const schema = this.#page?.artifact.schema;
    return schema && this.#framed ? presentName(schema, this.#framed.version, used) : used;
  }

  /** Gives the page a dataset that this window has loaded or written itself, unless an event brought a newer one. */
  #showNewest(dataset: LiveDataset): void {
    const known = this.#state.datasets.get(dataset.name);
    if (known && known.rev > dataset.rev) {
      this.#applyDataset(known.name, known);
      return;
    }
    this.#clock += 1;
    this.#changedAt.set(dataset.name, this.#clock);
    this.#applyDataset(dataset.name, dataset);
  }

  #onActivity(activity: LiveActivity): void {
    const activities = new Map(this.#state.activities);
    if (activity.state === 'working') activities.set(activity.agentId, activity);
    else activities.delete(activity.agentId);
    this.#change({ activities });
    this.#post({ type: 'activity', activity: liveActivityFromEvent(activity) });
  }

  async #loadMembers(artifactId: string): Promise<void> {
    // Ignore errors: the members are only shown beside the page, and the next load fetches them again.
    const members = await api.artifactMembers(artifactId).catch(() => null);
    if (members && this.#page?.artifact.id === artifactId) this.#change({ members });
  }

  async #loadHeld(artifactId: string): Promise<void> {
    const held = await api.keptDatasets(artifactId, { undecided: true }).catch(() => null);
    if (held && this.#page?.artifact.id === artifactId) this.#change({ held });
  }

  // The connection to the page.

  readonly #onLoad = (): void => {
    if (!this.#link || !onFrameLoad(this.#link)) return;
    this.#closePort();
    this.#forgetTouches();
    this.#change({ disconnected: true });
  };

  readonly #onWindowMessage = ({ source, data, ports }: MessageEvent<unknown>): void => {
    if (!this.#frame || source !== this.#frame.contentWindow || !isMessage(data)) return;
    if (data.type === 'ready') this.#bind(data.nonce, ports[0] ?? null);
    else if (data.type === 'touched') this.#onTouched(data);
    // Ignore window messages once the page has a channel, because the window may then contain another document.
    else if (!this.#port) void this.#answer(data);
  };

  /** A page can be touched before it is connected, so its messages over the window count, too. */
  #onTouched({ nonce, input }: PageMessage): void {
    if (nonce !== this.#link?.nonce) return;
    this.#touched = Date.now();
    if (input !== true) return;
    if (this.#inputs === this.#savedInputs) this.#saves.beginInput();
    this.#inputs += 1;
  }

  /** Call this when the frame shows another document, which nobody has touched yet. */
  #forgetTouches(): void {
    this.#touched = null;
    this.#savedInputs = this.#inputs;
    clearTimeout(this.#rest);
  }

  #bind(nonce: unknown, port: MessagePort | null): void {
    const link = this.#link;
    if (!link || !onReady(link, nonce)) {
      port?.close();
      return;
    }
    this.#port = port;
    if (port) port.onmessage = ({ data }) => void (isMessage(data) && this.#answer(data));
    this.#sendInit();
    if (link.sealedAtLoad) void this.#confirm(link);
  }

  /** Asks the daemon whether it delivered this page in sealed form. Only then the page gets app data. */
  async #confirm(link: FrameLink): Promise<void> {
    const artifactId = this.#page?.artifact.id;
    if (!artifactId || link !== this.#link) return;
    try {
      const sealed = await api.bridgeSealed(artifactId, link.nonce);
      if (onConfirmed(link, this.#link, sealed)) this.#sendInit();
    } catch {
      setTimeout(() => void this.#confirm(link), RETRY_MS);
    }
  }

  #closePort(): void {
    this.#port?.close();
    this.#port = null;
  }

  #appValuesAllowed(): boolean {
    if (!this.#link || !this.#page || !this.#port) return false;
    return appValuesAllowed(this.#link, this.#framed?.version !== this.#page.latest);
  }

  /**
   * Sends the page all data that it may have. The page keeps the last state of all other data. Before the first load
   * nothing is sent, so that the page keeps the data with which it was delivered.
   */
  #sendInit(): void {
    if (!this.#loaded || !this.#page) return;
    const allowed = this.#appValuesAllowed();
    const datasets = [...this.#state.datasets.values()];
    const sent = datasets.flatMap((dataset) => {
      if (isAppValue(dataset) && !allowed) return [];
      const { name, value, rev } = dataset;
      this.#saves.give(name, rev, value);
      return this.#namesInPage(name).map((used) => ({ name: used, value, meta: pageMeta(dataset), rev }));
    });
    this.#post({
      type: 'init',
      data: Object.fromEntries(sent.map(({ name, value }) => [name, value])),
      meta: Object.fromEntries(sent.map(({ name, meta }) => [name, meta])),
      revs: Object.fromEntries(sent.map(({ name, rev }) => [name, rev])),
      theme: this.#page.theme,
      activities: [...this.#state.activities.values()].map(liveActivityFromEvent),
    });
  }

  /** The page prints itself whole. The browser would print this window, with only the part of the page that is seen. */
  readonly #onKeyDown = (event: KeyboardEvent): void => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'p') return;
    // The person may be reading the page's source, with the page hidden behind it.
    if (!this.#link || !linkOpen(this.#link) || !this.#frame?.checkVisibility()) return;
    event.preventDefault();
    this.#post({ type: 'print' });
  };

  readonly #onBlur = (): void => {
    this.#hasFocus = this.#frame !== null && document.activeElement === this.#frame;
  };

  readonly #onFocus = (): void => {
    if (this.#hasFocus) this.#left = Date.now();
    this.#hasFocus = false;
  };

  #post(message: { type: string; [field: string]: unknown }): void {
    if (!this.#link || !linkOpen(this.#link)) return;
    const sent = { norv: 1, ...message };
    if (this.#port) this.#port.postMessage(sent);
    else this.#frame?.contentWindow?.postMessage(sent, '*');
  }

  // Requests of the page.

  async #answer(request: PageMessage): Promise<void> {
    const link = this.#link;
    const page = this.#page;
    const { reqId, type } = request;
    if (type === 'touched') this.#onTouched(request);
    if (!link || !page || !linkOpen(link) || !Number.isInteger(reqId)) return;
    // Reply only to the page that asked: a page loaded meanwhile uses the same request numbers.
    const reply = (result: object) => link === this.#link && this.#post({ type: 'result', reqId, ...result });
    const scope = this.#requestScope(page);
    const inputs = this.#inputs;
    const isInput = scope.gesture && (type === 'action' || type === 'set');
    const inputId = randomId();
    if (isInput) unansweredInputs.keep(inputId, page.artifact.id);
    try {
      if (page.kiosk) throw new Error('Im Kiosk nur ansehen — Eingaben im Viewer.');
      const execute = Object.hasOwn(PAGE_REQUESTS, type) && PAGE_REQUESTS[type as keyof typeof PAGE_REQUESTS];
      if (!execute) return;
      const value = await execute(scope, request);
      this.#savedInputs = Math.max(this.#savedInputs, inputs);
      reply({ ok: true, value });
    } catch (error) {
      reply({ ok: false, error: errorText(error) || 'Fehler' });
      // Many pages don't show why a button started nothing, or that an entry was not saved.
      if (isInput) this.#tellOfInput(page, error);
    } finally {
      unansweredInputs.drop(inputId);
    }
  }

  /** The page may show the next data before its person looks again, and no longer says then that an input was lost. */
  #tellOfInput({ artifact }: Pick<ShownPage, 'artifact'>, error: unknown): void {
    const isUnseen = !this.#page || isMissingAnswer(error);
    this.#onProblem(errorText(error) || 'Fehler', isUnseen ? artifact.title : undefined);
  }

  #requestScope(page: ShownPage): RequestScope {
    const { artifact, version } = page;
    // User activation in a frame also counts for the surrounding window, so check that this frame has the focus, or had
    // it until now: many pages save a field when the person leaves it.
    const gesture =
      navigator.userActivation?.isActive === true &&
      this.#frame !== null &&
      (document.activeElement === this.#frame || Date.now() - this.#left < LEAVE_MS);
    return {
      ...page,
      old: version !== page.latest,
      framedSchema: this.#framed?.artifact.schema ?? null,
      presentName: (used) => this.#presentName(used),
      sealed: hasAppSource(artifact.schema),
      gesture,
      save: (name, value, rev) => {
        const calls: SaveCalls = {
          write: (next, onRev, signal) => {
            // A newer version does not refuse what was typed here: the revision protects the data of others.
            const write = { value: next, origin: 'page', rev: onRev, gesture } as const;
            return api.writeDataset(artifact.id, name, write, signal);
          },
          load: (signal) => api.dataset(artifact.id, name, signal),
          show: (dataset) => this.#page?.artifact.id === artifact.id && this.#showNewest(dataset),
        };
        return this.#saves.save(name, value, rev, calls, this.#inputs > this.#savedInputs);
      },
      ask: (item) => {
        const { confirmations } = this.#state;
        if (confirmations.length >= BRIDGE_PENDING_MAX) {
          throw new Error('Es liegt schon einiges zur Bestätigung vor.');
        }
        this.#lastConfirmation += 1;
        this.#change({ confirmations: [...confirmations, { key: this.#lastConfirmation, ...item }] });
        return WAITS_FOR_PERSON;
      },
    };
  }
}

type PageMessage = Fields & { norv: 1; type: string };

const isMessage = (data: unknown): data is PageMessage =>
  isRecord(data) && data.norv === 1 && typeof data.type === 'string';

const liveActivityFromEvent = ({ artifactId, agentId, agentName, state, label, at }: LiveActivity) => ({
  ...{ artifactId, agentId, state, at },
  agent: agentName ?? null,
  label: label ?? null,
});

function randomNonce(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(12));
  return [...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}
