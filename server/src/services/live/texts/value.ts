import { isRecord } from '@norv/shared/json';
import type { LiveDataset } from '@norv/shared/records/live';
import { shortInertLine } from '#prompts/result-block.ts';
import { APP_HIDDEN } from '../app-value.ts';
import { countEntries, givenIds } from '../datasets/lists.ts';
import { isWithheld } from '../datasets/read.ts';
import { sentAgain } from '../datasets/sent-again.ts';
import { isHeld } from '../held/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { hookAppendsTo } from '../share/hook-record.ts';
import { appReadable } from '../sources/state.ts';

/** Replaces a value in prompts that is currently hidden from everybody. Without it, a filled list would look empty. */
const APP_WITHHELD = '(verborgen, bis der Nutzer alle Quellen der Seite bestätigt hat)';

/** Replaces the entries of people about which nobody has decided yet. */
const HELD =
  '(Einträge des Nutzers, die er auf der Seite erst übernehmen muss — bis dahin kann niemand schreiben)';

/** The hint for agents that several entries are one, because they must not count it twice or call it unpaid. */
const REPEATED =
  'Einträge mit gleicher id sind ein und derselbe, noch einmal geschickt: Zähl ihn einmal. Je Feld gilt der letzte ' +
  'Wert, und was im späteren fehlt, etwa „bezahlt“, gilt vom früheren weiter';

/** The longest hint about orders that came again, in characters. Strangers choose the ids in it, so they may be long. */
const REPEATED_MAX_CHARS = 2000;

/**
 * Returns the hints that the list has an id more than once, and that a shop has sent orders again which are in another
 * list by now, such as the one of those that are done. Only senders and people repeat entries, but no source does.
 */
export function repeatedNotes(
  { engine: { store } }: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  list: readonly unknown[],
): string[] {
  const isSource = ownEntry(artifact.schema.datasets, name)?.source !== undefined;
  const ids = hookAppendsTo(store, artifact.id, name) ? givenIds(list.filter(isRecord)) : [];
  return [
    ...(!isSource && countEntries(list) < list.length ? [REPEATED] : []),
    ...sentAgain(store, artifact, ids, name).map((text) => shortInertLine(text, REPEATED_MAX_CHARS)),
  ];
}

/** Returns null if the agent may read the dataset now, else the text that replaces its value. */
export function hiddenText(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  agentId: string | null,
): string | null {
  if (isHeld(live.engine.store, artifact, name)) return HELD;
  if (!appReadable(live, artifact, name, agentId)) return APP_HIDDEN;
  return isWithheld(live, artifact, name) ? APP_WITHHELD : null;
}

/**
 * Returns a dataset's value for a prompt. The value of a dataset that was never written is not replaced, because it
 * hides nothing.
 */
export function valueText(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { name, rev, value }: LiveDataset,
  agentId: string | null,
  toText: (value: unknown) => string,
): string {
  const hidden = hiddenText(live, artifact, name, agentId);
  const isEmpty = rev === 0 && hidden !== APP_HIDDEN && hidden !== HELD;
  return hidden === null || isEmpty ? toText(value) : hidden;
}
