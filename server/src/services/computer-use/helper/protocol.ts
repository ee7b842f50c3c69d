/** The messages between the bridge and the native helper. Each is a JSON object whose field `t` contains its type. */

import type { HelperControl } from '@norv/shared/computer-use/settings';

/**
 * The commands that the daemon sends for one run: the agent waits for its person, it continues, or the run has ended.
 */
export type HelperRunControl = 'wait' | 'go' | 'end';

export type HelperCommand = HelperControl | HelperRunControl;

export type NodeToHelperMessage =
  | { t: 'call'; id: string; tool: string; args: Record<string, unknown> }
  | { t: 'control'; action: HelperCommand; run?: string };

/** The result of a call as the helper sent it. Pass the record through `safeHelperAnswer` before using it. */
export interface HelperResult {
  content: unknown[];
  isError?: unknown;
  approval?: unknown;
  request?: unknown;
  foreground?: string;
  /** Set if the helper no longer has the image of the agent's figure. */
  avatarMissing?: true;
}
