/*
 * Renders the second step of the move and holds no state itself: it reads the move from the
 * dialog, and reports edits through onEdit and the wish for a server check through onCheck. The
 * switch for taking the data along decides what follows. When it is off, a choice between keeping
 * and archiving the local installation appears. When it is on, a spinner stays until the check has
 * arrived, and then the mode of the check selects either terminal commands or the form for an
 * upload.
 */
import type { DataInfo, MigrationCheck } from '@norv/shared/installation/desktop-bridge';
import { counted } from '@norv/shared/text';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { RadioGroup } from '../../ui/controls/radio-group.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { Alert } from '../../ui/layout/card.tsx';
import { SwitchLine } from '../../widgets/forms/switch-line.tsx';
import { SettingsList } from '../../widgets/records/settings.tsx';
import { thisMachineName } from './machine-texts.ts';
import type { Move } from './move-steps.ts';

/**
 * The fields that a person can edit in this step. The components below also read the check and the
 * busy state, but can't change them through onEdit.
 */
type Changes = Partial<Pick<Move, 'takesData' | 'option' | 'code' | 'isReplaceConfirmed'>>;

export interface MoveChoiceProps {
  move: Move;
  info: DataInfo;
  onEdit: (changes: Changes) => void;
  /** Asks the server whether it can receive the data, unless it has already answered. */
  onCheck: () => void;
}

/**
 * Chooses what happens to the local installation: its data moves to the server, stays here, or is archived and
 * deleted.
 */
export function MoveChoice({ move, info, onEdit, onCheck }: MoveChoiceProps) {
  // A missing check means that the server hasn't answered yet. The dialog also stores a failed
  // request as a check, so the spinner below doesn't turn forever after an error.
  const { takesData, option, check, isBusy } = move;
  const machine = thisMachineName(info.platform);
  return (
    <>
      {desktopBridge()?.migrationCheck && (
        <SettingsList>
          <SwitchLine
            title="Daten mitnehmen"
            text="Chats, Agenten, Projekte und Tresor ziehen auf den Server. Laufende Aufträge werden angehalten und dort fortgesetzt. Hier wird Norvd danach nach ~/.norv-archive gelegt."
            label="Daten mitnehmen"
            checked={takesData}
            disabled={isBusy}
            onChange={(on) => {
              onEdit({ takesData: on });
              // Leaving the data here needs nothing from the server, so switching off sends no
              // request.
              if (on) onCheck();
            }}
          />
        </SettingsList>
      )}
      {!takesData && (
        <RadioGroup
          label={`Norvd auf ${machine}`}
          value={option}
          disabled={isBusy}
          onChange={(next) => onEdit({ option: next })}
          options={[
            {
              value: 'keep',
              label: 'Neu anfangen, lokal behalten',
              text: `Der Server startet leer. Norvd auf ${machine} bleibt unter „Verbindung“ erreichbar.`,
            },
            {
              value: 'fresh',
              label: 'Neu anfangen, lokal archivieren und löschen',
              text: `Der Server startet leer. Hier entsteht ein Archiv mit Master-Key unter ${info.archiveDir}, danach wird die lokale Installation gelöscht. Server-Verbindungen bleiben.`,
            },
          ]}
        />
      )}
      {takesData && !check && (
        <p role="status" className="flex items-center gap-2 text-ui text-text-2">
          <Spinner />
          Server wird geprüft…
        </p>
      )}
      {takesData && check?.mode === 'cli' && <TerminalMove check={check} />}
      {takesData && check?.mode === 'upload' && (
        <UploadCheck check={check} move={move} machine={machine} onEdit={onEdit} />
      )}
      <ExternalProjects machine={machine} />
    </>
  );
}

/**
 * The reason is shown in each case, the commands only if there are some. After a failed check the
 * dialog passes an empty cli, and only the error text remains.
 */
function TerminalMove({ check: { reason, cli } }: { check: Extract<MigrationCheck, { mode: 'cli' }> }) {
  return (
    <Alert tone="waiting">
      <p>{reason}</p>
      {cli.length > 0 && (
        <>
          <p className="mt-2">Im Terminal umziehen:</p>
          <pre className="mt-1 overflow-x-auto rounded-control bg-quiet p-2 font-mono text-label text-text select-all">
            {cli.join('\n')}
          </pre>
        </>
      )}
    </Alert>
  );
}

interface UploadCheckProps {
  /**
   * Extract picks the variant of the check with the mode 'upload', which has the versions, counts
   * and blockers. The caller must test the mode before it renders UploadCheck.
   */
  check: Extract<MigrationCheck, { mode: 'upload' }>;
  move: Move;
  machine: string;
  onEdit: (changes: Changes) => void;
}

/** The server's answer about receiving the data, with the input and confirmations that it requires. */
function UploadCheck({ check, move, machine, onEdit }: UploadCheckProps) {
  // One blocker is enough to hide the code field and the confirmation, because canRun then refuses
  // the move whatever is entered. Without blockers the two are independent: needsCode asks for the
  // code, and a server that isn't empty asks for the confirmation.
  const { serverVersion, localVersion, empty, counts, blockers, needsCode } = check;
  // The server may leave out counts. With { chats: 3 }, the text below is built from 0 agents, 3
  // chats and 0 projects. The counts are used only for this text, while empty alone decides
  // whether a confirmation is needed.
  const { agents = 0, chats = 0, projects = 0 } = counts;
  const state = empty
    ? 'Server ist leer'
    : `Server hat schon Daten (${counted(agents, 'Agent', 'Agenten')}, ${counted(chats, 'Chat', 'Chats')}, ${counted(projects, 'Projekt', 'Projekte')})`;
  return (
    <div className="grid gap-3 rounded-card border border-line p-3 text-ui">
      <p>
        Server Norvd {serverVersion} · dieser Rechner {localVersion} · {state}
      </p>
      {blockers.map((blocker) => (
        <p key={blocker} className="text-blocked">
          {blocker}
        </p>
      ))}
      {blockers.length === 0 && needsCode && (
        <Field
          label="Einmal-Code vom Server"
          hint={
            <>
              Auf dem Server erzeugen: <code className="font-mono">sudo norvd import --allow</code> (15
              Minuten gültig, einmal).
            </>
          }
        >
          <Input
            code
            placeholder="XXXX-XXXX-XXXX"
            autoComplete="off"
            spellCheck={false}
            disabled={move.isBusy}
            value={move.code}
            onChange={(event) => onEdit({ code: event.target.value })}
          />
        </Field>
      )}
      {blockers.length === 0 && !empty && (
        <Checkbox
          checked={move.isReplaceConfirmed}
          disabled={move.isBusy}
          onChange={(on) => onEdit({ isReplaceConfirmed: on })}
        >
          Der Server-Stand wird archiviert und durch die Daten von {machine} ersetzt.
        </Checkbox>
      )}
    </div>
  );
}

/**
 * Warns that projects in folders outside the data folder don't move, because the server can't access this computer's
 * disk.
 */
function ExternalProjects({ machine }: { machine: string }) {
  // The selector returns a stored array or the shared emptyList, so its result keeps its identity
  // between calls. A new array at each call would look like a change to the store, which is why
  // the filter runs outside the selector.
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const external = projects.filter(({ location }) => location === 'external');
  // The warning doesn't depend on the switch above, so it also appears when no data is taken
  // along.
  if (external.length === 0) return null;
  return (
    <Alert>
      <p>Diese Projekte liegen in eigenen Ordnern und bleiben auf {machine} — der Server sieht sie nicht:</p>
      <ul className="mt-1 grid gap-0.5">
        {external.map(({ id, name, path }) => (
          <li key={id} className="wrap-anywhere">
            {name} <span className="font-mono text-label text-text-3">{path}</span>
          </li>
        ))}
      </ul>
    </Alert>
  );
}
