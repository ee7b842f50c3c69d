/*
 * Renders the fields for a custom server that is started by a command: its name, the command and
 * its environment variables. It keeps no state; the values come from `form`, and each edit is
 * reported as a change of one property. The vault's secrets are passed on to the editor for the
 * variables and aren't used otherwise.
 */
import type { SecretInfo } from '@norv/shared/records/vault';
import { Field, FieldGroup, Input } from '../../../ui/controls/field.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { useMachineName } from '../../../widgets/records/machine-name.ts';
import { EnvVarEditor } from './env-var-editor.tsx';
import type { KindViewProps } from './url-view.tsx';

/** The form for a server that the daemon starts on its own machine. */
export function CommandView({ form, onChange, secrets }: KindViewProps & { secrets: readonly SecretInfo[] }) {
  // Named in the warning below, so that people see on which machine the process will run.
  const machine = useMachineName();
  // The command is reported exactly as typed, as one string, and is neither split nor checked
  // here. The variables are reported as the complete value from their editor, not as a single
  // changed entry.
  return (
    <>
      <Field label="Name">
        <Input
          maxLength={80}
          autoComplete="off"
          placeholder="z. B. Venice"
          value={form.name}
          onChange={(event) => onChange({ name: event.target.value })}
        />
      </Field>
      <Field
        label="Befehl"
        hint="Wird ohne Shell gestartet: Befehl und Argumente, keine Pipes oder Variablen."
      >
        <Input
          code
          autoComplete="off"
          spellCheck={false}
          placeholder="z. B. npx -y @anbieter/mcp-server"
          value={form.command}
          onChange={(event) => onChange({ command: event.target.value })}
        />
      </Field>
      <FieldGroup label="Umgebungsvariablen">
        <EnvVarEditor
          variables={form.variables}
          onChange={(variables) => onChange({ variables })}
          secrets={secrets}
        />
      </FieldGroup>
      <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
        Läuft als Prozess auf deinem {machine} mit deinen Rechten — nur Befehle aus Quellen, denen du
        vertraust. Agenten sehen die Keys nie. Wann ein Agent dich vor einem Aufruf fragt, hängt von seiner
        Stufe ab.
      </Alert>
    </>
  );
}
