/** The place of an unanswered request among those of all windows of this browser. */
export interface Turn {
  /** `queued`: a message that can't be sent yet, because it waits for its files or for the message before it. */
  kind: 'stop' | 'message' | 'queued' | 'approval' | 'other';
  /** The chat of a queued message, or of the card that is approved. */
  chatId?: string | undefined;
  /** When the person wanted it, in epoch milliseconds. */
  wanted: number;
  /** Whether an attempt is on its way. */
  isSent: boolean;
  /** Whether an attempt has failed. */
  isLate: boolean;
}

/**
 * Returns the requests that have to go before this one. They go in the order in which the person wanted them, except:
 * - A stop goes first, because it also applies to what was wanted before it.
 * - A message goes before the approvals that haven't been sent: the agent reads "Halt!" before it uses the approval.
 *   For a queued message, whose files may take long, only the approvals in its chat wait that were wanted before it.
 */
export function findEarlier(own: Turn, all: readonly Turn[]): Turn[] {
  const approvals = all.filter(({ kind, isSent }) => kind === 'approval' && !isSent);
  const beforeApprovals = Math.min(...approvals.map(({ wanted }) => wanted - 0.5));
  const orderOf = ({ kind, wanted }: Turn) => {
    if (kind === 'stop') return 0;
    return kind === 'message' ? Math.min(wanted, beforeApprovals) : wanted;
  };
  const isInChat = ({ chatId }: Turn) => own.chatId === undefined || own.chatId === chatId;
  return all.filter((one) => {
    if (one.kind === 'queued') return own.kind === 'approval' && one.wanted >= own.wanted && isInChat(one);
    if (one.kind === 'message' && own.kind === 'message') return one.wanted < own.wanted;
    return orderOf(one) < orderOf(own);
  });
}
