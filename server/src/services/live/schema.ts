/**
 * The schema of a live artifact: its datasets, the actions of its page, and the triggers that wake agents.
 * `normalizeSchema` checks what an agent wrote and keeps only known fields. All other code relies on that check.
 */

import { type Fields, fields, isRecord, parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import {
  type LiveActionSpec,
  type LiveAppSource,
  type LiveDatasetSpec,
  type LiveSchema,
  type LiveSource,
  type LiveTriggerOp,
  type LiveTriggerSpec,
  type LiveTriggerWhen,
  NORV_KINDS,
  TRIGGER_OPS,
} from '@norv/shared/records/live';
import { cut, cutWithEllipsis } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { sha256Hex } from '#base/sha256.ts';
import { parseSchedule } from '#base/time/schedule-language.ts';
import { stable } from '#services/approval/policy/text.ts';
import { jsonText } from './text.ts';

/** Returns the id of an agent that is given by name or id. */
export type AgentResolver = (reference: string) => string | null;

const NAME = /^[a-z][a-z0-9_]{0,39}$/;
const MIN_EVERY_SEC = 60;
const APP_TOOL = /^[A-Za-z0-9_-]{1,64}$/;
const APP_TOOL_PREFIX = 'mcp__apps__';
const APP_INPUT_MAX_CHARS = 4000;
const SCHEDULE_MAX_CHARS = 300;
const INSTRUCTION_MAX_CHARS = 1000;
const PICK = /^\S{1,200}$/;

/**
 * Checks the schema that an agent sent with a page. Throws 400 with a German message for the agent at the first invalid
 * value. Without a resolver, the schema cannot name any agents.
 */
export function normalizeSchema(raw: unknown, resolveAgent: AgentResolver = () => null): LiveSchema {
  const given = fields(raw);
  const datasets = readDatasets(fields(given.datasets), resolveAgent);
  const actions = readActions(fields(given.actions), resolveAgent);
  const triggers = readTriggers(fields(given.triggers), datasets, resolveAgent);
  return {
    datasets,
    ...(Object.keys(actions).length > 0 && { actions }),
    ...(Object.keys(triggers).length > 0 && { triggers }),
  };
}

/**
 * Keeps datasets writable for people in a revised schema that does not mention the setting. Changes `schema` and
 * returns the names of these datasets, so call it only once per save.
 */
export function carryWritable(schema: LiveSchema, previous: LiveSchema | null | undefined): string[] {
  const carried: string[] = [];
  for (const [name, dataset] of Object.entries(schema.datasets)) {
    // An agent may give the former name again when the previous schema already has the new one.
    const names = [dataset.renamedFrom ?? name, name];
    const wasWritable = names.some((earlier) => ownEntry(previous?.datasets, earlier)?.writable === 'user');
    if (dataset.writable || dataset.source || !wasWritable) continue;
    dataset.writable = 'user';
    carried.push(name);
  }
  return carried;
}

/** Returns the entry with this name, but never an inherited property such as `constructor`. */
export function ownEntry<T>(
  entries: Readonly<Record<string, T>> | null | undefined,
  name: string,
): T | undefined {
  return entries && Object.hasOwn(entries, name) ? entries[name] : undefined;
}

/**
 * Returns the text with which a source is stored. An equal text means that the source is unchanged, so the format must
 * never change.
 */
export function sourceConfig(source: LiveSource): string {
  if (source.kind === 'norv') return JSON.stringify({ what: source.what });
  return stable({ tool: source.tool, input: source.input, pick: source.pick ?? null });
}

/**
 * Returns the fingerprint of what a person confirms: the query, the connection that answers it, and the page that shows
 * the answer. It is stored with the approval, so its calculation must never change.
 */
export function appHash(
  target: { connectionId: string; toolId: string } | null | undefined,
  source: LiveAppSource,
  everySec: number | null | undefined,
  version: number,
): string {
  const confirmed = [
    target?.connectionId ?? null,
    target?.toolId ?? null,
    source.tool,
    source.input,
    source.pick ?? null,
    everySec ?? null,
    version,
  ];
  return sha256Hex(stable(confirmed)).slice(0, 16);
}

/** Returns the names of the tools that the schema's app sources use. */
export function appTools(schema: LiveSchema | null | undefined): Set<string> {
  const sources = Object.values(schema?.datasets ?? {}).map(({ source }) => source);
  return new Set(sources.flatMap((source) => (source?.kind === 'app' ? [source.tool] : [])));
}

function refuse(message: string): never {
  throw new HttpError(400, message);
}

// Datasets

function readDatasets(given: Fields, resolveAgent: AgentResolver): Record<string, LiveDatasetSpec> {
  const names = Object.keys(given);
  if (names.length === 0) {
    refuse('schema.datasets ist leer — ein Live-Artefakt braucht mindestens einen Datensatz.');
  }
  if (names.length > LIVE_LIMITS.datasets) {
    refuse(`Höchstens ${LIVE_LIMITS.datasets} Datensätze pro Artefakt.`);
  }
  const datasets = Object.fromEntries(
    names.map((name) => [name, readDataset(name, fields(given[name]), resolveAgent)]),
  );
  checkRenames(datasets);
  return datasets;
}

function checkRenames(datasets: Record<string, LiveDatasetSpec>): void {
  const earlier = new Set<string>();
  for (const [name, { renamedFrom, source }] of Object.entries(datasets)) {
    if (renamedFrom === undefined) continue;
    const where = `renamedFrom von „${name}“`;
    if (!NAME.test(renamedFrom)) refuse(`${where} ist der frühere Name eines Datensatzes.`);
    if (ownEntry(datasets, renamedFrom)) {
      refuse(
        `${where}: „${renamedFrom}“ steht noch im schema. Nenn nur einen Namen, den es dort nicht mehr gibt.`,
      );
    }
    if (earlier.has(renamedFrom)) refuse(`${where}: „${renamedFrom}“ kann nur in einen Datensatz übergehen.`);
    if (source) refuse(`${where}: „${name}“ hat eine Quelle und kann keine Einträge übernehmen.`);
    earlier.add(renamedFrom);
  }
}

function readDataset(name: string, given: Fields, resolveAgent: AgentResolver): LiveDatasetSpec {
  if (!NAME.test(name)) {
    refuse(
      `Datensatz-Name „${cutWithEllipsis(name, 80)}“ ungültig: klein, a–z, 0–9, _ (z. B. open_tickets).`,
    );
  }
  const { writable } = given;
  if (writable !== undefined && writable !== null && writable !== 'user' && writable !== 'agent') {
    refuse(`writable von „${name}“ ist "user" oder "agent" — oder weglassen (= wie bisher).`);
  }
  const description = shortText(given.description, 300);
  const owner = readAgent(given.owner, `owner von „${name}“`, resolveAgent);
  const source = isRecord(given.source) ? readSource(name, given.source) : undefined;
  const every = readEvery(name, given, source);
  if (source && writable === 'user') {
    refuse(`„${name}“ kommt aus einer Quelle und kann nicht writable "user" sein.`);
  }
  return {
    ...(description && { description }),
    ...(writable && { writable }),
    ...(owner && { owner }),
    ...(given.wake === true && { wake: true }),
    ...(every !== undefined && { every }),
    ...(source && { source }),
    ...(typeof given.renamedFrom === 'string' &&
      given.renamedFrom !== name && { renamedFrom: given.renamedFrom }),
  };
}

function readSource(name: string, given: Fields): LiveSource {
  if (given.kind === 'app') return appSourceOf(given, name);
  const what = NORV_KINDS.find((kind) => kind === given.what);
  if (given.kind === 'norv' && what) return { kind: 'norv', what };
  return refuse(
    `Quelle von „${name}“: bisher nur {"kind":"norv","what":"${NORV_KINDS.join('|')}"} oder ` +
      '{"kind":"app","tool":"<Werkzeug einer Verbindung>","input":{…},"pick":"<Pfad>"?}.',
  );
}

/** Returns the expected time between two values in seconds. For an app source, this is the time between its queries. */
function readEvery(name: string, given: Fields, source: LiveSource | undefined): number | undefined {
  // The daemon's own figures change only when something happens, so with an interval they would be overdue on a quiet
  // day.
  if (source?.kind === 'norv') return undefined;
  if (source?.kind !== 'app') {
    const { every } = given;
    return typeof every === 'number' && Number.isFinite(every) && every >= MIN_EVERY_SEC
      ? Math.round(every)
      : undefined;
  }
  const every = given.every ?? fields(given.source).every;
  if (every === undefined || every === null) return undefined;
  if (typeof every !== 'number' || !Number.isFinite(every) || every < LIVE_LIMITS.appMinEverySec) {
    refuse(
      `every von „${name}“: eine App-Quelle fragt höchstens alle ${LIVE_LIMITS.appMinEverySec} Sekunden ab (5 min) — ` +
        'oder every weglassen (dann nur auf Knopfdruck).',
    );
  }
  return Math.round(every);
}

/** Reads the query of an app source. Whether the tool exists and only reads data is checked when the page is saved. */
function appSourceOf(raw: Fields, name: string): LiveAppSource {
  const where = `Quelle von „${name}“`;
  const named = typeof raw.tool === 'string' ? raw.tool.trim() : '';
  const tool = named.startsWith(APP_TOOL_PREFIX) ? named.slice(APP_TOOL_PREFIX.length) : named;
  if (!APP_TOOL.test(tool)) {
    refuse(
      `${where}: tool ist der Name eines Werkzeugs deiner Apps ohne „${APP_TOOL_PREFIX}“, ` +
        'z. B. "gmail__search_mail".',
    );
  }

  const input = typeof raw.input === 'string' ? parseJson(raw.input) : (raw.input ?? {});
  if (input === undefined) refuse(`${where}: input ist kein gültiges JSON.`);
  if (!isRecord(input)) {
    refuse(
      `${where}: input ist ein Objekt mit der festen Eingabe des Werkzeugs, z. B. {"query":"is:unread"}.`,
    );
  }
  if (jsonText(input).length > APP_INPUT_MAX_CHARS) {
    refuse(`${where}: input ist zu groß (höchstens ${APP_INPUT_MAX_CHARS} Zeichen).`);
  }

  const pick = typeof raw.pick === 'string' ? raw.pick.trim() : '';
  if (pick && !PICK.test(pick)) {
    refuse(`${where}: pick ist ein Punktpfad ohne Leerzeichen, z. B. "messages" oder "items.0.title".`);
  }
  return { kind: 'app', tool, input, ...(pick && { pick }) };
}

// Actions and triggers

function readActions(given: Fields, resolveAgent: AgentResolver): Record<string, LiveActionSpec> {
  const names = Object.keys(given);
  if (names.length > LIVE_LIMITS.actions) refuse(`Höchstens ${LIVE_LIMITS.actions} Aktionen pro Artefakt.`);
  return Object.fromEntries(
    names.map((name): [string, LiveActionSpec] => {
      if (!NAME.test(name))
        refuse(`Aktions-Name „${cutWithEllipsis(name, 80)}“ ungültig: klein, a–z, 0–9, _.`);
      const entry = fields(given[name]);
      const instruction = readInstruction(entry.instruction, `Aktion „${name}“`);
      if (!instruction) {
        refuse(`Aktion „${name}“ braucht instruction: was du tust, wenn der Nutzer sie auslöst.`);
      }
      const agent = readAgent(entry.agent, `agent von Aktion „${name}“`, resolveAgent);
      const label = shortText(entry.label, 60);
      return [
        name,
        {
          ...(label && { label }),
          instruction,
          ...(agent && { agent }),
          ...(entry.confirm === true && { confirm: true }),
        },
      ];
    }),
  );
}

function readTriggers(
  given: Fields,
  datasets: LiveSchema['datasets'],
  resolveAgent: AgentResolver,
): Record<string, LiveTriggerSpec> {
  const names = Object.keys(given);
  if (names.length > LIVE_LIMITS.triggerRules) {
    refuse(`Höchstens ${LIVE_LIMITS.triggerRules} Trigger pro Artefakt.`);
  }
  return Object.fromEntries(
    names.map((name): [string, LiveTriggerSpec] => {
      if (!NAME.test(name))
        refuse(`Trigger-Name „${cutWithEllipsis(name, 80)}“ ungültig: klein, a–z, 0–9, _.`);
      const entry = fields(given[name]);
      const instruction = readInstruction(entry.instruction, `Trigger „${name}“`);
      if (!instruction) {
        refuse(`Trigger „${name}“ braucht instruction: was der Agent tut, wenn er auslöst.`);
      }
      const when = readWhen(`Trigger „${name}“`, fields(entry.when), datasets);
      const agent = readAgent(entry.agent, `agent von Trigger „${name}“`, resolveAgent);
      const label = shortText(entry.label, 60);
      return [name, { ...(label && { label }), when, ...(agent && { agent }), instruction }];
    }),
  );
}

const NEEDS_VALUE: ReadonlySet<unknown> = new Set<LiveTriggerOp>(['==', '!=', 'contains']);
const NEEDS_NUMBER: ReadonlySet<unknown> = new Set<LiveTriggerOp>(['>', '>=', '<', '<=']);

/** Reads when a trigger fires. Error messages begin with `where`. */
function readWhen(where: string, when: Fields, datasets: LiveSchema['datasets']): LiveTriggerWhen {
  if (typeof when.schedule === 'string') {
    const schedule = when.schedule.trim();
    const parsed =
      schedule.length <= SCHEDULE_MAX_CHARS
        ? parseSchedule(schedule, { minMs: LIVE_LIMITS.triggerMinIntervalMs })
        : null;
    if (!parsed || parsed.kind === 'off') {
      refuse(
        `${where}: Zeitplan „${cutWithEllipsis(schedule, 80)}“ nicht verstanden (z. B. „täglich 07:00“, „werktags 08:00“, ` +
          '„alle 30min“, frühestens alle 15 min).',
      );
    }
    return { schedule };
  }

  const { dataset, op, value } = when;
  const source = typeof dataset === 'string' ? ownEntry(datasets, dataset) : undefined;
  if (typeof dataset !== 'string' || !source) {
    return refuse(`${where}: when.dataset muss ein Datensatz aus dem Schema sein.`);
  }
  if (when.changed === true) {
    if (source.source?.kind === 'norv') {
      refuse(
        `${where}: „${dataset}“ kommt aus einer Norvd-Quelle und ändert sich bei jedem Lauf — nimm eine Bedingung ` +
          '(op) statt changed.',
      );
    }
    return { dataset, changed: true };
  }

  const hasValue = Object.hasOwn(when, 'value');
  if (NEEDS_VALUE.has(op) && !hasValue) refuse(`${where}: when.op ${op} braucht value.`);
  if (NEEDS_NUMBER.has(op) && !isNumeric(value))
    refuse(`${where}: when.op ${op} braucht eine Zahl als value.`);
  if (hasValue && jsonText(value).length > LIVE_LIMITS.triggerValueBytes) {
    refuse(`${where}: when.value ist zu groß (max. ${LIVE_LIMITS.triggerValueBytes} Zeichen).`);
  }
  const operator = TRIGGER_OPS.find((known) => known === op);
  if (!operator) {
    return refuse(
      `${where}: when.op ist einer von ${TRIGGER_OPS.join(' ')} — oder changed: true, oder schedule.`,
    );
  }
  const path = shortText(when.path, 100);
  return { dataset, ...(path && { path }), op: operator, ...(hasValue && { value }) };
}

function isNumeric(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== '' && Number.isFinite(Number(value));
  return typeof value === 'number' && Number.isFinite(value);
}

/** Agents often end an instruction with what must not happen, so it is never shortened. */
function readInstruction(value: unknown, where: string): string {
  const instruction = typeof value === 'string' ? value.trim() : '';
  if (instruction.length > INSTRUCTION_MAX_CHARS) {
    refuse(
      `${where}: instruction ist zu lang (höchstens ${INSTRUCTION_MAX_CHARS} Zeichen) — fass sie kürzer.`,
    );
  }
  return instruction;
}

/** Returns the trimmed text, cut to `max` characters. Returns an empty text for any other value. */
function shortText(value: unknown, max: number): string {
  return typeof value === 'string' ? cut(value.trim(), max) : '';
}

function readAgent(value: unknown, where: string, resolveAgent: AgentResolver): string | undefined {
  if (typeof value !== 'string' || value.trim() === '') return undefined;
  return (
    resolveAgent(value.trim()) ??
    refuse(`${where}: einen Agenten „${cutWithEllipsis(value, 80)}“ gibt es nicht.`)
  );
}
