/**
 * Live artifacts: pages whose data the daemon keeps, outside the page file.
 *
 * The schema of an artifact (`schema.ts`) names its datasets. Agents, people, the page's own script, webhooks and
 * sources all write them through `write`, which stores the value with a revision and a history, tells every open view,
 * and then lets triggers wake agents. The page gets its data through a bridge (`bridge/`) that the daemon puts into it
 * when it is delivered. One agent maintains the artifact, and any number contribute (`members.ts`).
 *
 * Sources (`sources/`) fill datasets without an agent: with the daemon's own figures, or with the answers of a connected
 * app that the person confirmed. A page with an app source is sealed: its data come from a person's connections and may
 * leave the frame nowhere.
 *
 * Everything here is synchronous. Events and triggers follow after the commit, in the order of the writes.
 *
 * Rules wake agents (`triggers/`): those of the schema, and those that people add (`rules/`). What wakes an agent waits
 * a moment, so that a burst of changes costs one run, and limits keep agents from waking each other without end.
 */

import type { ServerEvent } from '@norv/shared/events';
import type { Principal } from '@norv/shared/people';
import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import type {
  LiveActivity,
  LiveAppSourceState,
  LiveDataset,
  LiveOrigin,
  LiveSchema,
  LiveSummary,
  LiveTriggerState,
  NorvSourceKind,
} from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Engine } from '#engine/index.ts';
import * as actions from './actions.ts';
import { Activities, type ReportedActivity } from './activity.ts';
import { Deliveries } from './bridge/deliveries.ts';
import * as data from './datasets.ts';
import * as members from './members.ts';
import { ownEntry } from './schema.ts';
import { approveSource } from './sources/approve.ts';
import { AppFetches } from './sources/fetch.ts';
import { InternalSources, norvValue, refreshNorvSource } from './sources/internal.ts';
import { probeAppSource } from './sources/probe.ts';
import { appAllOk, appReadable, appView, type SourceRow } from './sources/state.ts';
import * as sync from './sources/sync.ts';
import * as summaries from './summary.ts';
import * as liveSwitch from './switch.ts';
import { contextText } from './texts/context.ts';
import { heartbeatText } from './texts/heartbeat.ts';
import { promptText } from './texts/list.ts';
import { readText } from './texts/read.ts';
import { wakeText } from './texts/wake.ts';
import * as tools from './tools.ts';
import * as approval from './triggers/approval.ts';
import { type StartKind, StartLimits } from './triggers/caps.ts';
import { targetChatId, WakeUps } from './triggers/deliver.ts';
import { checkDatasetTriggers, Occasions } from './triggers/occasions.ts';
import { triggerStates } from './triggers/states.ts';
import { tickSchedules } from './triggers/tick.ts';

type LiveEngine = Pick<
  Engine,
  | 'agentBusy'
  | 'apps'
  | 'bus'
  | 'chatAppsPrincipal'
  | 'emit'
  | 'now'
  | 'projectChat'
  | 'rules'
  | 'sendMessage'
  | 'share'
  | 'store'
  | 'wake'
>;

export type LiveArtifact = Artifact & { schema: LiveSchema };

export interface LiveWriter {
  origin: LiveOrigin;
  /** The agent's id, "human" or "webhook"; null for sources. */
  actor: string | null;
  /** The revision that the new value was made from. The write is refused if there is a newer one. */
  rev?: number;
  /** The viewer saw a real input in the page just before the page wrote. */
  gesture?: boolean;
}

export interface UserWriteOptions {
  origin: 'user' | 'page';
  rev?: number;
  /** The version of the page in which the value was entered. */
  version?: number;
  gesture?: boolean;
}

export interface HistoryRecord {
  value: unknown;
  origin: LiveOrigin;
  actor: string | null;
  updated: string;
}

/** Names of the app sources that a schema adds, changes or drops. */
export interface AppSourceChanges {
  added: string[];
  changed: string[];
  removed: string[];
}

export class LiveArtifacts {
  readonly engine: LiveEngine;
  /** The artifacts that are being set up. */
  readonly #quiet = new Set<string>();
  readonly #deliveries = new Deliveries();
  readonly occasions = new Occasions(this);
  readonly starts = new StartLimits(this);
  readonly #wakeUps = new WakeUps(this);
  readonly #activities = new Activities(this);
  readonly #appFetches = new AppFetches(this);
  readonly #internalSources = new InternalSources(this);

  constructor(engine: LiveEngine) {
    this.engine = engine;
    engine.bus.on('event', (event) => this.onEvent(event));
  }

  // The artifact, and who works on it.

  /** The artifact with its schema. Throws 404 if it is missing and 409 if it isn't live. */
  artifact(artifactId: string): LiveArtifact {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact) throw new HttpError(404, 'Artefakt nicht gefunden');
    const { schema } = artifact;
    if (!schema) throw new HttpError(409, `„${artifact.title}“ ist kein Live-Artefakt.`);
    return { ...artifact, schema };
  }

  /** The artifact with its schema; null if it is missing or isn't live. */
  findLive(artifactId: string): LiveArtifact | null {
    const artifact = this.engine.store.artifact(artifactId);
    return artifact?.schema ? { ...artifact, schema: artifact.schema } : null;
  }

  /** The agent that decides about schema and members. */
  maintainer(artifact: Artifact): string {
    return members.maintainerOf(this.engine.store, artifact);
  }

  /** The agent responsible for a dataset: its owner while that is a member, else the maintainer. */
  effectiveOwner(artifact: LiveArtifact, name: string): string {
    const owner = ownEntry(artifact.schema.datasets, name)?.owner;
    return owner && this.isMember(artifact, owner) ? owner : this.maintainer(artifact);
  }

  /** The maintainer first. No archived agents. */
  members(artifact: Artifact): ArtifactMember[] {
    return members.membersOf(this.engine.store, artifact);
  }

  isMember(artifact: Artifact, agentId: string): boolean {
    return this.members(artifact).some((member) => member.agentId === agentId);
  }

  /** The id of an agent that the principal sees, by its id or name. */
  resolveAgent(reference: string, principal?: Principal): string | null {
    return members.resolveAgent(this.engine.store, reference, principal);
  }

  /** The person or round that the artifact belongs to. */
  artifactPrincipal(artifact: Artifact): Principal {
    return this.engine.store.principalOf(artifact.chatId);
  }

  agentName(agentId: string): string {
    return this.engine.store.agent(agentId)?.name ?? agentId;
  }

  /** Null when the agent may write the artifact's data, else the refusal. */
  mayWrite(artifact: LiveArtifact, agentId: string): string | null {
    if (this.isMember(artifact, agentId)) return null;
    const maintainer = this.agentName(this.maintainer(artifact));
    return (
      `An „${artifact.title}“ wirkst du nicht mit — der Pfleger (${maintainer}) oder der Nutzer kann dich ` +
      'dazuholen.'
    );
  }

  /** `by` is "human" or the id of the agent that asked. */
  setMembers(artifactId: string, change: members.MemberChange, by: string): ArtifactMember[] {
    return members.setMembers(this, artifactId, change, by);
  }

  setMaintainer(artifactId: string, agent: string, by: string): ArtifactMember[] {
    return members.setMaintainer(this, artifactId, agent, by);
  }

  /** The ten live artifacts with the newest changes on which an agent works, of one principal if given. */
  artifactsOf(agentId: string, principal?: Principal): Artifact[] {
    const found: Artifact[] = [];
    for (const artifact of this.engine.store.liveArtifactsFor(agentId, principal)) {
      if (this.isMember(artifact, agentId)) found.push(artifact);
      if (found.length === 10) break;
    }
    return found;
  }

  /** The agent that built the current version of the page. */
  pageAuthor(artifact: Artifact): string {
    return members.pageAuthor(this.engine.store, artifact);
  }

  /** Hands the agent's artifacts on. Call it while the agent is still active; `moveFiles` saves an artifact's files. */
  agentArchived(agentId: string, moveFiles: (artifactId: string) => void): void {
    members.agentArchived(this, agentId, moveFiles);
  }

  // Switching live on and off.

  /** Makes an HTML artifact live, or replaces its schema. Expects what `normalizeSchema` returned. */
  enable(artifactId: string, schema: LiveSchema): Artifact {
    return liveSwitch.enable(this, artifactId, schema);
  }

  /** Keeps schema, data and members, and revokes all read-only links. */
  disable(artifactId: string): Artifact {
    return liveSwitch.disable(this, artifactId);
  }

  /** The person's switch. */
  setLive(artifactId: string, on: boolean): Artifact {
    return liveSwitch.setLive(this, artifactId, on);
  }

  setPinned(artifactId: string, pinned: boolean): Artifact {
    return liveSwitch.setPinned(this, artifactId, pinned);
  }

  /** Stores the person's standing instructions for every run about this artifact. An empty text clears them. */
  setInstructions(artifactId: string, text: string): Artifact {
    return liveSwitch.setInstructions(this, artifactId, text);
  }

  /** Whether the artifact is being set up. Writes during that time fire no trigger, wake-up or push rule. */
  quietNow(artifactId: string): boolean {
    return this.#quiet.has(artifactId);
  }

  /** Runs `work`, which must be synchronous, while the artifact counts as being set up. */
  quietly<T>(artifactId: string, work: () => T): T {
    if (this.#quiet.has(artifactId)) return work();
    this.#quiet.add(artifactId);
    try {
      return work();
    } finally {
      this.#quiet.delete(artifactId);
    }
  }

  /** Runs `callback` after the commit, and quietly if the artifact is being set up now. */
  afterCommit(artifactId: string, callback: () => void): void {
    const quiet = this.quietNow(artifactId);
    this.engine.store.afterCommit(quiet ? () => this.quietly(artifactId, callback) : callback);
  }

  // Data.

  /** Every writer's way to a dataset. Returns it with its whole value. */
  write(artifactId: string, name: string, op: data.WriteOp, value: unknown, writer: LiveWriter): LiveDataset {
    return data.write(this, artifactId, name, op, value, writer);
  }

  /** A write by a person in the viewer or by the page's script, which only some datasets allow. */
  userWrite(artifactId: string, name: string, value: unknown, options: UserWriteOptions): LiveDataset {
    return data.userWrite(this, artifactId, name, value, options);
  }

  /** Deletes a dataset's value and history. */
  remove(artifactId: string, name: string): void {
    data.remove(this, artifactId, name);
  }

  /** All datasets in the order of the schema; none when the artifact isn't live. */
  datasets(artifactId: string): LiveDataset[] {
    const artifact = this.findLive(artifactId);
    return artifact ? data.readDatasets(this, artifact) : [];
  }

  /** One dataset, without reading the others. Throws 404 if the schema doesn't name it. */
  dataset(artifactId: string, name: string): LiveDataset {
    return data.readDataset(this, this.artifact(artifactId), name);
  }

  values(artifactId: string): Record<string, unknown> {
    return Object.fromEntries(this.datasets(artifactId).map(({ name, value }) => [name, value]));
  }

  /** Newest first, without app data. */
  history(artifactId: string, name: string, limit = 100): HistoryRecord[] {
    return data.history(this, artifactId, name, limit);
  }

  /** Whether a dataset is or holds app data, which no read-only link may show. */
  appDatum(artifactId: string, name: string): boolean {
    return data.appDatum(this.engine.store, artifactId, name);
  }

  summary(artifact: Artifact): LiveSummary {
    return summaries.summaryOf(this, artifact);
  }

  /** Those of all live artifacts, except where everybody who worked on one is archived. */
  summaries(): LiveSummary[] {
    return summaries.allSummaries(this);
  }

  /** Tells the clients that freshness changed without a new value. */
  emitSummary(artifactId: string): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (artifact?.live) this.engine.emit({ type: 'artifact.summary', summary: this.summary(artifact) });
  }

  /** A text that changes whenever a reader of these datasets would see something new. Reads no values. */
  stateKey(artifact: LiveArtifact, names: readonly string[]): string {
    return summaries.stateKey(this, artifact, names);
  }

  // Delivered pages.

  /** Remembers how a page went out to a viewer. */
  noteDelivery(nonce: string, artifactId: string, sealed: boolean): void {
    this.#deliveries.note(nonce, artifactId, sealed);
  }

  /** Whether every delivery for this nonce was this artifact's page, sealed. */
  deliveredSealed(artifactId: string, nonce: string): boolean {
    return this.#deliveries.wasSealed(artifactId, nonce);
  }

  // Triggers and wake-ups.

  /** Runs what is due by the clock. The heartbeat calls this once a minute. */
  tick(now: Date): void {
    attempt('Live-Artefakte: Zeitpläne', () => tickSchedules(this, now));
    attempt('Live-Artefakte: App-Quellen', () => this.tickAppSources(now));
    attempt('Live-Artefakte: Regeln', () => this.engine.rules.tick());
  }

  /** Called after each stored change of a dataset. */
  checkDatasetTriggers(
    artifact: LiveArtifact,
    name: string,
    value: unknown,
    writer: LiveWriter,
    previous: unknown,
  ): void {
    checkDatasetTriggers(this, artifact, name, value, writer, previous);
  }

  /** Wakes the responsible agent after a change by a person or the page. */
  scheduleWake(artifactId: string, name: string, origin: 'user' | 'page'): void {
    this.#wakeUps.scheduleWake(artifactId, name, origin);
  }

  /** Queues an occasion of a person's rule. */
  queueEvent(
    artifactId: string,
    rule: string,
    reason: string,
    options: { byAgent: boolean; extra?: string },
  ): void {
    this.occasions.queue(artifactId, rule, { reason, ...options });
  }

  /** Called after a person's rule was created, changed or removed. `state` is that of its condition. */
  ruleChanged(artifactId: string, rule: string, state: boolean | null = null): void {
    approval.ruleChanged(this, artifactId, rule, state);
  }

  /** The last known state of a rule's condition; null when there is none. */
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

  /** Tells the viewers how the triggers stand. Who is woken depends on members and schema. */
  emitTriggers(artifactId: string): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact?.live) return;
    this.engine.emit({ type: 'artifact.trigger', artifactId, triggers: this.triggerStates(artifact) });
  }

  /** `rule` is the fingerprint of what the person saw. */
  setTriggerPaused(artifactId: string, name: string, paused: boolean, rule?: string): LiveTriggerState[] {
    return approval.setTriggerPaused(this, artifactId, name, paused, rule);
  }

  removeTrigger(artifactId: string, name: string): LiveTriggerState[] {
    return approval.removeTrigger(this, artifactId, name);
  }

  /** Counts a run that is about to start. Throws 429 when there were too many of its kind. */
  allowTrigger(artifactId: string, kind: StartKind = 'user', agentId?: string): void {
    const refusal = this.starts.take(artifactId, kind, agentId);
    if (refusal) throw new HttpError(429, refusal);
  }

  /** Adds a line to the agent's next wake-up. */
  deliver(artifactId: string, agentId: string, line: string): void {
    this.#wakeUps.deliver(artifactId, agentId, line);
  }

  /** The chat in which the agent works on the artifact. */
  targetChatId(artifact: Artifact, agentId: string, userId: string): string | null {
    return targetChatId(this, artifact, agentId, userId);
  }

  /** Whether the artifact belongs to somebody else than the running chat. */
  foreign(artifact: Artifact, chatId: string | null): boolean {
    return !this.engine.store.sameContext(artifact.chatId, chatId);
  }

  // Texts and tools for agents.

  /** The block `<live_artifacts>` for the agent's prompt; empty without any. */
  promptText(agentId: string, principal: Principal): string {
    return promptText(this, agentId, principal);
  }

  /** The context block for a run about this artifact; empty when it isn't live. Long values are shortened. */
  contextText(artifactId: string, agentId: string | null = null): string {
    const artifact = this.findLive(artifactId);
    return artifact ? contextText(this, artifact, agentId) : '';
  }

  /** The context, the schema and the whole values, for an agent that is about to change them. */
  readText(artifactId: string, agentId: string): string {
    const artifact = this.findLive(artifactId);
    return artifact ? readText(this, artifact, agentId) : '';
  }

  /** The prompt of a wake-up about the artifact; null when it is no longer live. */
  wakeText(artifactId: string, trigger: string, agentId: string | null = null): string | null {
    const artifact = this.findLive(artifactId);
    return artifact && wakeText(trigger, contextText(this, artifact, agentId));
  }

  /** The live artifacts that the agent maintains, for its heartbeat; empty without any. */
  heartbeatText(agentId: string, now = this.engine.now()): string {
    return heartbeatText(this, agentId, now);
  }

  /** The tool `artifact_data`. */
  tool(agentId: string, chatId: string | null): McpToolDef {
    return tools.dataTool(this, { agentId, chatId });
  }

  /** The tool `artifact_team`. `external`: the run was started from outside, and may change no team. */
  teamTool(agentId: string, chatId: string | null, external: boolean): McpToolDef {
    return tools.teamTool(this, { agentId, chatId, external });
  }

  /** The tool `artifact_ask`. `external`: the run was started from outside, and may ask nobody. */
  askTool(agentId: string, chatId: string | null, external: boolean): McpToolDef {
    return tools.askTool(this, { agentId, chatId, external });
  }

  // Actions and instructions of people and pages.

  /** Null, or who would carry out the action and why the person has to confirm it first. */
  needsConfirm(artifact: LiveArtifact, name: string): actions.Confirmation | null {
    return actions.needsConfirm(this, artifact, name);
  }

  /** Starts an action of the page, or says that the person has to confirm it. */
  action(
    artifactId: string,
    name: string,
    args: unknown,
    options: { version?: number; confirmed?: boolean },
  ): actions.ActionResult {
    return actions.startAction(this, artifactId, name, args, options);
  }

  /** The person asks an agent for something from the viewer; null is the maintainer. */
  instruct(artifactId: string, text: string, agent: string | null, userId: string): Message {
    return actions.instruct(this, artifactId, text, agent, userId);
  }

  /** Shows what an agent is doing on the artifact; "idle" ends it and may carry a short answer. */
  activity(activity: ReportedActivity): void {
    this.#activities.record(activity);
  }

  /** The agents that are working on the artifact now. */
  currentActivity(artifactId: string): LiveActivity[] {
    return this.#activities.current(artifactId);
  }

  // Sources.

  /** Brings the stored sources in line with the schema. Runs inside the transaction of `enable`. */
  syncSources(artifactId: string, schema: LiveSchema): AppSourceChanges {
    return sync.syncSources(this, artifactId, schema);
  }

  /** The difference between the stored app sources and those of a schema. */
  appSourceChanges(artifactId: string | null, schema: LiveSchema | null): AppSourceChanges {
    return sync.appSourceChanges(this.engine.store, artifactId, schema);
  }

  /** Tells the person that sources wait for a confirmation. */
  appSourcesChanged(artifact: LiveArtifact, changes: AppSourceChanges): void {
    sync.appSourcesChanged(this, artifact, changes);
  }

  /** Null when the agent may save these app sources, else the refusal. */
  checkAppSources(agentId: string, chatId: string | null, schema: LiveSchema): string | null {
    return sync.checkAppSources(this, agentId, chatId, schema);
  }

  /** A sample of the answer for the agent that saved the source; empty without one. */
  probeAppSource(artifactId: string, name: string, agentId: string): Promise<string> {
    return probeAppSource(this, artifactId, name, agentId);
  }

  /** Queries the app now, and returns the dataset afterwards. */
  refreshSource(artifactId: string, name: string, userId: string): Promise<LiveDataset | null> {
    return this.#appFetches.refresh(artifactId, name, userId);
  }

  /** Lets the source run from now on. `hash` is the fingerprint of what the person saw. */
  approveSource(artifactId: string, name: string, hash: string, userId: string): Promise<LiveDataset | null> {
    return approveSource(this, this.#appFetches, artifactId, name, hash, userId);
  }

  /** Starts the due queries of apps. */
  tickAppSources(now: Date): void {
    this.#appFetches.tick(now);
  }

  /** The state of a dataset's app source for the viewer. `row` is its stored state. */
  appView(artifact: LiveArtifact, name: string, row: SourceRow): LiveAppSourceState {
    return appView(this, artifact, name, row);
  }

  /** Whether an agent may read a dataset's value. */
  appReadable(artifact: LiveArtifact, name: string, agentId: string | null): boolean {
    return appReadable(this, artifact, name, agentId);
  }

  /** Whether all app sources of the page are confirmed and work. */
  appAllOk(artifact: LiveArtifact): boolean {
    return appAllOk(this, artifact);
  }

  /** Notes which of the daemon's own figures an event may have changed. */
  onEvent(event: ServerEvent): void {
    this.#internalSources.onEvent(event);
  }

  /** Computes the daemon's own figures for one dataset. */
  refreshNorvSource(artifactId: string, name: string, kind: NorvSourceKind): void {
    refreshNorvSource(this, artifactId, name, kind);
  }

  /** The daemon's own figures as a person or round sees them. */
  norvValue(kind: NorvSourceKind, principal: Principal): unknown {
    return norvValue(this.engine.store, kind, principal);
  }
}
