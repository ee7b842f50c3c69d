import type { HarnessOrderSettings, HarnessOrderState, HarnessStatus } from '../harness.ts';
import type { RuntimeStatus } from '../records/state.ts';

/** The logins of the harnesses, and the order in which agents use them. */
export interface HarnessRoutes {
  'GET /api/setup/claude': { answer: RuntimeStatus };
  'POST /api/setup/claude-token': { body: { token: string }; answer: RuntimeStatus };
  'DELETE /api/setup/claude-token': { answer: RuntimeStatus };
  /** Tests the login with a short real run. `message` is the model's answer or the reason of the failure. */
  'POST /api/setup/claude-check': { answer: { ok: boolean; message: string } };

  /**
   * The state of all harnesses. `new` makes the daemon check again instead of returning its cached state. Members get
   * no `signIn`.
   */
  'GET /api/harness': { query: { new?: boolean }; answer: HarnessStatus[] };
  'GET /api/harness/order': { answer: HarnessOrderState };
  'PUT /api/harness/order': { body: Partial<HarnessOrderSettings>; answer: HarnessOrderState };
  /** Makes the harness available again that was marked as having used up its allowance. */
  'POST /api/harness/:h/retry': { answer: HarnessOrderState };
  'POST /api/harness/:h/sign-in': { answer: HarnessStatus };
  'DELETE /api/harness/:h/sign-in': { answer: HarnessStatus[] };
  /** An empty key removes the stored one. */
  'PUT /api/harness/:h/api-key': { body: { key: string }; answer: HarnessStatus[] };
  /** Removes the login and the API key. The answer shows what is left if a step failed. */
  'POST /api/harness/:h/sign-out': { answer: HarnessStatus[] };
}
