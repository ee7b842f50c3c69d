/*
 * Shows the dialog for one connection attempt and keeps all of its input in a single `ConnectForm`
 * that `connectReducer` updates. The views in the body get this form and send back partial
 * changes, while the title, button text and visible sections are derived from it and from `app` on
 * each render. Submitting passes the whole form to `connect` from `useConnect`, whose phase and
 * error come back into the footer and the error line. The Claude tab takes another path: its list
 * and its footer button share the state of `useClaudeImport`, and `connect` is not involved.
 */
import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import { useEffect, useReducer } from 'react';
import { api } from '../../../client/api/index.ts';
import { desktopBridge } from '../../../client/desktop-bridge.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { emptyList } from '../../../client/store.ts';
import { useIsMounted } from '../../../client/use-is-mounted.ts';
import { ClickGuard } from '../../../ui/click-guard.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { GlobeIcon, InfoIcon, KeyRoundIcon, LockIcon, PlugIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { Alert } from '../../../ui/layout/card.tsx';
import { BrandLogo } from '../../../widgets/brand-logo.tsx';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { DialogError, ToolDialog } from '../../tool-dialog.tsx';
import { noteChangedConnections } from '../changes.ts';
import { ClaudeImportList } from '../import/claude-import-list.tsx';
import { type ClaudeImport, useClaudeImport } from '../import/use-claude-import.ts';
import { OutsideLink } from '../outside-link.tsx';
import { withDetectedMode } from '../templates.ts';
import { AppFields, AppNameField } from './app-fields.tsx';
import { CommandView } from './command-view.tsx';
import {
  type ConnectForm,
  type ConnectKind,
  connectReducer,
  initialForm,
  isIncomplete,
  isLocalCommand,
  secretFields,
  usesOAuth,
} from './form.ts';
import { OAuthNote } from './oauth-note.tsx';
import { PasteView } from './paste-view.tsx';
import { SecretField } from './secret-field.tsx';
import { UrlView } from './url-view.tsx';
import { type ConnectPhase, useConnect } from './use-connect.ts';

export interface ConnectAppDialogProps {
  /** Undefined for a custom app, whose fields `template` may prefill. */
  app?: CatalogApp | undefined;
  /**
   * Read only when the form is first created. Passing another template to a dialog that is already
   * mounted changes nothing.
   */
  template?: AppTemplate | undefined;
  onClose: () => void;
  /**
   * Called after connecting, without an id when several apps were connected at once. Never called after the dialog
   * was closed.
   */
  onDone: (connectionId?: string) => void;
  /** Offers to import the connections of the desktop assistant. */
  offerClaude?: boolean;
}

/** The dialog that connects an app from the catalogue or a custom one, and tests the connection. */
export function ConnectAppDialog(props: ConnectAppDialogProps) {
  const { app, template, onClose, onDone, offerClaude = true } = props;
  const isOwner = useIsOwner();
  const [form, dispatch] = useReducer(connectReducer, undefined, () => initialForm(app, template));
  // After an error the person can still type values.
  const { secrets = emptyList } = useLoaded('vault', api.vault).data ?? {};
  // For a catalogue app this runs first with the empty list and again when the vault has loaded.
  // The reducer skips keys that the form already has, so repeating it is harmless. The fallback
  // must be the same list on each render: `preselect` returns a new form every time, so a fresh
  // array would run this effect again without end.
  useEffect(() => {
    if (app) dispatch({ type: 'preselect', app, secrets });
  }, [app, secrets]);
  const canImport = useCanImport(!app && isOwner && offerClaude);
  // Called here and not in the list, because the list in the body and the button in the footer
  // need the same ticks and results. The flag is true only while the Claude tab is open.
  const takeover = useClaudeImport(canImport && form.kind === 'claude');
  const { phase, error, setError, connect } = useConnect(app, onDone);

  // The reducer merges one level deep. A view that changes a nested value such as `client` or
  // `header` must therefore send the whole object, or its other fields are lost.
  const change = (values: Partial<ConnectForm>) => dispatch({ type: 'change', values });
  async function apply(given: AppTemplate): Promise<void> {
    // The form stays as it is until the mode is known, and then changes in one step. A template
    // with a command also switches `kind` to 'command', any other one to 'url', so the matching
    // view opens by itself.
    dispatch({ type: 'apply', template: await withDetectedMode(given) });
    setError(null);
  }

  const isRunning = phase === 'running' || phase === 'signing-in';
  const isOAuth = usesOAuth(form, app);
  const isLocal = isLocalCommand(form, app);
  // A custom app has no `available`, so the comparison with `false` keeps it open.
  // `!app?.available` would lock it.
  const isClosed = app?.available === false;
  // `||` also skips an empty name. With the name "  " the trimmed text is empty, and the sign-in
  // button reads "Mit dem Server anmelden".
  const target = app?.name || form.name.trim() || 'dem Server';
  // Someone who isn't the owner gets no command option, but pasting a command can still set `kind`
  // to 'command'. The notice about local servers then appears, and `isIncomplete` keeps the submit
  // button disabled.
  const kinds: { value: ConnectKind; label: string }[] = [
    { value: 'paste', label: 'Einfügen' },
    { value: 'url', label: 'URL' },
    ...(isOwner ? [{ value: 'command', label: 'Befehl (lokal)' } as const] : []),
    ...(canImport ? [{ value: 'claude', label: 'Aus Claude' } as const] : []),
  ];

  // `isIncomplete` is true for the whole 'paste' kind, so the submit button works only after a
  // template was applied or another kind was chosen. The check is skipped during a run, while a
  // closed app disables the button in every phase.
  return (
    <ToolDialog
      onClose={onClose}
      title={
        <span className="flex items-center gap-2.5">
          {app ? (
            <span aria-hidden className="contents">
              <BrandLogo name={app.name} logo={app.logo} size="sm" />
            </span>
          ) : (
            <PlugIcon aria-hidden />
          )}
          <span className="min-w-0 wrap-anywhere">{titleOf(app)}</span>
        </span>
      }
      subtitle={
        app?.description ??
        'Jeder MCP-Server: Konfiguration aus der README einfügen, eine Remote-URL oder einen lokalen Befehl (npx, uvx …).'
      }
      footer={
        <ClickGuard className="contents">
          <Button onClick={onClose}>Abbrechen</Button>
          {!app && form.kind === 'claude' ? (
            <ImportButton state={takeover} onDone={onDone} />
          ) : (
            <Button
              variant="primary"
              busy={isRunning}
              disabled={isClosed || (!isRunning && isIncomplete(form, app, isOwner))}
              onClick={() => connect(form)}
            >
              {isOAuth && !isRunning && <KeyRoundIcon aria-hidden />}
              {submitLabel(phase, { isOAuth, isLocal, target })}
            </Button>
          )}
        </ClickGuard>
      }
    >
      <div className="flex flex-col gap-4">
        {isClosed && (
          <Alert icon={<LockIcon aria-hidden />}>
            {app.reason ?? 'Noch nicht verfügbar.'} <OutsideLink href={app.docs}>Doku</OutsideLink>
          </Alert>
        )}
        {app?.hint && <Alert icon={<InfoIcon aria-hidden />}>{app.hint}</Alert>}
        {app?.available && <AppNameField app={app} form={form} onChange={change} />}
        {!app && (
          <SegmentedChoice<ConnectKind>
            label="Wie der Server beschrieben ist"
            value={form.kind}
            options={kinds}
            disabled={isRunning}
            onChange={(kind) => {
              // Only `kind` changes, so input typed under another kind is still there when the
              // person returns. The error is cleared because it belongs to the kind that was just
              // left.
              change({ kind });
              setError(null);
            }}
          />
        )}
        {!app && form.kind === 'claude' && (
          <ClaudeImportList state={takeover} onSetup={(given) => void apply(given)} />
        )}
        {isLocal && !isOwner && (
          <Alert icon={<LockIcon aria-hidden />}>
            Lokale MCP-Server laufen auf dem Rechner von norvd — die richtet nur der Besitzer ein.
            Remote-Server (URL) kannst du selbst verbinden.
          </Alert>
        )}
        {!app && form.template?.hint && (form.kind === 'url' || form.kind === 'command') && (
          <Alert icon={<GlobeIcon aria-hidden />}>
            <span className="wrap-anywhere">{form.template.hint}</span>
          </Alert>
        )}
        {!app && form.kind === 'paste' && (
          <PasteView form={form} onChange={change} onApply={apply} onError={setError} />
        )}
        {!app && form.kind === 'url' && <UrlView form={form} onChange={change} />}
        {isLocal && <CommandView form={form} onChange={change} secrets={secrets} />}
        {isOAuth && !isClosed && (
          <OAuthNote app={app} form={form} onChange={change} target={target} noSecret={!isOwner} />
        )}
        {!isClosed &&
          secretFields(form, app).map((field) => (
            <SecretField
              key={field.key}
              field={field}
              secrets={secrets}
              entry={form.secrets[field.key]}
              onChange={(entry) => dispatch({ type: 'secret', key: field.key, entry })}
            />
          ))}
        {app && <AppFields app={app} form={form} onChange={change} />}
        <DialogError text={error} />
      </div>
    </ToolDialog>
  );
}

function titleOf(app: CatalogApp | undefined): string {
  if (!app) return 'Eigene App verbinden';
  if (!app.available) return app.name;
  // With a count of 0 the title is "Linear verbinden", and from 1 on it is "Weiteres Linear-Konto
  // verbinden".
  return app.connectionCount > 0 ? `Weiteres ${app.name}-Konto verbinden` : `${app.name} verbinden`;
}

function submitLabel(
  phase: ConnectPhase,
  { isOAuth, isLocal, target }: { isOAuth: boolean; isLocal: boolean; target: string },
): string {
  // The phases are checked first, so a running attempt hides the idle labels. Below them the order
  // of `isOAuth` and `isLocal` doesn't matter, because a custom form can't be of kind 'url' and
  // 'command' at once and a catalogue app is never local.
  if (phase === 'signing-in') return 'Warte auf Anmeldung…';
  if (phase === 'running') return isLocal ? 'Starte & teste…' : 'Verbinde & teste…';
  if (isOAuth) return `Mit ${target} anmelden`;
  return isLocal ? 'Starten & testen' : 'Verbinden & testen';
}

interface ImportButtonProps {
  state: ClaudeImport;
  onDone: (connectionId?: string) => void;
}

function ImportButton({ state, onDone }: ImportButtonProps) {
  const { created, ticked, isRunning } = state;
  // A function and not a boolean, because `run` needs the answer after its `await`. A value
  // captured at the click would still say that the button is shown.
  const isShown = useIsMounted();
  // Keeps the contract of `onDone`: one id is passed on, while two ids or none become `undefined`.
  const finish = (ids: readonly string[]) => onDone(ids.length === 1 ? ids[0] : undefined);

  async function run(): Promise<void> {
    // Uses the returned ids, because the `created` of this render dates from before the run.
    const { created: ids, failures } = await state.run();
    // The person may have closed the dialog, or have started to connect another app in it.
    if (!isShown()) noteChangedConnections();
    // After a partial result, such as two connections and one failure, the dialog stays open and
    // no success is announced.
    if (ids.length === 0 || failures > 0) return;
    // The message comes before the check, so the person learns of the result even if the button is
    // gone. `finish` must stay behind the check, because `onDone` must not be called after
    // closing.
    toast.success(ids.length === 1 ? 'Verbindung übernommen' : `${ids.length} Verbindungen übernommen`);
    if (isShown()) finish(ids);
  }

  // Comes before the import button, so no second import can be started from here once there is a
  // result.
  if (created) {
    return (
      <Button variant="primary" onClick={() => finish(created)}>
        Fertig
      </Button>
    );
  }
  // Three ticks give "3 übernehmen & testen". Without a tick the number is left out and the button
  // is disabled.
  const count = ticked.size > 0 ? `${ticked.size} übernehmen` : 'Übernehmen';
  return (
    <Button variant="primary" busy={isRunning} disabled={ticked.size === 0} onClick={() => void run()}>
      {isRunning ? 'Übernehme & teste…' : `${count} & testen`}
    </Button>
  );
}

/** Whether the desktop app can read the assistant's configuration. Asking reads nothing. */
function useCanImport(isOffered: boolean): boolean {
  // In a browser there is no bridge, and a bridge may lack this method. Both give `undefined`,
  // which the comparison turns into `false`.
  const isAvailable = async () => (await desktopBridge()?.claudeMcpAvailable?.()) === true;
  // Stays false until a positive answer has arrived, so the Claude option can appear after the
  // dialog has opened.
  return useLoaded(isOffered ? 'import' : null, isAvailable).data === true;
}
