/** Checks the rules that people send. Throws 400 with a German message at the first invalid value. */

import { type Fields, fields, isRecord } from '@norv/shared/json';
import type { LivePushWhen, LiveRuleSpec, LiveRuleWhen, LiveTriggerWhen } from '@norv/shared/records/live';
import { cut, cutWithEllipsis } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { lacksNumber } from '../conditions.ts';
import { storedValue } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { normalizeSchema, ownEntry } from '../schema.ts';
import type { RuleMap } from './stored.ts';

/**
 * Limits only the base of a name. A suffix such as "_2" is added after the cut, so the full name
 * can be longer, here 36 characters.
 */
const NAME_MAX_CHARS = 34;
const LABEL_MAX_CHARS = 60;
const INSTRUCTION_MAX_CHARS = 1000;
/**
 * How much of an unknown agent or project name is quoted back in an error message.
 */
const SHOWN_CHARS = 80;

/** Creates the name under which a new rule is stored from its label: "Tickets zählen" becomes "tickets_zaehlen". */
export function newName(label: string, rules: RuleMap): string {
  // The order matters: umlauts are transcribed before NFKD, which would otherwise split "ä" into
  // "a" and a mark and leave "a" instead of "ae". Lower case comes first because the table has no
  // capitals. Leading digits and underscores go last: "3 Tickets" becomes "3_tickets", then
  // "tickets".
  const letters = label
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => TRANSCRIPTIONS[letter] ?? letter)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^[^a-z]+/, '');
  // The cut itself can leave an underscore at the end, so it is removed only now. A label without
  // usable letters, such as "123", ends up empty and becomes "regel".
  const base = cut(letters, NAME_MAX_CHARS).replace(/_$/, '') || 'regel';
  let name = base;
  // Counting starts at 2, since the plain name is the first: if "regel" and "regel_2" are taken,
  // the result is "regel_3".
  for (let count = 2; rules.has(name); count++) name = `${base}_${count}`;
  return name;
}

const TRANSCRIPTIONS: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };

/** The trimmed label; empty without one. */
export const labelIn = ({ label }: Fields): string => shortText(label, LABEL_MAX_CHARS);

/**
 * Reads a rule that wakes an agent. A missing instruction is refused, but one that is too long is
 * cut without an error. The result has no `by` or `updated`, and an empty label or agent is left
 * out as a key instead of being stored empty.
 */
export function readTriggerRule(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  given: Fields,
): Omit<LiveRuleSpec, 'by' | 'updated'> {
  const instruction = shortText(given.instruction, INSTRUCTION_MAX_CHARS);
  if (!instruction) throw new HttpError(400, 'Was soll der Agent tun? Die Anweisung fehlt.');
  const label = labelIn(given);
  const agent = readAgent(live, artifact, given.agent, 'Wer wird geweckt');
  const when = readRuleWhen(live, artifact, name, fields(given.when));
  return { ...(label && { label }), when, ...(agent && { agent }), instruction };
}

/**
 * Reads when a push rule fires. Errors about a dataset or a condition come from `readRed` and
 * `readSchemaWhen` with their own messages; the general refusal below covers the kinds that push
 * does not offer.
 */
export function readPushWhen(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  given: unknown,
): LivePushWhen {
  const when = fields(given);
  // The mere presence of a key refuses the input, even with a value such as `webhook: false`.
  const refused = ['schedule', 'task', 'webhook'].some((key) => Object.hasOwn(when, key));
  const read = refused
    ? null
    : when.red === true
      ? readRed(artifact, when)
      : readSchemaWhen(live, artifact, name, when);
  // The key was refused above, but `readSchemaWhen` can return a schedule by its type, so this
  // check also narrows the result to `LivePushWhen`.
  if (!read || 'schedule' in read) {
    throw new HttpError(
      400,
      'Push geht bei einer Bedingung, einer Änderung oder wenn ein Datensatz rot wird.',
    );
  }
  return read;
}

/**
 * The first matching kind wins: webhook, task, red, then whatever the schema check accepts. A task
 * without agent and project gives `{ task: {} }`, which `watchesTask` matches with any agent and
 * project.
 */
function readRuleWhen(live: LiveArtifacts, artifact: LiveArtifact, name: string, when: Fields): LiveRuleWhen {
  if (when.webhook === true) return { webhook: true };
  if (isRecord(when.task)) {
    const agent = readAgent(live, artifact, when.task.agent, 'Auftrag von');
    const project = readProject(live, artifact, when.task.project);
    return { task: { ...(agent && { agent }), ...(project && { project }) } };
  }
  return when.red === true ? readRed(artifact, when) : readSchemaWhen(live, artifact, name, when);
}

function readRed({ schema }: LiveArtifact, { dataset }: Fields): { dataset: string; red: true } {
  const spec = typeof dataset === 'string' ? ownEntry(schema.datasets, dataset) : undefined;
  if (typeof dataset !== 'string' || !spec) {
    throw new HttpError(400, 'Rot werden kann nur ein Datensatz aus dem Schema.');
  }
  // A dataset turns red when it is overdue or its source reports an error, so it needs at least
  // one of the two.
  if (!spec.every && !spec.source) {
    throw new HttpError(
      400,
      `„${dataset}“ hat weder einen Takt noch eine Quelle — er kann nicht rot werden.`,
    );
  }
  return { dataset, red: true };
}

/** Checks a schedule, change or condition with the function for schemas, so that limits and messages are the same. */
function readSchemaWhen(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  when: Fields,
): LiveTriggerWhen {
  const { schema } = artifact;
  // Leave out the owners, because one of them may be archived by now, and the schema check would refuse it.
  const datasets = Object.entries(schema.datasets).map(([dataset, { source, every }]) => [
    dataset,
    { source, ...(source && { every }) },
  ]);
  // This schema exists only for the check and is not stored. The "-" fills the place of the
  // instruction, which push rules lack and `readTriggerRule` checks itself.
  const checked = normalizeSchema({
    datasets: Object.fromEntries(datasets),
    triggers: { [name]: { when, instruction: '-' } },
  });
  const trigger = ownEntry(checked.triggers, name);
  // Not an `HttpError`, because no input of a person explains this case.
  if (!trigger) throw new Error(`The trigger ${name} is missing from its own schema`);
  refuseWithoutNumber(live, artifact, trigger.when);
  return trigger.when;
}

/** Refuses a condition that would never be true, because its person would wait for it in vain. */
function refuseWithoutNumber({ engine }: LiveArtifacts, artifact: LiveArtifact, when: LiveTriggerWhen): void {
  // Only conditions compare a number; schedules and changes pass without a look at the data.
  if (!('op' in when)) return;
  const { dataset, path } = when;
  const value = storedValue(engine.store, artifact, dataset)?.value ?? null;
  if (!lacksNumber(value, when)) return;
  const place = path ? `„${dataset}“ steht unter „${path}“` : `„${dataset}“ steht`;
  const hint = Array.isArray(value)
    ? ' In einer Liste zählt „length“ die Einträge. Worauf es bei einzelnen Einträgen ankommt, sag dem Agenten der Seite.'
    : '';
  throw new HttpError(400, `In ${place} keine Zahl, also träte das nie ein.${hint}`);
}

/**
 * Returns null if no agent is named, which includes blank text and values that are not strings. A
 * name that the page's principal cannot resolve is refused, with `question` opening the message.
 */
function readAgent(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  value: unknown,
  question: string,
): string | null {
  if (typeof value !== 'string' || value.trim() === '') return null;
  const agentId = live.resolveAgent(value, live.artifactPrincipal(artifact));
  if (!agentId) {
    throw new HttpError(
      400,
      `${question}: einen Agenten „${cutWithEllipsis(value, SHOWN_CHARS)}“ gibt es nicht.`,
    );
  }
  return agentId;
}

/**
 * Unlike an agent, a project is not looked up by name: the trimmed text itself is returned once
 * the principal is known to see it.
 */
function readProject(live: LiveArtifacts, artifact: LiveArtifact, value: unknown): string | null {
  const project = typeof value === 'string' ? value.trim() : '';
  if (!project) return null;
  if (!live.engine.store.seesProject(project, live.artifactPrincipal(artifact))) {
    throw new HttpError(400, `Ein Projekt „${cutWithEllipsis(project, SHOWN_CHARS)}“ gibt es nicht.`);
  }
  return project;
}

/**
 * Trims before cutting, so leading spaces don't use up the limit. Anything but a string becomes
 * empty and so counts as missing.
 */
function shortText(value: unknown, max: number): string {
  return typeof value === 'string' ? cut(value.trim(), max) : '';
}
