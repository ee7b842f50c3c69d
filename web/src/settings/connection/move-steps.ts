import type {
  DataResult,
  MigrationCheck,
  MigrationOption,
  PairedServer,
} from '@norv/shared/installation/desktop-bridge';

/**
 * The state of a move to a server: first the pairing, then the choice of what happens to the local data, then the
 * result. The dialog renders this state and calls the desktop app. All changes are cases of `moveReducer`.
 */
export interface Move {
  step: 'pair' | 'choose' | 'done';
  address: string;
  invitation: string;
  server: PairedServer | null;
  /** The data moves to the server. */
  takesData: boolean;
  /** The choice for the local data if it isn't moved: keep or delete it. */
  option: Exclude<MigrationOption, 'move'>;
  /** The server's answer whether it can receive the data. Null until it was asked. */
  check: MigrationCheck | null;
  code: string;
  isReplaceConfirmed: boolean;
  isBusy: boolean;
  error: string | null;
  result: DataResult | null;
  /** The move of the data has begun. The pairing is then kept, even if the move fails. */
  isMoveStarted: boolean;
}

export const NEW_MOVE: Move = {
  step: 'pair',
  address: '',
  invitation: '',
  server: null,
  takesData: false,
  option: 'keep',
  check: null,
  code: '',
  isReplaceConfirmed: false,
  isBusy: false,
  error: null,
  result: null,
  isMoveStarted: false,
};

export type MoveAction =
  | {
      type: 'edit';
      changes: Partial<
        Pick<Move, 'address' | 'invitation' | 'takesData' | 'option' | 'code' | 'isReplaceConfirmed'>
      >;
    }
  | { type: 'pairing' }
  | { type: 'paired'; server: PairedServer }
  | { type: 'checked'; check: MigrationCheck }
  | { type: 'running' }
  | { type: 'done'; result: DataResult }
  | { type: 'failed'; error: string };

export function moveReducer(move: Move, action: MoveAction): Move {
  switch (action.type) {
    case 'edit':
      return { ...move, ...action.changes };
    case 'pairing':
      return { ...move, isBusy: true, error: null };
    case 'paired':
      return { ...move, isBusy: false, step: 'choose', server: action.server };
    case 'checked':
      return { ...move, check: action.check };
    case 'running':
      return { ...move, isBusy: true, error: null, isMoveStarted: move.isMoveStarted || move.takesData };
    case 'done':
      return { ...move, isBusy: false, step: 'done', result: action.result };
    case 'failed':
      return { ...move, isBusy: false, error: action.error };
  }
}

export function moveOption({ takesData, option }: Move): MigrationOption {
  return takesData ? 'move' : option;
}

const CODE_MIN_LENGTH = 6;

/** Whether the chosen option can start. Data moves only if the server accepts it and all confirmations are given. */
export function canRun({ takesData, check, code, isReplaceConfirmed, isBusy }: Move): boolean {
  if (isBusy) return false;
  if (!takesData) return true;
  if (check?.mode !== 'upload' || check.blockers.length > 0) return false;
  if (check.needsCode && code.trim().length < CODE_MIN_LENGTH) return false;
  return check.empty || isReplaceConfirmed;
}

/** The server whose pairing must be undone if the person cancels now. */
export function pairingToUndo({ step, server, isMoveStarted }: Move): PairedServer | null {
  return step === 'done' || isMoveStarted ? null : server;
}
