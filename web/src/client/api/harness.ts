import type { HarnessOrderSettings, HarnessOrderState, HarnessStatus } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import type { RuntimeStatus } from '@norv/shared/records/state';
import { get, post, put, remove } from './untyped-requests.ts';

export const harness = {
  /** Returns the state of all harnesses. `fresh` makes the daemon check again instead of returning its cached state. */
  harness: (fresh = false) => get<HarnessStatus[]>(`/api/harness${fresh ? '?new=1' : ''}`),
  harnessOrder: () => get<HarnessOrderState>('/api/harness/order'),
  setHarnessOrder: (changes: Partial<HarnessOrderSettings>) =>
    put<HarnessOrderState>('/api/harness/order', changes),
  signInHarness: (id: Harness) => post<HarnessStatus>(`/api/harness/${id}/sign-in`),
  cancelHarnessSignIn: (id: Harness) => remove<HarnessStatus[]>(`/api/harness/${id}/sign-in`),
  signOutHarness: (id: Harness) => post<HarnessStatus[]>(`/api/harness/${id}/sign-out`),
  /** Makes the harness available again that was marked as having used up its allowance. */
  retryHarness: (id: Harness) => post<HarnessOrderState>(`/api/harness/${id}/retry`),
  /** An empty key removes the stored one. */
  harnessApiKey: (id: Harness, key: string) => put<HarnessStatus[]>(`/api/harness/${id}/api-key`, { key }),
  claudeToken: (token: string) => post<RuntimeStatus>('/api/setup/claude-token', { token }),
  removeClaudeToken: () => remove<RuntimeStatus>('/api/setup/claude-token'),
};
