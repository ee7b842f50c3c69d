/** The texts for a list of objects, such as payments, on a card and in its editor. */

import { isRows, unitsOf } from '@norv/shared/approvals/arguments';
import { entryTitle, type QuoteOptions, sumOfRows } from '@norv/shared/approvals/quotes';
import type { Preview } from '@norv/shared/records/approval';
import { counted } from '@norv/shared/text';
import { type ActionInput, centsOf } from './edited-input.ts';

/** The heading of a list, such as "Zahlungen · 3 Einträge · zusammen 382 €". `outer` are the arguments beside it. */
export function rowsLabel(label: string, list: unknown, outer: ActionInput, preview: Preview): string {
  if (!isRows(list)) return label;
  const sum = sumOfRows(list, quoteOptions(outer, preview));
  const number = counted(list.length, 'Eintrag', 'Einträge');
  return [label, number, sum && `zusammen ${sum}`].filter(Boolean).join(' · ');
}

/** The arguments of a row that tell it from the others. */
export function rowTitle(row: ActionInput, outer: ActionInput, preview: Preview): string {
  return entryTitle(row, quoteOptions(outer, preview));
}

function quoteOptions(outer: ActionInput, preview: Preview): QuoteOptions {
  return { units: unitsOf(outer), unitOf: (name) => centsOf(preview, name) };
}
