/** The owner's settings of the memory, in the key-value table. */

import { fields, isRecord, parseJson } from '@norv/shared/json';
import type { MemoryWeights } from '@norv/shared/records/memory';
import { HttpError } from '#base/http-error.ts';
import type { Memory } from './index.ts';
import type { MemoryEngine } from './types.ts';

const MODEL_KEY = 'memory:model';
const WEIGHTS_KEY = 'memory:weights';
const HARVEST_KEY = 'memory:harvest';

export const DEFAULT_WEIGHTS: MemoryWeights = {
  vector: 1,
  keyword: 1,
  substring: 1,
  substringOnlyFallback: false,
};

const WEIGHT_MAX = 2;

export interface MemorySettings {
  model?: string;
  harvest?: boolean;
  /** The unchecked value from the request. Null restores the default weights. */
  weights?: unknown;
}

/** Stores the given settings one after another. If one is refused, those before it are stored nevertheless. */
export function configure(engine: MemoryEngine, memory: Memory, settings: MemorySettings): void {
  const { store } = engine;
  const { model, harvest, weights } = settings;
  if (harvest !== undefined) store.writeSetting(HARVEST_KEY, harvest ? 'on' : 'off');
  if (weights !== undefined) {
    const checked = weights === null ? DEFAULT_WEIGHTS : readWeights(weights);
    if (!checked) {
      throw new HttpError(400, 'Ungültige Gewichte (vektor/stichwort/teilwort zwischen 0 und 2)');
    }
    store.writeSetting(WEIGHTS_KEY, JSON.stringify(checked));
    store.audit('human', 'memory.weights', null, checked);
  }
  if (model !== undefined) {
    memory.vectors.assertChoice(model);
    store.writeSetting(MODEL_KEY, model);
    store.audit('human', 'memory.model', null, { choice: model });
    memory.vectors.choose(model);
  }
  memory.changed();
}

export function storedWeights({ store }: MemoryEngine): MemoryWeights {
  return readWeights(parseJson(store.readSetting(WEIGHTS_KEY)?.value)) ?? DEFAULT_WEIGHTS;
}

export function storedChoice({ store }: MemoryEngine): string {
  return store.readSetting(MODEL_KEY)?.value ?? 'auto';
}

/** Whether facts are taken from conversations. The default is on, except with the mock runtime. */
export function harvestOn({ store, runtime }: MemoryEngine, byDefault: boolean | undefined): boolean {
  const value = store.readSetting(HARVEST_KEY)?.value;
  if (value === 'on' || value === 'off') return value === 'on';
  return byDefault ?? runtime.name !== 'mock';
}

function readWeights(value: unknown): MemoryWeights | null {
  if (!isRecord(value)) return null;
  const { vector, keyword, substring, substringOnlyFallback } = fields(value);
  if (!isWeight(vector) || !isWeight(keyword) || !isWeight(substring)) return null;
  return { vector, keyword, substring, substringOnlyFallback: Boolean(substringOnlyFallback) };
}

function isWeight(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= WEIGHT_MAX;
}
