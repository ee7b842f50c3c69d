import { ARTIFACT_LINK_LIMITS } from './types.ts';

/** The data of a link as it is sent. */
export interface DataDocument {
  /** The state from which it was made. */
  fingerprint: string;
  body: string;
  etag: string;
  bytes: number;
}

/** The documents that were sent last. Links that show the same datasets of an artifact share one. */
export class DataDocuments {
  readonly #maxBytes: number;
  /** The one used last stands last. */
  readonly #documents = new Map<string, DataDocument>();
  #bytes = 0;

  constructor(maxBytes: number = ARTIFACT_LINK_LIMITS.cacheBytes) {
    this.#maxBytes = maxBytes;
  }

  /** The document of these datasets, made anew if their state has changed. */
  get(
    artifactId: string,
    names: readonly string[],
    fingerprint: string,
    create: () => Omit<DataDocument, 'fingerprint'>,
  ): DataDocument {
    const key = `${artifactId}|${names.join(',')}`;
    const known = this.#documents.get(key);
    const document = known?.fingerprint === fingerprint ? known : { fingerprint, ...create() };
    this.#drop(key);
    if (document.bytes <= this.#maxBytes) {
      this.#documents.set(key, document);
      this.#bytes += document.bytes;
    }
    for (const oldest of this.#documents.keys()) {
      if (this.#bytes <= this.#maxBytes) break;
      this.#drop(oldest);
    }
    return document;
  }

  forget(artifactId: string): void {
    for (const key of this.#documents.keys()) if (key.startsWith(`${artifactId}|`)) this.#drop(key);
  }

  #drop(key: string): void {
    this.#bytes -= this.#documents.get(key)?.bytes ?? 0;
    this.#documents.delete(key);
  }
}
