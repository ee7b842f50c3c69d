import { type CallEvent, type CallProgress, NEW_CALL, nextProgress } from '../screen/call-state.ts';

export interface Notice {
  text: string;
  isError: boolean;
}

interface OpenApproval {
  messageId: string;
  title: string;
  /** This can only be approved in the main window, where the card shows the full text. */
  appOnly: boolean;
}

export interface QuickCallState {
  progress: CallProgress;
  notice: Notice | null;
  /** All approvals of this call, including decided ones. */
  approvals: readonly OpenApproval[];
  /** Turns that the person typed. Their answers come as text without sound. */
  typedTurns: ReadonlySet<number>;
  /** Number of typed texts that the daemon has not confirmed yet. */
  typedPending: number;
  /** The person has said or typed something since this call connected. */
  hasExchanged: boolean;
}

export const NEW_QUICK_CALL: QuickCallState = {
  progress: NEW_CALL,
  notice: null,
  approvals: [],
  typedTurns: new Set(),
  typedPending: 0,
  hasExchanged: false,
};

export type QuickCallEvent =
  | CallEvent
  | { type: 'typed' }
  | { type: 'notice'; notice: Notice | null }
  | { type: 'closed'; notice: Notice };

/** Returns the state after an event. */
export function nextQuickCall(call: QuickCallState, event: QuickCallEvent): QuickCallState {
  switch (event.type) {
    case 'typed':
      return { ...call, typedPending: call.typedPending + 1 };
    case 'notice':
      return { ...call, notice: event.notice };
    case 'closed': {
      const progress = { ...call.progress, state: 'idle' as const, partial: '' };
      return { ...call, progress, notice: event.notice, typedPending: 0, hasExchanged: false };
    }
    default:
      return { ...call, ...changesOf(call, event), progress: nextProgress(call.progress, event) };
  }
}

function changesOf(call: QuickCallState, event: CallEvent): Partial<QuickCallState> {
  switch (event.type) {
    case 'ready':
      return event.hint ? { notice: { text: event.hint, isError: false } } : {};
    case 'hint':
    case 'error':
      return { notice: { text: event.message, isError: event.type === 'error' } };
    case 'text': {
      if (event.role === 'agent') return {};
      const isKnown = call.progress.lines.some(({ role, turn }) => role === 'human' && turn === event.turn);
      if (isKnown || call.typedPending === 0) return { hasExchanged: true };
      return {
        hasExchanged: true,
        typedPending: call.typedPending - 1,
        typedTurns: new Set(call.typedTurns).add(event.turn),
      };
    }
    case 'approval': {
      const { messageId, title, appOnly = false } = event;
      const isKnown = call.approvals.some((approval) => approval.messageId === messageId);
      return isKnown ? {} : { approvals: [...call.approvals, { messageId, title, appOnly }] };
    }
    default:
      return {};
  }
}
