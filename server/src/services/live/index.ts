/**
 * Live artifacts: pages whose data the daemon stores separately from the page file.
 *
 * An artifact's schema (`schema.ts`) defines its datasets. Agents, people, the page's own script, webhooks and sources
 * write them through `writeDataset`, which stores the value with a revision and a history, informs every open view, and
 * then lets triggers wake agents. The page receives its data through a bridge (`bridge/`), which the daemon inserts
 * when it delivers the page. One agent maintains the artifact, and others can contribute (`team.ts`).
 *
 * Sources (`sources/`) fill datasets without an agent: with the daemon's own figures, or with answers of a connected
 * app after the person has confirmed the query. A page with an app source is sealed, which means that it cannot send
 * data out of its frame.
 *
 * Rules wake agents (`triggers/`): the triggers of the schema, and the rules that people add (`rules/`). Wake-ups wait
 * a moment, so that many changes cause only one run. Limits prevent agents from waking each other endlessly.
 *
 * Entries of people and webhooks can't be made again. A new schema therefore never deletes them: those that the page no
 * longer shows are kept (`held/`) until a person or the agent puts them back.
 *
 * Writes are synchronous. Events and triggers follow after the commit, in the order of the writes.
 */

import type { ServerEvent } from '@norv/shared/events';
import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import type {
  LiveActivity,
  LiveDataset,
  LiveOrigin,
  LiveSchema,
  LiveTriggerState,
} from '@norv/shared/records/live';
import type { Principal } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Engine } from '#engine/index.ts';
import { roundOf } from '#services/routines/prompt-text.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { Activities, type ReportedActivity } from './activity.ts';
import { Deliveries } from './bridge/deliveries.ts';
import type { Merged } from './datasets/merge.ts';
import { readDataset, readDatasets } from './datasets/read.ts';
import { refillAll } from './datasets/refill.ts';
import { heldText } from './held/index.ts';
import { checkAllLate } from './held/late.ts';
import { heldNames } from './held/stored.ts';
import { unseenData, unseenHint } from './held/unseen.ts';
import * as members from './members.ts';
import { tickRedRules } from './rules/events.ts';
import { tickHeldBack } from './rules/push.ts';
import { readHook } from './share/hook-record.ts';
import { unsharedDatasets } from './share/links.ts';
import { readLinks } from './share/records.ts';
import { AppFetches } from './sources/fetch.ts';
import { InternalSources } from './sources/internal.ts';
import { probeAppSource } from './sources/probe.ts';
import { appAllConfirmed } from './sources/state.ts';
import * as sync from './sources/sync.ts';
import { liveSummary } from './summary.ts';
import * as liveSwitch from './switch.ts';
import { isActive, Team, type Worker } from './team.ts';
import { TeamNews } from './team-news.ts';
import { contextText } from './texts/context.ts';
import { heartbeatText } from './texts/heartbeat.ts';
import { promptText } from './texts/list.ts';
import { changesText, entriesText, readText } from './texts/read.ts';
import { wakeText } from './texts/wake.ts';
import * as tools from './tools.ts';
import { setTriggerPaused } from './triggers/approval.ts';
import { type StartKind, StartLimits } from './triggers/caps.ts';
import { checkDatasetTriggers } from './triggers/dataset-changes.ts';
import { changeFirings, closeFirings, fireEdit, fireRule } from './triggers/fire.ts';
import { rulesOf, ruleWorker } from './triggers/rules.ts';
import { triggerStates } from './triggers/states.ts';
import { tickSchedules } from './triggers/tick.ts';

type LiveEngine = Pick<
  Engine,
  | 'agentBusy'
  | 'apps'
  | 'bus'
  | 'chatAppsPrincipal'
  | 'emit'
  | 'emitMessage'
  | 'now'
  | 'projectChat'
  | 'push'
  | 'rules'
  | 'sendMessage'
  | 'share'
  | 'store'
  | 'waiting'
>;

export type LiveArtifact = Artifact & { schema: LiveSchema };

export interface LiveWriter {
  origin: LiveOrigin;
  /**
   * The id of an agent or a person, "webhook", or "human" for a page whose script may have written by itself. Null for
   * sources.
   */
  actor: string | null;
  /** The person who writes, whose own push rules stay silent. */
  by?: string | undefined;
  /** The revision on which the new value is based. The write is refused if the dataset has a newer one. */
  rev?: number;
  /** The viewer has seen a real user input in the page just before this write. */
  gesture?: boolean;
  /** An agent moves entries of people or a webhook here, which nobody can make again. */
  movesEntered?: boolean;
  /** Called with the name of each trigger that does not fire because it would wake the writer itself. */
  onOwnTrigger?: (name: string) => void;
  /**
   * Called with a change that does not only add entries to the dataset's own list, before it is stored. Throws to refuse it.
   * `mayLose` says whether it can remove entries, and does not only change some.
   */
  check?: (change: Merged & { before: unknown; mayLose: boolean }) => void;
}

export interface UserWriteOptions {
  origin: 'user' | 'page';
  by?: string;
  rev?: number;
  /** The version of the page in which the person entered the value. */
  version?: number;
  gesture?: boolean;
}

export interface HistoryRecord {
  value: unknown;
  origin: LiveOrigin;
  actor: string | null;
  updated: string;
}

interface WakeOccasion {
  /** A trigger has fired, so more of the same may follow in a moment. */
  byTrigger?: boolean;
  /** The agents that asked for this work. */
  chain?: readonly string[];
}

/** Names of the datasets whose app source a schema adds, changes or removes. */
export interface AppSourceChanges {
  added: string[];
  changed: string[];
  removed: string[];
}

export class LiveArtifacts {
  readonly engine: LiveEngine;
  /** The ids of artifacts that are being set up, whose writes wake nobody. */
  readonly #quiet = new Set<string>();
  readonly #deliveries = new Deliveries();
  readonly starts = new StartLimits(this);
  readonly #activities = new Activities(this);
  readonly appFetches = new AppFetches(this);
  readonly #internalSources = new InternalSources(this);
  readonly #teamNews = new TeamNews(this);

  constructor(engine: LiveEngine) {
    this.engine = engine;
    engine.bus.on('event', (event) => this.onEvent(event));
  }

  // The artifact and its agents

  /**
   * Returns the artifact with its schema. Throws 404 if it does not exist, and 409 if it is not live or if `version`,
   * which a person has used, is not the current one.
   */
  artifact(artifactId: string, version?: number): LiveArtifact {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact) throw new HttpError(404, 'Artefakt nicht gefunden');
    const { schema } = artifact;
    if (!schema) throw new HttpError(409, `„${artifact.title}“ ist kein Live-Artefakt.`);
    if (version !== undefined && version !== artifact.version) {
      throw new HttpError(
        409,
        `Das ist Version ${version} — Eingaben gehen nur in der aktuellen Version ${artifact.version}.`,
      );
    }
    return { ...artifact, schema };
  }

  /** Returns the artifact with its schema, or null if it does not exist or is not live. */
  findLive(artifactId: string): LiveArtifact | null {
    const artifact = this.engine.store.artifact(artifactId);
    return artifact?.schema ? { ...artifact, schema: artifact.schema } : null;
  }

  /** Like `findLive`, also while the page is switched off. */
  findStored(artifactId: string): LiveArtifact | null {
    const { store } = this.engine;
    const artifact = store.artifact(artifactId);
    const schema = artifact && (artifact.schema ?? store.artifactStoredSchema(artifactId));
    return artifact && schema ? { ...artifact, schema } : null;
  }

  /** Whether the page's project is archived. Then only people start work for the page. */
  isResting({ projectId }: Pick<Artifact, 'projectId'>): boolean {
    return Boolean(projectId && this.engine.store.projectArchived(projectId));
  }

  /**
   * Returns the agents that work on the artifact now. The team finds out who does a job there, and in which chat. With
   * `without`, it is the team that will be left when this agent is deleted.
   */
  team(artifact: Artifact, without?: string): Team {
    return new Team(this, artifact, without);
  }

  /** Returns the agent that decides about schema and members. */
  maintainer(artifact: Artifact): string {
    return this.team(artifact).maintainer;
  }

  /** Returns the active members, beginning with the maintainer. */
  members(artifact: Artifact): ArtifactMember[] {
    return [...this.team(artifact).members];
  }

  isMember(artifact: Artifact, agentId: string): boolean {
    return this.team(artifact).has(agentId);
  }

  /**
   * Finds an agent that the principal can see, by its id or by its name in any letter case, optionally with "@" before
   * it. Returns its id, or null if none or several have the name.
   */
  resolveAgent(reference: string, principal?: Principal): string | null {
    return members.resolveAgent(this.engine.store, reference, principal);
  }

  /** Returns the person or round to which the artifact belongs. */
  artifactPrincipal(artifact: Artifact): Principal {
    return this.engine.store.principalOf(artifact.chatId);
  }

  agentName(agentId: string): string {
    return this.engine.store.agent(agentId)?.name ?? agentId;
  }

  /** Returns null if the agent may write the artifact's data, else the refusal. */
  mayWrite(artifact: LiveArtifact, agentId: string): string | null {
    if (this.isMember(artifact, agentId)) return null;
    const maintainer = this.agentName(this.maintainer(artifact));
    return (
      `An „${artifact.title}“ wirkst du nicht mit — der Pfleger (${maintainer}) oder der Nutzer kann dich ` +
      'dazuholen.'
    );
  }

  /** Returns the ten most recently changed live artifacts on which an agent works, optionally of one principal only. */
  artifactsOf(agentId: string, principal?: Principal): Artifact[] {
    const found: Artifact[] = [];
    for (const artifact of this.engine.store.liveArtifactsFor(agentId, principal)) {
      if (this.isMember(artifact, agentId)) found.push(artifact);
      if (found.length === 10) break;
    }
    return found;
  }

  /** Transfers the artifacts of an agent that is about to be archived. `moveFiles` must save an artifact's files. */
  agentArchived(agentId: string, moveFiles: (artifactId: string) => void): void {
    members.agentArchived(this, agentId, moveFiles);
  }

  // Switching live on and off

  /**
   * Makes an HTML artifact live, or replaces its schema. The schema must come from `normalizeSchema`. `savedBy` is the
   * agent that wrote it.
   */
  enable(artifactId: string, schema: LiveSchema, savedBy?: string): Artifact {
    return liveSwitch.enable(this, artifactId, schema, savedBy);
  }

  /**
   * Ends the live state and revokes all read-only links. Schema, data, members, approvals and pauses are kept.
   * Schedules start again when live is switched on.
   */
  disable(artifactId: string): Artifact {
    return liveSwitch.disable(this, artifactId);
  }

  /** Switches live on or off for a person. */
  setLive(artifactId: string, on: boolean): Artifact {
    return liveSwitch.setLive(this, artifactId, on);
  }

  /** Whether the artifact is being set up. Writes during that time cause no triggers, wake-ups or notifications. */
  quietNow(artifactId: string): boolean {
    return this.#quiet.has(artifactId);
  }

  /** Runs synchronous `work` while the artifact counts as being set up. */
  quietly<T>(artifactId: string, work: () => T): T {
    if (this.#quiet.has(artifactId)) return work();
    this.#quiet.add(artifactId);
    try {
      return work();
    } finally {
      this.#quiet.delete(artifactId);
    }
  }

  /**
   * Runs `callback` after the commit. If the artifact is being set up now, it also counts as such during the callback.
   */
  afterCommit(artifactId: string, callback: () => void): void {
    const quiet = this.quietNow(artifactId);
    this.engine.store.afterCommit(quiet ? () => this.quietly(artifactId, callback) : callback);
  }

  // Data

  /** Returns all datasets in the order of the schema. Empty if the artifact is not live. */
  datasets(artifactId: string): LiveDataset[] {
    const artifact = this.findLive(artifactId);
    return artifact ? readDatasets(this, artifact) : [];
  }

  /** Returns one dataset without reading the others. Throws 404 if it is not in the schema. */
  dataset(artifactId: string, name: string): LiveDataset {
    return readDataset(this, this.artifact(artifactId), name);
  }

  values(artifactId: string): Record<string, unknown> {
    return Object.fromEntries(this.datasets(artifactId).map(({ name, value }) => [name, value]));
  }

  /** Returns the sentence about held entries that the chat also shows. Empty if there are none. */
  heldText({ id, title, schema }: Artifact): string {
    const names = heldNames(this.engine.store, id, schema ?? null);
    return names.length > 0 ? heldText(title, names) : '';
  }

  /**
   * Returns the sentence that tells an agent which entries and webhook calls are kept, but not on the page. Empty if
   * there are none.
   */
  unseenHint({ id, schema }: Artifact): string {
    return schema ? unseenHint(schema, unseenData(this.engine.store, id, schema)) : '';
  }

  /** Returns why an agent may not end the page's live state. Null if it may. */
  endRefusal({ id, title }: Artifact): string | null {
    const { store } = this.engine;
    if (!readHook(store, id) && readLinks(store, id).length === 0) return null;
    return (
      `An „${title}“ hängt ein Webhook oder ein Nur-lesen-Link, der damit enden würde. Das kann nur der Nutzer, mit ` +
      '„Live beenden“ im Menü der Seite. Zum Umbauen lass live weg.'
    );
  }

  /** Returns the datasets that visitors of a read-only link cannot see until a person releases them. */
  unshared(artifactId: string): string[] {
    return unsharedDatasets(this.engine.share, this.artifact(artifactId));
  }

  /** Informs the clients that the freshness has changed without a new value, except if all agents are archived. */
  emitSummary(artifactId: string): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact?.live || !isActive(this.engine.store, this.maintainer(artifact))) return;
    this.engine.emit({ type: 'artifact.summary', summary: liveSummary(this, artifact) });
  }

  // Delivered pages

  /** Records how a page was delivered to a viewer. */
  noteDelivery(nonce: string, artifactId: string, sealed: boolean): void {
    this.#deliveries.note(nonce, artifactId, sealed);
  }

  /** Whether all deliveries with this nonce were this artifact's page in sealed form. */
  deliveredSealed(artifactId: string, nonce: string): boolean {
    return this.#deliveries.wasSealed(artifactId, nonce);
  }

  // Triggers and wake-ups

  /** Goes on with what the daemon had not finished when it was stopped. */
  resume(): void {
    attempt('Live-Artefakte: ältere Einträge', () => refillAll(this));
    checkAllLate(this);
  }

  /** Starts everything that is due by the clock. The heartbeat calls this once a minute. */
  tick(now: Date): void {
    attempt('Live-Artefakte: gespeicherte Anlässe', () => this.resume());
    attempt('Live-Artefakte: Zeitpläne', () => tickSchedules(this, now));
    attempt('Live-Artefakte: App-Quellen', () => this.tickAppSources(now));
    attempt('Live-Artefakte: Regeln', () => tickRedRules(this.engine.rules));
    attempt('Live-Artefakte: Mitteilungen', () => tickHeldBack(this.engine.rules));
  }

  /**
   * Queues the rules that watch a dataset. Call after each stored change. A condition fires only when it becomes true.
   */
  checkDatasetTriggers(
    artifact: LiveArtifact,
    name: string,
    value: unknown,
    writer: LiveWriter,
    previous: unknown,
  ): void {
    checkDatasetTriggers(this, artifact, name, value, writer, previous);
  }

  /** Wakes the responsible agent after a change by a person or the page. Call in the transaction that stores it. */
  scheduleWake(artifactId: string, name: string, origin: 'user' | 'page'): void {
    fireEdit(this, artifactId, name, origin);
  }

  /**
   * Queues an event for which a person's rule should fire, unless the page rests. Call in the transaction that stores
   * the event.
   */
  queueEvent(
    artifactId: string,
    rule: string,
    reason: string,
    options: { byAgent: boolean; extra?: string },
  ): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (artifact && this.isResting(artifact)) return;
    fireRule(this, artifactId, rule, { reason, ...options });
  }

  /**
   * Changes the earlier value of a list with which waiting firings compare it. Call when its oldest entries leave the
   * value or come back, which no agent must take for a change.
   */
  changeFirings(artifactId: string, dataset: string, change: (before: unknown[]) => unknown[]): void {
    changeFirings(this, artifactId, dataset, change);
  }

  /** Call before something changes on which the rules of the page depend, in its transaction. */
  closeFirings(artifactId: string): void {
    closeFirings(this, artifactId);
  }

  /** Returns the last stored state of a rule's condition, or null if there is none. */
  ruleState(artifactId: string, rule: string): boolean | null {
    const sql = 'SELECT state FROM artifact_triggers WHERE artifact_id = ? AND name = ?';
    const state = valueStatement<number | null>(this.engine.store.db, sql).get(artifactId, rule) ?? null;
    return state === null ? null : state === 1;
  }

  setRuleState(artifactId: string, rule: string, state: boolean): void {
    statement(
      this.engine.store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, state) VALUES (?, ?, ?)
       ON CONFLICT (artifact_id, name) DO UPDATE SET state = excluded.state`,
    ).run(artifactId, rule, Number(state));
  }

  triggerStates({ schema, ...artifact }: Artifact): LiveTriggerState[] {
    return schema ? triggerStates(this, { ...artifact, schema }) : [];
  }

  /** Returns the rules that would wake nobody if this agent were gone. Leaves out paused rules. */
  rulesOnlyOf(artifact: Artifact, agentId: string): LiveTriggerState[] {
    const { schema } = artifact;
    if (!schema) return [];
    const page = { ...artifact, schema };
    const others = this.team(page, agentId);
    const left = rulesOf(this, page).filter((rule) => ruleWorker(rule, others).reason !== null);
    return this.triggerStates(page).filter(
      (state) => !state.paused && state.agentId === agentId && left.some(({ name }) => name === state.name),
    );
  }

  /**
   * Sends the state of all triggers to the viewers. It also depends on members and schema, so call this when they
   * change.
   */
  emitTriggers(artifactId: string): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact?.live) return;
    this.engine.emit({ type: 'artifact.trigger', artifactId, triggers: this.triggerStates(artifact) });
  }

  /**
   * Pauses or resumes a trigger. `rule` is the fingerprint of the version that the person saw, which resuming also
   * approves.
   */
  setTriggerPaused(artifactId: string, name: string, paused: boolean, rule?: string): LiveTriggerState[] {
    return setTriggerPaused(this, artifactId, name, paused, rule);
  }

  /** Counts a run that is about to start. Throws 429 if there were too many of this kind. */
  allowTrigger(artifactId: string, kind: StartKind = 'user', agentId?: string): void {
    const refusal = this.starts.take(artifactId, kind, agentId);
    if (refusal) throw new HttpError(429, refusal);
  }

  /**
   * Lets the agent work on the artifact as soon as it can begin. If nobody may do it now, it waits for the next agent.
   * Call in the transaction of the cause.
   */
  wakeFor(
    { id: ref, chatId: home }: Artifact,
    worker: Worker,
    text: string,
    { byTrigger = false, chain }: WakeOccasion = {},
  ): void {
    const cause = byTrigger ? 'trigger' : 'artifact';
    const place =
      worker.reason === null
        ? { agentId: worker.agentId, chatId: worker.openChat() }
        : { agentId: null, chatId: home };
    this.engine.waiting.add({ ...place, cause, ref, text, chain });
  }

  /** Whether the artifact belongs to another person or round than the given chat. */
  isForeignArtifact(artifact: Artifact, chatId: string | null): boolean {
    return !this.engine.store.sameContext(artifact.chatId, chatId);
  }

  /** Tells a member where it can change the artifact, if in this chat it can only read it. Otherwise null. */
  readOnlyText(artifact: Artifact, agentId: string, chatId: string | null): string | null {
    const { store } = this.engine;
    const round = roundOf(store, artifact);
    const mayRead =
      store.inContext(artifact.chatId, store.principalOf(chatId)) && this.isMember(artifact, agentId);
    if (!round || !mayRead || !this.isForeignArtifact(artifact, chatId)) return null;
    return (
      `Die Seite „${artifact.title}“ gehört zur ${round}, und hier kannst du sie nur lesen. Soll sich darin etwas ` +
      'ändern, auch durch eine Routine, sag dem Nutzer, dass er dich dort darum bitten oder es selbst auf der Seite ' +
      'eintragen kann.'
    );
  }

  // Texts and tools for agents

  /** Returns the block `<live_artifacts>` for the agent's prompt. Empty if there are none. */
  promptText(agentId: string, principal: Principal): string {
    return promptText(this, agentId, principal);
  }

  /**
   * Returns the context block for a run about this artifact, with long values cut. Empty if the artifact is not live.
   */
  contextText(artifactId: string, agentId: string | null = null): string {
    const artifact = this.findLive(artifactId);
    return artifact ? contextText(this, artifact, agentId) : '';
  }

  /** Returns context, schema and whole values for an agent that is about to change them. */
  readText(artifactId: string, agentId: string): string {
    const artifact = this.findLive(artifactId);
    return artifact ? readText(this, artifact, agentId) : '';
  }

  /** Returns the entries of one list for an agent, also those that the page does not show. */
  entriesText(artifactId: string, agentId: string, dataset: string, from: number): string {
    const artifact = this.findLive(artifactId);
    return artifact ? entriesText(this, artifact, agentId, dataset, from) : 'Das ist keine Live-Seite.';
  }

  /** Returns for an agent who has changed a dataset, and how. */
  changesText(artifactId: string, agentId: string, dataset: string, from = 1): string {
    const artifact = this.findLive(artifactId);
    return artifact ? changesText(this, artifact, agentId, dataset, from) : 'Das ist keine Live-Seite.';
  }

  /** Returns the prompt of a wake-up about the artifact, or null if it is no longer live. */
  wakeText(artifactId: string, trigger: string, agentId: string | null = null): string | null {
    const artifact = this.findLive(artifactId);
    return artifact && wakeText(trigger, contextText(this, artifact, agentId));
  }

  /**
   * Returns a text about the owner's live artifacts that the agent maintains, for its check-in. Empty if there are
   * none.
   */
  heartbeatText(agentId: string, now = this.engine.now()): string {
    return heartbeatText(this, agentId, now);
  }

  /** The tool `artifact_data`. */
  tool(agentId: string, chatId: string | null): McpToolDef {
    return tools.dataTool(this, { agentId, chatId });
  }

  /** The tool `artifact_team`. An external run (`external`) cannot change the members. */
  teamTool(agentId: string, chatId: string | null, external: boolean): McpToolDef {
    return tools.teamTool(this, { agentId, chatId, external });
  }

  /** The tool `artifact_ask`. An external run (`external`) cannot ask other agents. */
  askTool(agentId: string, chatId: string | null, external: boolean, flags?: () => TaskFlags): McpToolDef {
    return tools.askTool(this, { agentId, chatId, external, flags });
  }

  /**
   * Shows the viewers what an agent is doing on the artifact. `idle` removes the entry and may contain a short answer.
   */
  activity(activity: ReportedActivity): void {
    this.#activities.record(activity);
  }

  /** Returns the current activities of agents on the artifact. */
  currentActivity(artifactId: string): LiveActivity[] {
    return this.#activities.current(artifactId);
  }

  // Sources

  /**
   * Updates the stored sources to match the schema. Call in the transaction that stores it. An unchanged source keeps
   * its approval and its counters.
   */
  syncSources(artifactId: string, schema: LiveSchema): AppSourceChanges {
    return sync.syncSources(this, artifactId, schema);
  }

  /** Returns which app sources a schema adds, changes or removes. Without a schema, none counts as removed. */
  appSourceChanges(artifactId: string | null, schema: LiveSchema | null): AppSourceChanges {
    return sync.appSourceChanges(this.engine.store, artifactId, schema);
  }

  /** Returns null if the agent may save these app sources, else the refusal. */
  checkAppSources(agentId: string, chatId: string | null, schema: LiveSchema): string | null {
    return sync.checkAppSources(this, agentId, chatId, schema);
  }

  /**
   * Queries the app once for the agent that has saved the source. Returns a sample of the answer, or why there is none.
   * Empty if there is nothing to test.
   */
  probeAppSource(artifactId: string, name: string, agentId: string): Promise<string> {
    return probeAppSource(this, artifactId, name, agentId);
  }

  /** Queries the app now. Returns the dataset afterwards. */
  refreshSource(artifactId: string, name: string, userId: string): Promise<LiveDataset | null> {
    return this.appFetches.refresh(artifactId, name, userId);
  }

  /** Starts the app queries that are due. */
  tickAppSources(now: Date): void {
    this.appFetches.tick(now);
  }

  /** Whether a person has confirmed all app sources of the page as it is now. */
  appAllConfirmed(artifact: LiveArtifact): boolean {
    return appAllConfirmed(this, artifact);
  }

  /** Checks whether an event may have changed the daemon's own figures or who works on a page. */
  onEvent(event: ServerEvent): void {
    this.#internalSources.onEvent(event);
    this.#teamNews.onEvent(event);
  }
}
