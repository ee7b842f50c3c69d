import type { Model } from 'vosk-browser';
import { describeError, toArrayBuffer, withTimeout } from '../../client/desktop.ts';
import { WAKE_SAMPLE_RATE } from './features.ts';

/** Length of the recording before the end of a hit that the recogniser needs to hear the whole wake word. */
export const WAKE_CONFIRM_LEAD_MS = 1500;

const FETCH_LIMIT_MS = 600_000;
const START_ATTEMPTS = 3;
/** When there are several results, the next one arrives within this time. */
const NEXT_RESULT_MS = 300;
/** The recogniser's vocabulary. It is limited to the wake word and "unknown" for better results. */
const GRAMMAR = JSON.stringify(['hey norv', '[unk]']);
/** The IndexedDB database in which the recogniser's library stores unpacked models. */
const MODEL_DATABASE = '/vosk';
const MODEL_STORE = 'FILE_DATA';

/** The part of a loaded model that is used here. */
export type SpeechModel = Pick<Model, 'KaldiRecognizer'>;

/**
 * Gets the speech model from the desktop app and starts the recogniser. Resolves to null when that fails, and reports
 * the reason to `onError`. The first call can take minutes, because the app downloads the model.
 */
export async function loadSpeechModel(
  fetchModel: (() => Promise<unknown>) | undefined,
  onError?: (reason: string) => void,
): Promise<SpeechConfirmer | null> {
  if (!fetchModel) return null;
  const start = performance.now();
  const seconds = () => `nach ${((performance.now() - start) / 1000).toFixed(1)} s`;
  try {
    console.info('[zuruf] Sprachmodell wird geholt …');
    const bytes = modelBytes(await withTimeout(fetchModel(), FETCH_LIMIT_MS, 'Modell holen'));
    console.info(`[zuruf] Sprachmodell da: ${(bytes.byteLength / 1e6).toFixed(1)} MB ${seconds()}`);
    const confirmer = await startRecogniser(bytes);
    console.info(`[zuruf] Spracherkennung bereit ${seconds()}`);
    return confirmer;
  } catch (error) {
    const reason = describeError(error);
    console.warn(`[zuruf] Sprachmodell nicht verfügbar: ${reason}`);
    onError?.(reason);
    return null;
  }
}

function modelBytes(answer: unknown): ArrayBuffer {
  const bytes = toArrayBuffer(answer);
  if (bytes) return bytes;
  const { error } = Object(answer) as { error?: unknown };
  throw new Error(
    error ? String(error) : `unerwartete Antwort (${Object.prototype.toString.call(answer).slice(8, -1)})`,
  );
}

async function startRecogniser(bytes: ArrayBuffer): Promise<SpeechConfirmer> {
  for (let attempt = 1; ; attempt++) {
    console.info(`[zuruf] Spracherkennung startet, Versuch ${attempt}`);
    try {
      return await SpeechConfirmer.load(bytes);
    } catch (error) {
      if (attempt === START_ATTEMPTS) throw error;
      console.warn(`[zuruf] ${describeError(error)} — neuer Versuch`);
    }
  }
}

/**
 * Checks with an offline speech recogniser whether a recording contains the wake word. Call `dispose` when it is no
 * longer needed.
 */
export class SpeechConfirmer {
  readonly #model: SpeechModel;
  readonly #end: () => void;

  /** `end` is called by `dispose` and releases the model. */
  constructor(model: SpeechModel, end: () => void) {
    this.#model = model;
    this.#end = end;
  }

  /** Starts a recogniser in its own worker, from a gzip archive. Releases everything again when that fails. */
  static async load(bytes: ArrayBuffer, timeoutMs = 20_000): Promise<SpeechConfirmer> {
    const { Model } = await import('vosk-browser');
    await removeStoredModels();
    const url = URL.createObjectURL(new Blob([bytes], { type: 'application/gzip' }));
    const model = new Model(url, -1);
    // The library's `terminate` doesn't end the worker when no model was loaded, so end the worker directly.
    const { worker } = model as unknown as { worker: Worker };
    const end = () => {
      worker.terminate();
      URL.revokeObjectURL(url);
    };
    const loaded = new Promise<void>((resolve, reject) => {
      model.on('load', (message) => {
        if ('result' in message && message.result) resolve();
        else reject(new Error('Modell ließ sich nicht laden'));
      });
      model.on('error', (message) =>
        reject(new Error(('error' in message && message.error) || 'Fehler im Worker')),
      );
      worker.addEventListener('error', (event) => {
        // After an unreadable archive the library throws a second error, which must not be reported again.
        event.preventDefault();
        reject(new Error(event.message || 'Fehler im Worker'));
      });
    });
    try {
      await withTimeout(loaded, timeoutMs, 'Worker starten');
    } catch (error) {
      end();
      throw error;
    }
    return new SpeechConfirmer(model, end);
  }

  /** Whether "hey norv" was said. False also when the recogniser takes too long. */
  async confirm(samples: Float32Array, timeoutMs = 2000): Promise<boolean> {
    const recogniser = new this.#model.KaldiRecognizer(WAKE_SAMPLE_RATE, GRAMMAR);
    let limit: ReturnType<typeof setTimeout> | undefined;
    let lastResult: ReturnType<typeof setTimeout> | undefined;
    try {
      return await new Promise((resolve) => {
        const words: string[] = [];
        limit = setTimeout(() => resolve(false), timeoutMs);
        recogniser.setWords(true);
        recogniser.on('result', (message) => {
          const result = 'result' in message ? message.result : undefined;
          if (result && 'result' in result) words.push(...result.result.map(({ word }) => word));
          if (words.some((word, index) => word === 'hey' && words[index + 1] === 'norv')) resolve(true);
          clearTimeout(lastResult);
          lastResult = setTimeout(() => resolve(false), NEXT_RESULT_MS);
        });
        recogniser.acceptWaveformFloat(samples, WAKE_SAMPLE_RATE);
        recogniser.retrieveFinalResult();
      });
    } finally {
      clearTimeout(limit);
      clearTimeout(lastResult);
      try {
        recogniser.remove();
      } catch {
        // Ignored: the worker has ended, and with it the recogniser.
      }
    }
  }

  dispose(): void {
    this.#end();
  }
}

/**
 * Deletes the models that the library has stored. The library stores one per load and never reuses it, but reads all
 * of them into memory. Only the content is deleted, because the database itself can't be removed while another window
 * uses a recogniser.
 */
function removeStoredModels(): Promise<void> {
  return new Promise((resolve) => {
    const request = indexedDB.open(MODEL_DATABASE);
    // The database doesn't exist yet. Abort, because the library must create it itself.
    request.onupgradeneeded = () => request.transaction?.abort();
    request.onerror = () => resolve();
    request.onsuccess = () => {
      const database = request.result;
      const end = () => {
        database.close();
        resolve();
      };
      if (!database.objectStoreNames.contains(MODEL_STORE)) return end();
      const clearing = database.transaction(MODEL_STORE, 'readwrite');
      clearing.objectStore(MODEL_STORE).clear();
      clearing.oncomplete = end;
      clearing.onabort = end;
    };
  });
}
