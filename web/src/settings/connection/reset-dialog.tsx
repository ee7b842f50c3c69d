/*
 * Asks for a typed confirmation, has the desktop app delete the local installation and then shows
 * the outcome. One component renders both stages: the form while `result` is null, afterwards the
 * outcome with a button that leads on. Both calls to the desktop app go through `run`, which sets
 * the busy flag and the error text for them. The settings page is locked while a call runs and as
 * long as a result is shown, until `restart` has succeeded.
 */
import type { DataInfo, DataResult } from '@norv/shared/installation/desktop-bridge';
import { useState } from 'react';
import { bridgeErrorText } from '../../client/desktop.ts';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { ErrorNote } from '../../widgets/page.tsx';
import { DataNotices, DataProgress, useDataNotices } from './data-messages.tsx';
import { DataActionResult } from './data-result.tsx';
import { thisMachineName } from './machine-texts.ts';
import { useLockedSettings } from './use-locked-settings.ts';

/**
 * Must stay in lower case, because the typed text is lowered before the comparison. The label of
 * the field spells the same word and has to change with it.
 */
const CONFIRMATION = 'zurücksetzen';

/**
 * The dialog that deletes the local installation, after the person has typed a word to confirm. The daemon stops
 * during the reset, so the dialog and its result must work without it.
 */
export function ResetDialog({ info, onClose }: { info: DataInfo; onClose: () => void }) {
  const [typed, setTyped] = useState('');
  const [forgetServers, setForgetServers] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Null until a reset has returned its result. Once it is set, the form is no longer rendered, so
  // this dialog can't start a second reset.
  const [result, setResult] = useState<DataResult | null>(null);
  // `setResult` runs before `run` clears the busy flag, so one of the two conditions holds
  // throughout and the lock has no gap between the reset and its result.
  const leaveSettings = useLockedSettings(isBusy || result !== null);
  const notices = useDataNotices();
  const machine = thisMachineName(info.platform);
  // Spaces at the ends and capitals don't matter: " Zurücksetzen " becomes "zurücksetzen" and
  // enables the button.
  const isConfirmed = typed.trim().toLowerCase() === CONFIRMATION;

  /** Runs a call of the desktop app and keeps its error in the dialog. */
  async function run(call: () => Promise<void>): Promise<void> {
    setIsBusy(true);
    setError(null);
    try {
      await call();
    } catch (failure) {
      // The error ends here and isn't thrown again, so the buttons can ignore the promise. After a
      // failure the same stage stays on screen and can be tried again.
      setError(bridgeErrorText(failure));
    }
    setIsBusy(false);
  }

  const reset = () =>
    run(async () => setResult((await desktopBridge()?.resetLocal?.({ forgetServers })) ?? null));
  const restart = () =>
    run(async () => {
      // The order matters: if this call fails, `leaveSettings` is skipped, and the dialog stays
      // open with the result and the error.
      await desktopBridge()?.switchConnection?.();
      leaveSettings();
    });

  if (result) {
    return (
      <Dialog
        open
        locked
        title="Zurückgesetzt"
        description="Die lokale Installation ist gelöscht. Als Nächstes kannst du neu anfangen oder dich mit einem Server verbinden."
        footer={
          <Button variant="primary" busy={isBusy} onClick={() => void restart()}>
            Weiter zum Start
          </Button>
        }
      >
        <div className="grid gap-4">
          <DataActionResult
            result={result}
            caption="Das Archiv enthält den Master-Key — wie ein Passwort behandeln. Wiederherstellen: norvd import <datei>."
            platform={info.platform}
          />
          <DataNotices notices={notices} />
          <ErrorNote text={error} />
        </div>
      </Dialog>
    );
  }
  return (
    <Dialog
      open
      locked={isBusy}
      onOpenChange={(open) => open || onClose()}
      title="Norvd zurücksetzen?"
      description={`Norvd auf ${machine} wird angehalten, als Archiv mit Master-Key gesichert und dann gelöscht — samt Dienst und Agent-Containern. Frühere Backups und Stände werden neben das Archiv gelegt.`}
      footer={
        <>
          <Button disabled={isBusy} onClick={onClose}>
            Abbrechen
          </Button>
          <Button variant="danger" busy={isBusy} disabled={!isConfirmed} onClick={() => void reset()}>
            Zurücksetzen
          </Button>
        </>
      }
    >
      <div className="grid gap-4">
        <Field label="Zum Bestätigen „zurücksetzen“ eintippen">
          <Input
            placeholder={CONFIRMATION}
            autoComplete="off"
            spellCheck={false}
            disabled={isBusy}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
        <Checkbox checked={forgetServers} onChange={setForgetServers} disabled={isBusy}>
          Auch gespeicherte Serververbindungen vergessen
          {info.serverProfiles > 0 && ` (${info.serverProfiles})`}
        </Checkbox>
        {isBusy && <DataProgress waitingText="Bitte im Dialog der App bestätigen…" />}
        <DataNotices notices={notices} />
        <ErrorNote text={error} />
      </div>
    </Dialog>
  );
}
