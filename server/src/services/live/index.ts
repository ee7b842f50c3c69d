/**
 * Live artifacts: pages whose data the daemon keeps, outside the page file.
 *
 * The schema of an artifact (`schema.ts`) names its datasets. Agents, people, the page's own script, webhooks and
 * sources all write them through `write`, which stores the value with a revision and a history, tells every open view,
 * and then lets triggers wake agents. The page gets its data through a bridge (`bridge/`) that the daemon puts into it
 * when it is delivered. One agent maintains the artifact, and any number contribute (`members.ts`).
 *
 * A page with an app source is sealed: its data come from a person's connections and may leave the frame nowhere.
 *
 * Everything here is synchronous. Events and triggers follow after the commit, in the order of the writes.
 */

import { hasAppSource } from '@norv/shared/live/rules';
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
} from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Engine } from '#engine/index.ts';
import { missing } from '#neighbours/missing.ts';
import { Deliveries } from './bridge/deliveries.ts';
import * as data from './datasets.ts';
import * as members from './members.ts';
import { ownEntry } from './schema.ts';
import { pendingAppView, type SourceRow } from './sources/state.ts';
import * as summaries from './summary.ts';
import * as liveSwitch from './switch.ts';

type LiveEngine = Pick<Engine, 'emit' | 'now' | 'rules' | 'share' | 'store'>;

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

const SOURCES = 'Datenquellen für Live-Seiten';
const TRIGGERS = 'Trigger von Live-Seiten';
const ACTIONS = 'Anweisungen und Aktionen von Live-Seiten';

export class LiveArtifacts {
  readonly engine: LiveEngine;
  /** The artifacts that are being set up. */
  readonly #quiet = new Set<string>();
  readonly #deliveries = new Deliveries();

  constructor(engine: LiveEngine) {
    this.engine = engine;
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

  /** The live artifacts on which an agent works, newest change first. */
  artifactsOf(agentId: string, limit = 10): Artifact[] {
    const candidates = this.engine.store.liveArtifactsFor(agentId);
    return candidates.filter((artifact) => this.isMember(artifact, agentId)).slice(0, limit);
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

  /** What the person tells every run about this artifact. An empty text clears it. */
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
    const artifact = this.engine.store.artifact(artifactId);
    return artifact?.schema ? data.readDatasets(this, { ...artifact, schema: artifact.schema }) : [];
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

  // Triggers and wake-ups. None fires yet.

  /** Runs what is due by the clock. */
  tick(_now: Date): void {}

  /** Called after each stored change of a dataset. */
  checkDatasetTriggers(
    _artifact: LiveArtifact,
    _name: string,
    _value: unknown,
    _writer: LiveWriter,
    _previous: unknown,
  ): void {}

  /** Wakes the responsible agent after a change by a person or the page. */
  scheduleWake(_artifactId: string, _name: string, _origin: 'user' | 'page'): void {}

  /** Queues an occasion of a person's rule. */
  queueEvent(
    _artifactId: string,
    _rule: string,
    _reason: string,
    _options: { byAgent: boolean; extra?: string },
  ): void {}

  /** Called after a person's rule was created, changed or removed. */
  ruleChanged(_artifactId: string, _rule: string, _state: boolean | null = null): void {}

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

  triggerStates(_artifact: Artifact): LiveTriggerState[] {
    return [];
  }

  /** Tells the viewers how the triggers stand. Who is woken depends on members and schema. */
  emitTriggers(artifactId: string): void {
    const artifact = this.engine.store.artifact(artifactId);
    if (!artifact?.live) return;
    this.engine.emit({ type: 'artifact.trigger', artifactId, triggers: this.triggerStates(artifact) });
  }

  /** `rule` is the fingerprint of what the person saw. */
  setTriggerPaused(_artifactId: string, _name: string, _paused: boolean, _rule?: string): LiveTriggerState[] {
    return missing(TRIGGERS);
  }

  removeTrigger(_artifactId: string, _name: string): LiveTriggerState[] {
    return missing(TRIGGERS);
  }

  /** Throws 429 when the page, requests or triggers have started too many runs. */
  allowTrigger(_artifactId: string, _kind: 'user' | 'ask' | 'trigger' = 'user', _agentId?: string): void {
    missing(TRIGGERS);
  }

  /** Adds a line to the agent's next wake-up. */
  deliver(_artifactId: string, _agentId: string, _line: string): void {}

  /** The chat in which the agent works on the artifact. */
  targetChatId(_artifact: Artifact, _agentId: string, _userId: string): string | null {
    return null;
  }

  /** Whether the artifact belongs to somebody else than the running chat. */
  foreign(artifact: Artifact, chatId: string): boolean {
    return !this.engine.store.sameContext(artifact.chatId, chatId);
  }

  // What agents read and use. They have no tools for live data yet.

  /** The block `<live_artifacts>` for the agent's prompt; empty without any. */
  promptText(_agentId: string, _principal: string): string {
    return '';
  }

  /** What a run about this artifact reads first. */
  contextText(_artifactId: string, _agentId?: string): string {
    return '';
  }

  /** What the agent reads when the artifact wakes it; null when it is no longer live. */
  wakeText(_artifactId: string, _trigger: string, _agentId?: string): string | null {
    return null;
  }

  /** What the agent looks after, for its heartbeat; empty without any. */
  heartbeatText(_agentId: string): string {
    return '';
  }

  /** The tool `artifact_data`. */
  tool(_agentId: string, _chatId: string | null): McpToolDef[] {
    return [];
  }

  /** The tool `artifact_team`. */
  teamTool(_agentId: string, _chatId: string | null, _external: boolean): McpToolDef[] {
    return [];
  }

  /** The tool `artifact_ask`. */
  askTool(_agentId: string, _chatId: string | null, _external: boolean): McpToolDef[] {
    return [];
  }

  // Actions and instructions of people and pages.

  /** Null, or who would carry out the action and why the person has to confirm it first. */
  needsConfirm(
    _artifact: LiveArtifact,
    _name: string,
  ): { agentId: string; reason: 'confirm' | 'agent' | 'page' } | null {
    return null;
  }

  action(
    _artifactId: string,
    _name: string,
    _args: unknown,
    _options: { version?: number; confirmed?: boolean },
  ): { ok: true } | { ok: false; confirm: { agentId: string; label: string } } {
    return missing(ACTIONS);
  }

  /** The person asks an agent for something from the viewer; null is the maintainer. */
  async instruct(
    _artifactId: string,
    _text: string,
    _agent: string | null,
    _userId: string,
  ): Promise<Message> {
    return missing(ACTIONS);
  }

  /** Shows what an agent is doing on the artifact; "idle" ends it and may carry a short answer. */
  activity(_activity: {
    artifactId: string;
    agentId: string;
    state: 'working' | 'idle';
    label?: string;
    reply?: string | null;
  }): void {}

  /** The agents that are working on the artifact now. */
  currentActivity(_artifactId: string): LiveActivity[] {
    return [];
  }

  // Sources. A schema with one is refused, and no app is asked.

  /** Brings the stored sources in line with the schema. Runs inside the transaction of `enable`. */
  syncSources(_artifactId: string, schema: LiveSchema): AppSourceChanges {
    if (Object.values(schema.datasets).some(({ source }) => source)) missing(SOURCES);
    return { added: [], changed: [], removed: [] };
  }

  /** The difference between the stored app sources and those of a schema. */
  appSourceChanges(_artifactId: string | null, schema: LiveSchema | null): AppSourceChanges {
    // A save asks this first, so the refusal comes before anything is stored.
    if (Object.values(schema?.datasets ?? {}).some(({ source }) => source)) missing(SOURCES);
    return { added: [], changed: [], removed: [] };
  }

  /** Tells the person that sources wait for a confirmation. */
  appSourcesChanged(_artifact: LiveArtifact, _changes: AppSourceChanges): void {}

  /** Null when the agent may save these app sources, else the refusal. */
  checkAppSources(_agentId: string, _chatId: string | null, _schema: LiveSchema): string | null {
    return null;
  }

  /** A sample of the answer for the agent that saved the source; empty without one. */
  async probeAppSource(_artifactId: string, _name: string, _agentId: string): Promise<string> {
    return '';
  }

  async refreshSource(_artifactId: string, _name: string, _userId: string): Promise<LiveDataset | null> {
    return missing(SOURCES);
  }

  /** `hash` is the fingerprint of what the person saw. */
  async approveSource(
    _artifactId: string,
    _name: string,
    _hash: string,
    _userId: string,
  ): Promise<LiveDataset | null> {
    return missing(SOURCES);
  }

  /** Starts the due queries of apps. */
  tickAppSources(_now: Date): void {}

  /** The state of a dataset's app source for the viewer. `row` is its stored state. */
  appView(artifact: LiveArtifact, name: string, row: SourceRow): LiveAppSourceState {
    return pendingAppView(artifact, name, row);
  }

  /** Whether an agent may read a dataset's value. App data are for nobody yet. */
  appReadable(artifact: LiveArtifact, _name: string, _agentId: string | null): boolean {
    return !hasAppSource(artifact.schema);
  }

  /** Whether all app sources of the page are confirmed and work. */
  appAllOk(artifact: LiveArtifact): boolean {
    return !hasAppSource(artifact.schema);
  }
}
