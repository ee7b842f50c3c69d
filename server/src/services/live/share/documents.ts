import { ARTIFACT_LINK_LIMITS } from './types.ts';

/** The JSON document with the data that a link shows. */
export interface DataDocument {
  /** Identifies the state of the data in `body`. */
  fingerprint: string;
  body: string;
  etag: string;
  bytes: number;
}

/** Caches the documents that were sent last. Links that show the same datasets of an artifact share a document. */
export class DataDocuments {
  readonly #maxBytes: number;
  /** The documents in the order of their last use, the latest at the end. */
  readonly #documents = new Map<string, DataDocument>();
  #bytes = 0;

  constructor(maxBytes: number = ARTIFACT_LINK_LIMITS.cacheBytes) {
    this.#maxBytes = maxBytes;
  }

  /** Returns the document for these datasets. Creates it again if their state has changed. */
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
