import { useMemo, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { emptyList } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { EnvVarEditor } from '../connect/env-var-editor.tsx';
import { type EnvVariable, storedVariables, variablesInput } from '../connect/env-variables.ts';
import { envProblem, envWarning } from './env-problems.ts';
import type { ConnectionActions } from './use-actions.ts';

export interface ConnectionEnvSectionProps {
  id: string;
  actions: ConnectionActions;
}

/** The environment variables of a custom local server. Edited values are kept when the connection loads again. */
export function ConnectionEnvSection({ id, actions }: ConnectionEnvSectionProps) {
  const load = useLoaded(`variables/${id}`, () => api.connectionEnv(id));
  // New rows would take the focus from a field, so a reload makes them only when the stored variables have changed.
  const stored = JSON.stringify(load.data?.env);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `stored` has the same content
  const saved = useMemo(() => load.data && storedVariables(load.data.env), [stored]);
  /** The variables as the person has changed them, or null without unsaved changes. */
  const [changed, setChanged] = useState<readonly EnvVariable[] | null>(null);
  // Without the secrets to choose from, the person can still type values.
  const { secrets = emptyList } = useLoaded('vault', api.vault).data ?? {};
  const [isSaving, setSaving] = useState(false);

  if (!saved) return <LoadFailure {...load} />;

  const edited = changed ?? saved;
  const input = variablesInput(edited);
  const isChanged = JSON.stringify(input) !== JSON.stringify(variablesInput(saved));
  const problem = envProblem(edited, saved);
  const warning = envWarning(edited);

  async function save(): Promise<void> {
    setSaving(true);
    await actions.act(async () => {
      load.replace(await api.setConnectionEnv(id, input));
      // Keep changes that were made while saving.
      setChanged((now) => (now === changed ? null : now));
    }, 'Variablen gespeichert — „Testen & aktualisieren“ startet den Server mit den neuen Werten.');
    setSaving(false);
  }

  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Umgebungsvariablen</h3>
      <EnvVarEditor variables={edited} onChange={setChanged} secrets={secrets} />
      {isChanged && problem && (
        <p role="status" className="text-label text-blocked">
          {problem}
        </p>
      )}
      {warning && (
        <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
          {warning}
        </Alert>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        <Button variant="ghost" disabled={!isChanged || isSaving} onClick={() => setChanged(null)}>
          Verwerfen
        </Button>
        <Button
          busy={isSaving}
          disabled={!isSaving && (!isChanged || problem !== null)}
          onClick={() => void save()}
        >
          Speichern
        </Button>
      </div>
      <p className="text-label text-pretty text-text-3">
        Geheime Werte zeigt Norvd nie wieder an — ein neuer Wert ersetzt den alten im Tresor. Entfernte
        Secrets bleiben im Tresor.
      </p>
    </section>
  );
}
