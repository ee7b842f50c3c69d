/*
 * Maps the memory calls of the client to HTTP routes: a person's own memory text and facts,
 * import, splitting, upkeep, search and single facts. Each function only picks a method and a
 * route and passes its arguments on to the helpers from `requests.ts`, so nothing is cached or
 * checked here. The route strings are typed literals, so a changed path has to match the shared
 * contract.
 */
import type { FactQuery, MemoryQuery, MemorySettings, NewFact } from '@norv/shared/api/memory';
import type { MemoryImportFact } from '@norv/shared/records/memory';
import { get, post, put, remove } from './requests.ts';

export const memory = {
  myMemory: () => get('/api/me/memory'),
  saveMyMemory: (text: string, read?: string) => put('/api/me/memory', { text, read }),
  myFacts: () => get('/api/me/facts'),
  extractMemoryImport: (text: string) => post('/api/memory/import/extract', { text }),
  applyMemoryImport: (facts: MemoryImportFact[]) => post('/api/memory/import/apply', { facts }),
  memorySplit: () => get('/api/memory/split'),
  // Has the same path as `memorySplit`. Only the method tells reading the split from applying it.
  applyMemorySplit: (shared: string[]) => post('/api/memory/split', { shared }),
  memoryStatus: () => get('/api/memory/status'),
  configureMemory: (changes: MemorySettings) => put('/api/memory/settings', changes),
  rebuildMemory: () => post('/api/memory/rebuild'),
  retryDeadMemory: () => post('/api/memory/retry-dead'),
  generateMemoryGoldset: (overwrite: boolean) => post('/api/memory/goldset/generate', { overwrite }),
  measureMemory: () => post('/api/memory/measure'),
  searchMemory: (query: MemoryQuery) => get('/api/memory/search', query),
  facts: (query: FactQuery) => get('/api/memory/facts', query),
  fact: (id: string) => get('/api/memory/facts/:id', { id }),
  createFact: (fact: NewFact) => post('/api/memory/facts', fact),
  // The first object fills `:id` in the path, the second is the body.
  markFactWrong: (id: string, text?: string) => post('/api/memory/facts/:id/mark-wrong', { id }, { text }),
  writeFactToMemory: (id: string) => post('/api/memory/facts/:id/memory', { id }),
  forgetFact: (id: string) => remove('/api/memory/facts/:id', { id }),
  forgetChunk: (id: string) => remove('/api/memory/chunks/:id', { id }),
  learned: (id: string) => get('/api/agents/:id/learned', { id }),
};
