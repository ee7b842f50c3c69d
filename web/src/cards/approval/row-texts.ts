/** The texts for a list of objects, such as payments, on a card and in its editor. */

import { argumentLabel, isRows, readArgument, sumOfRows, unitsOf } from '@norv/shared/approvals/arguments';
import type { Preview } from '@norv/shared/records/approval';
import { counted } from '@norv/shared/text';
import { type ActionInput, unitOf } from './edited-input.ts';

/** The heading of a list, such as "Zahlungen · 3 Einträge · zusammen 382 €". `outer` are the arguments beside it. */
export function rowsLabel(label: string, list: unknown, outer: ActionInput, preview: Preview): string {
  if (!isRows(list)) return label;
  const sum = sumOfRows(list, unitsOf(outer), (name) => unitOf(preview, {}, name));
  const number = counted(list.length, 'Eintrag', 'Einträge');
  return [label, number, sum && `zusammen ${sum}`].filter(Boolean).join(' · ');
}

/** The first text and the amount of a row, which tell it from the others. */
export function rowTitle(row: ActionInput, outer: ActionInput, preview: Preview): string {
  const units = unitsOf(row, unitsOf(outer));
  const members = Object.entries(row).map(([name, value]) => ({ name, ...readArgument(name, value, units) }));
  const lead = members.find(({ kind, text }) => /^(?:text|address|list)$/.test(kind) && text !== '');
  const sum = members.find(({ kind }) => kind === 'amount');
  const amount = sum && [sum.text, unitOf(preview, row, sum.name, outer)].filter(Boolean).join(' ');
  const [first] = members;
  const texts = [lead?.text.split('\n')[0], amount].filter(Boolean);
  return texts.join(' · ') || (first ? `${argumentLabel(first.name)} ${first.text}` : '');
}
