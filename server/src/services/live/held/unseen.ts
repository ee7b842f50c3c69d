/** Finds what a page no longer shows after a new schema: kept data, and the webhook's target. */

import type { LiveSchema } from '@norv/shared/records/live';
import type { Store } from '#db/store/index.ts';
import { ownEntry } from '../schema.ts';
import { missingTarget, readHook } from '../share/hook-record.ts';
import { quoted } from '../text.ts';
import { placeOf, storedNames } from './stored.ts';

export interface Unseen {
  /** The datasets with kept entries. */
  names: string[];
  /** The dataset to which the webhook writes although the page does not have it. */
  target: string | null;
}

export const NOTHING_UNSEEN: Unseen = { names: [], target: null };

export function unseenData(store: Store, artifactId: string, schema: LiveSchema): Unseen {
  const names = storedNames(store, artifactId).flatMap((stored) =>
    !stored.isEmpty && placeOf(schema, stored) === 'kept' ? [stored.name] : [],
  );
  return { names, target: missingTarget(readHook(store, artifactId), schema) };
}

/** Returns the line for people about what a page has stopped showing. Empty if there is nothing new. */
export function unseenText(title: string, before: Unseen, { names, target }: Unseen): string {
  const lost = names.filter((name) => !before.names.includes(name));
  const isTargetLost = target !== null && target !== before.target;
  if (lost.length === 0 && !isTargetLost) return '';
  const what =
    lost.length > 0
      ? `Was in ${quoted(lost)} stand, zeigt die neue Fassung nicht mehr. Es ist aufbewahrt`
      : `Der Webhook schreibt in „${target}“, das es in der neuen Fassung nicht gibt. Norvd bewahrt auf, was er schickt`;
  const more = lost.length > 0 && isTargetLost ? ', und was der Webhook schickt, kommt dazu' : '';
  return `„${title}“: ${what}${more}. Unter „Live“ über der Seite holst du es zurück.`;
}

/** Returns the sentence for the agent that has saved the page. Empty if the page shows everything. */
export function unseenHint(schema: LiveSchema, { names, target }: Unseen): string {
  const all = [...new Set([...names, ...(target === null ? [] : [target])])];
  const missing = all.filter((name) => !ownEntry(schema.datasets, name));
  if (all.length === 0) return '';
  const hook = target === null ? '' : ` Der Webhook schreibt weiter in „${target}“.`;
  const rename = missing[0]
    ? ` Heißt der Datensatz jetzt anders, dann speichere das schema noch einmal mit "renamedFrom":"${missing[0]}" an seinem neuen Namen. Übernimmst du Einträge daraus, dann lies sie jetzt noch einmal: Bis eben konnte sie jemand ändern.`
    : '';
  return `Nicht auf der Seite, aber aufbewahrt: ${quoted(all)}.${hook}${rename} Sonst entscheidet der Nutzer unter „Live“ über der Seite.`;
}
