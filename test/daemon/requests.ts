/** Requests that tests send to prepare their data. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { expect } from 'vitest';
import type { Caller } from './start.ts';

export interface HiredAgent {
  agent: Agent;
  /** The owner's chat with the agent. */
  chat: Chat;
}

/** Sends a request, expects status 200, and returns the body. */
export async function ok<T>(caller: Caller, method: string, path: string, body?: unknown): Promise<T> {
  const answer = await caller.api<T>(method, path, body);
  expect(answer, `${method} ${path}`).toMatchObject({ status: 200 });
  return answer.body;
}

/** Creates an agent. Without other values, it has the default level. */
export function hire(caller: Caller, name: string, values: Partial<Agent> = {}): Promise<HiredAgent> {
  return ok(caller, 'POST', '/api/agents', { name, role: 'Hilft', ...values });
}
