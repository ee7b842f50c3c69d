import { errorText } from '@norv/shared/errors';
import { useEffect, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { emptyList } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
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
  const [saved, setSaved] = useState<readonly EnvVariable[] | null>(null);
  const [edited, setEdited] = useState<readonly EnvVariable[]>([]);
  // Without the secrets to choose from, the person can still type values.
  const { secrets = emptyList } = useLoaded('vault', api.vault).data ?? {};
  const [isSaving, setSaving] = useState(false);
  const { setError, act } = actions;

  // biome-ignore lint/correctness/useExhaustiveDependencies: loaded once, when the dialog opens
  useEffect(() => {
    let isCurrent = true;
    api.connectionEnv(id).then(
      ({ env }) => {
        if (!isCurrent) return;
        const variables = storedVariables(env);
        setSaved(variables);
        setEdited(variables);
      },
      (error: unknown) => {
        if (isCurrent) setError(errorText(error));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [id]);
  if (!saved) return null;

  const input = variablesInput(edited);
  const isChanged = JSON.stringify(input) !== JSON.stringify(variablesInput(saved));
  const problem = envProblem(edited, saved);
  const warning = envWarning(edited);

  async function save(): Promise<void> {
    setSaving(true);
    await act(async () => {
      const variables = storedVariables((await api.setConnectionEnv(id, input)).env);
      setSaved(variables);
      // Keep changes that were made while saving.
      setEdited((now) => (now === edited ? variables : now));
    }, 'Variablen gespeichert — „Testen & aktualisieren“ startet den Server mit den neuen Werten.');
    setSaving(false);
  }

  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Umgebungsvariablen</h3>
      <EnvVarEditor variables={edited} onChange={setEdited} secrets={secrets} />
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
        <Button variant="ghost" disabled={!isChanged || isSaving} onClick={() => setEdited(saved)}>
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
