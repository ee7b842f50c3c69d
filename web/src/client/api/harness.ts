/*
 * Reads the state of the harnesses, sets their order, and signs them in or out, by the sign-in
 * flow, an API key or a Claude token.
 */
import type { HarnessOrderSettings } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { get, post, put, remove } from './requests.ts';

export const harness = {
  // `fresh` is sent as the query field `new`, and is false unless the caller asks for it.
  harness: (fresh = false) => get('/api/harness', { new: fresh }),
  harnessOrder: () => get('/api/harness/order'),
  // Takes a partial object, so one setting can be changed without sending the others.
  setHarnessOrder: (changes: Partial<HarnessOrderSettings>) => put('/api/harness/order', changes),
  signInHarness: (h: Harness) => post('/api/harness/:h/sign-in', { h }),
  cancelHarnessSignIn: (h: Harness) => remove('/api/harness/:h/sign-in', { h }),
  signOutHarness: (h: Harness) => post('/api/harness/:h/sign-out', { h }),
  retryHarness: (h: Harness) => post('/api/harness/:h/retry', { h }),
  harnessApiKey: (h: Harness, key: string) => put('/api/harness/:h/api-key', { h }, { key }),
  claudeToken: (token: string) => post('/api/setup/claude-token', { token }),
  removeClaudeToken: () => remove('/api/setup/claude-token'),
};
