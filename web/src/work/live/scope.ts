import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveAppSourceState, LivePushRuleState, LiveTriggerState } from '@norv/shared/records/live';
import { createContext, use } from 'react';

/**
 * The dialogs of a live page. They are rendered outside the data menu, whose content unmounts when it closes.
 * `trigger` and `push` edit the given rule, or create a new one when it is null.
 */
export type LiveDialog =
  | { kind: 'trigger'; editing: LiveTriggerState | null }
  | { kind: 'delete-trigger'; trigger: LiveTriggerState }
  | { kind: 'push'; editing: LivePushRuleState | null }
  | { kind: 'source'; name: string; source: LiveAppSourceState }
  | { kind: 'links' };

/** The values that the menu and the dialogs of one live page share. */
export interface LiveScope {
  artifact: Artifact;
  /** The person may create, change and approve the rules of this page. */
  canManage: boolean;
  maintainerName: string | undefined;
  /** Closes the menu and opens the dialog. */
  openDialog: (dialog: LiveDialog) => void;
}

export const LiveScopeContext = createContext<LiveScope | null>(null);

export function useLiveScope(): LiveScope {
  const scope = use(LiveScopeContext);
  if (!scope) throw new Error('This view stands outside of a live artifact viewer');
  return scope;
}
