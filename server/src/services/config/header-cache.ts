import { isDeepStrictEqual } from 'node:util';
import { isRecord, parseJson } from '@norv/shared/json';
import { VERSION } from '@norv/shared/version';
import { HEADER_MAX, readYaml, type YamlReader } from '#base/files/front-matter.ts';
import type { Store } from '#db/store/index.ts';

const KEY = 'agent-headers';

/**
 * Caches the parsed YAML headers of the agents' files from one start to the next, because parsing them is the slowest
 * part of a start with many agents. The header's whole text is the key, so any edit is parsed again. The values are
 * checked at every start.
 */
export class HeaderCache {
  readonly #store: Store;
  readonly #before: Map<string, unknown>;
  readonly #now = new Map<string, unknown>();

  constructor(store: Store) {
    this.#store = store;
    const stored = parseJson(store.readSetting(KEY)?.value);
    const fields = isRecord(stored) && stored.version === VERSION ? stored.fields : null;
    this.#before = new Map(isRecord(fields) ? Object.entries(fields) : []);
  }

  readonly read: YamlReader = (header) => {
    const known = header.length <= HEADER_MAX && this.#before.has(header);
    const read = known ? { fields: this.#before.get(header) } : readYaml(header);
    if (typeof read !== 'string' && (known || fitsJson(read.fields))) this.#now.set(header, read.fields);
    return read;
  };

  /** Stores the headers that were read, for the next start. */
  save(): void {
    const same =
      this.#now.size === this.#before.size && [...this.#now.keys()].every((text) => this.#before.has(text));
    if (same) return;
    this.#store.writeSetting(
      KEY,
      JSON.stringify({ version: VERSION, fields: Object.fromEntries(this.#now) }),
    );
  }
}

/** Whether JSON can store the value. YAML also has infinity and lists that contain themselves. */
function fitsJson(value: unknown): boolean {
  try {
    return isDeepStrictEqual(JSON.parse(JSON.stringify(value)), value);
  } catch {
    return false;
  }
}
