import type { Fields } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';

/** The flags with which a tool that changes things removes something instead. */
const REMOVING_FLAGS = ['archived', 'in_trash', 'allow_deleting_content'];

/**
 * The serious effect that a call has only through its arguments. Undefined for most calls. `records` are the objects of
 * the input. Tools that only read have the same flags as filters.
 */
export function effectOfInput(records: readonly Fields[], isReading: boolean): Effect | undefined {
  const removes = (record: Fields) =>
    REMOVING_FLAGS.some((flag) => Object.hasOwn(record, flag) && isSet(record[flag]));
  if (!isReading && records.some(removes)) return 'delete';
  return records.some(writesCollection) ? 'production' : undefined;
}

const UNSET = ['', 'false', '0', 'no', 'null'];

/** Models also send flags as texts or numbers. An object is no flag, but a column or a field that has its name. */
function isSet(flag: unknown): boolean {
  if (typeof flag === 'string') return !UNSET.includes(flag.trim().toLowerCase());
  return typeof flag !== 'object' && Boolean(flag);
}

/** Whether this step of a MongoDB aggregation replaces or changes a collection. Other steps only read. */
function writesCollection(record: Fields): boolean {
  return Object.hasOwn(record, '$out') || Object.hasOwn(record, '$merge');
}
