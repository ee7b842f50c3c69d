/** Schemas for the fields that the headers of agents' and projects' files have in common, with German messages. */

import * as z from 'zod';

const NOT_EMPTY = 'darf nicht leer sein';
const ID_MESSAGE = 'nur Buchstaben, Ziffern, _ und -';

/** A trimmed text. A field without a value reads as null, which gets the same message as an empty text. */
export const text = (message?: string) =>
  z.string({ error: message ?? (({ input }) => (input === null ? NOT_EMPTY : undefined)) }).trim();
export const filled = () => text().min(1, NOT_EMPTY);
export const shortText = (max: number) => filled().max(max, `höchstens ${max} Zeichen`);
export const textList = (message: string) => z.array(text(message).min(1, message), message);
export const euros = () => z.number('Zahl in Euro');
export const yesOrNo = () => z.boolean('true oder false');
export const headerId = () => z.string(ID_MESSAGE).regex(/^[A-Za-z0-9_-]{3,64}$/, ID_MESSAGE);
