/*
 * Leads through pairing with a server, choosing what happens to the local data, and the final
 * change to that server. All progress lives in one Move that moveReducer advances, and move.step
 * selects which of the three dialogs is rendered. The calls to the desktop app follow one path:
 * run dispatches a beginning, awaits the bridge and dispatches the outcome or the error. The
 * server from pairing is needed by each later call, and leaving early gives it back through
 * undoPairing if pairingToUndo still allows that.
 */
import type { DataInfo, MigrationOption } from '@norv/shared/installation/desktop-bridge';
import { type ReactNode, useReducer } from 'react';
import { bridgeErrorText } from '../../client/desktop.ts';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { ErrorNote } from '../../widgets/page.tsx';
import { DataNotices, DataProgress, useDataNotices } from './data-messages.tsx';
import { DataActionResult } from './data-result.tsx';
import { thisMachineName } from './machine-texts.ts';
import { MoveChoice } from './move-choice.tsx';
import {
  canRun,
  type Move,
  type MoveAction,
  moveOption,
  moveReducer,
  NEW_MOVE,
  pairingToUndo,
} from './move-steps.ts';
import { useLockedSettings } from './use-locked-settings.ts';

/**
 * The submit button sits in the footer, outside the form. This id connects the two.
 */
const PAIR_FORM = 'move-pairing';

/**
 * As a Record over MigrationOption, this stops compiling when an option has no label.
 */
const RUN_LABELS: Record<MigrationOption, string> = {
  keep: 'Weiter',
  fresh: 'Archivieren und löschen',
  move: 'Daten umziehen',
};

/**
 * The dialog for moving from the local installation to a server. The desktop app does the work and may stop the
 * daemon, so this dialog must work without the daemon.
 */
export function MoveToServerDialog({ info, onClose }: { info: DataInfo; onClose: () => void }) {
  const [move, dispatch] = useReducer(moveReducer, NEW_MOVE);
  const notices = useDataNotices();
  const isDone = move.step === 'done';
  // Settings are locked while the app works and also after the end, when the only way on is the
  // button that opens the server.
  const leaveSettings = useLockedSettings(move.isBusy || isDone);
  const edit = (changes: Extract<MoveAction, { type: 'edit' }>['changes']) =>
    dispatch({ type: 'edit', changes });

  /** Runs a call of the desktop app and shows its error in the dialog. */
  async function run(begin: MoveAction, call: () => Promise<MoveAction | undefined>): Promise<void> {
    dispatch(begin);
    try {
      const outcome = await call();
      if (outcome) dispatch(outcome);
    } catch (failure) {
      // The error goes into the move, not into a toast, so it stays in the open dialog beside the
      // notices.
      dispatch({ type: 'failed', error: bridgeErrorText(failure) });
    }
  }

  const pair = () =>
    run({ type: 'pairing' }, async () => {
      // Spaces around pasted text are removed here, while the inputs keep what was typed. An empty
      // address is passed on as an empty string.
      const server = await desktopBridge()?.migrationPair?.(move.invitation.trim(), move.address.trim());
      return server && { type: 'paired', server };
    });

  const runOption = () =>
    run({ type: 'running' }, async () => {
      const { server, code, isReplaceConfirmed: confirmReplace } = move;
      // A code of only spaces counts as no code and becomes null. The input " ABC123 " is sent as
      // "ABC123".
      const options = { code: code.trim() || null, confirmReplace };
      const result = server && (await desktopBridge()?.migrationRun?.(server.id, moveOption(move), options));
      return result ? { type: 'done', result } : undefined;
    });

  const openServer = async () => {
    try {
      // leaveSettings runs only after the app has opened the server. If that fails, the dialog
      // stays with the error and the button can be pressed again.
      if (move.server) await desktopBridge()?.migrationOpen?.(move.server.id);
      leaveSettings();
    } catch (failure) {
      dispatch({ type: 'failed', error: bridgeErrorText(failure) });
    }
  };

  async function check(): Promise<void> {
    // The stored check is kept for the life of the dialog, so switching the data on again after an
    // answer sends no second request.
    if (!move.server || move.check) return;
    try {
      const answer = await desktopBridge()?.migrationCheck?.(move.server.id);
      if (answer) dispatch({ type: 'checked', check: answer });
    } catch (failure) {
      // A failed check is stored as a terminal move without commands. This ends the spinner in
      // MoveChoice and shows the error as the reason, and canRun refuses to move data with such a
      // check.
      dispatch({ type: 'checked', check: { mode: 'cli', reason: bridgeErrorText(failure), cli: [] } });
    }
  }

  function cancel(): void {
    // Cancelling while the app works would undo a pairing that the running call still uses.
    if (move.isBusy) return;
    const server = pairingToUndo(move);
    // Not awaited, so the dialog closes at once even if the server is slow to answer.
    if (server) void undoPairing(server.id);
    onClose();
  }

  const messages = (
    <>
      <DataNotices notices={notices} />
      <ErrorNote text={move.error} />
    </>
  );
  const frame = {
    open: true,
    locked: move.isBusy || isDone,
    // A request to close goes through cancel, so it also undoes the pairing. A request to open
    // does nothing, as open is fixed to true.
    onOpenChange: (open: boolean) => open || cancel(),
  };
  const cancelButton = (
    <Button disabled={move.isBusy} onClick={cancel}>
      Abbrechen
    </Button>
  );

  if (move.step === 'pair') {
    return (
      <Dialog
        {...frame}
        title="Auf einen Server umziehen"
        description="Schritt 1 von 2: Server koppeln — mit dem Einladungscode aus der Einrichtung oder aus „Geräte“ auf einem schon verbundenen Gerät."
        footer={
          <>
            {cancelButton}
            <Button
              variant="primary"
              type="submit"
              form={PAIR_FORM}
              busy={move.isBusy}
              disabled={!move.invitation.trim()}
            >
              Koppeln
            </Button>
          </>
        }
      >
        <PairStep move={move} onEdit={edit} onSubmit={() => void pair()}>
          {messages}
        </PairStep>
      </Dialog>
    );
  }
  if (move.step === 'choose') {
    // The effective option sets the label and colour of the button, and runOption derives it again
    // from the same move, so the button names what will run.
    const option = moveOption(move);
    return (
      <Dialog
        {...frame}
        title="Auf einen Server umziehen"
        description={`Schritt 2 von 2: Verbunden mit ${move.server?.name}. Was passiert mit Norvd auf ${thisMachineName(info.platform)}?`}
        footer={
          <>
            {cancelButton}
            <Button
              variant={option === 'fresh' ? 'danger' : 'primary'}
              busy={move.isBusy}
              disabled={!move.isBusy && !canRun(move)}
              onClick={() => void runOption()}
            >
              {RUN_LABELS[option]}
            </Button>
          </>
        }
      >
        <div className="grid gap-4">
          <MoveChoice move={move} info={info} onEdit={edit} onCheck={() => void check()} />
          {move.isBusy && <DataProgress waitingText="Bitte im Dialog der App bestätigen…" />}
          {messages}
        </div>
      </Dialog>
    );
  }
  // Reached for the step 'done'. This dialog has no cancel button, because the move can't be taken
  // back from here.
  return (
    <Dialog
      {...frame}
      title="Umzug fertig"
      description={`Die App wechselt jetzt zu ${move.server?.name}.`}
      footer={
        <Button variant="primary" onClick={() => void openServer()}>
          Zum Server wechseln
        </Button>
      }
    >
      <div className="grid gap-4">
        {move.result && (
          <DataActionResult
            result={move.result}
            caption={
              move.takesData
                ? 'Der bisherige Stand liegt hier:'
                : 'Archiv der lokalen Installation (mit Master-Key — wie ein Passwort behandeln):'
            }
            platform={info.platform}
          />
        )}
        {messages}
      </div>
    </Dialog>
  );
}

/**
 * Cancels the pairing with the server. The dialog is closed by then, so only problems that the person must know about
 * are shown, as a notice.
 */
async function undoPairing(profileId: string): Promise<void> {
  // A rejected call becomes null and shows nothing. A blocked cancellation shows its reason, any
  // other answer only its warning, if it has one.
  const answer = await desktopBridge()
    ?.migrationCancel?.(profileId)
    .catch(() => null);
  if (answer?.status === 'blocked') toast(answer.reason);
  else if (answer?.warning) toast.error(answer.warning);
}

interface PairStepProps {
  move: Move;
  onEdit: (changes: { address?: string; invitation?: string }) => void;
  onSubmit: () => void;
  children: ReactNode;
}

function PairStep({ move, onEdit, onSubmit, children }: PairStepProps) {
  // Codes and addresses must arrive as typed, so the browser's completion, capitals and spelling
  // help are off for both inputs.
  const plain = { autoComplete: 'off', autoCapitalize: 'none', spellCheck: false, disabled: move.isBusy };
  return (
    <form
      id={PAIR_FORM}
      className="grid gap-4"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page.
        event.preventDefault();
        // Repeats the conditions of the button, since a form can also be submitted with Enter.
        if (move.invitation.trim() && !move.isBusy) onSubmit();
      }}
    >
      <Field label="Adresse des Servers">
        <Input
          {...plain}
          placeholder="z. B. norv.example.com"
          value={move.address}
          onChange={(event) => onEdit({ address: event.target.value })}
        />
      </Field>
      <Field label="Einladungscode oder norv://-Link">
        <Input
          {...plain}
          code
          placeholder="z. B. K7QF-2MXA-9TBD"
          value={move.invitation}
          onChange={(event) => onEdit({ invitation: event.target.value })}
        />
      </Field>
      {move.isBusy && <DataProgress waitingText="Verbinde…" />}
      {children}
    </form>
  );
}
