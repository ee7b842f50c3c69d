import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { loadAppState, loadHarness } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { KeyForm } from '../../widgets/forms/key-form.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';

/** Settings for the token of the owner's Claude subscription, which agents need in their containers. */
export function ClaudeTokenPanel() {
  const runtime = useAppStore(({ app }) => app?.runtime);
  const machine = useMachineName();
  const actions = useActions();
  const [isReplacing, setIsReplacing] = useState(false);

  const change = (name: string, call: () => Promise<unknown>, success: string) =>
    actions.run(name, async () => {
      await call();
      await loadAppState();
      setIsReplacing(false);
      void loadHarness(true);
      toast.success(success);
    });

  if (runtime?.tokenSet && !isReplacing) {
    return (
      <div className="ui-row items-center gap-x-3 gap-y-2">
        <div className="ui-row-field flex items-center gap-3">
          <CheckIcon aria-hidden className="flex-none text-done" />
          <p className="min-w-0">
            Angemeldet mit deinem Claude-Abo
            <span className="block text-label text-text-3">Token im Tresor</span>
          </p>
        </div>
        <Button size="sm" disabled={actions.isBusy} onClick={() => setIsReplacing(true)}>
          Ersetzen
        </Button>
        <ConfirmButton
          title="Claude-Token entfernen?"
          text={`Ohne Token laufen Claude-Agenten direkt auf dem ${machine} statt in ihrer Sandbox — und gar nicht mehr, wenn Claude Code dort nicht selbst angemeldet ist.`}
          confirmLabel="Entfernen"
          destructive
          onConfirm={() => void change('remove', () => api.removeClaudeToken(), 'Claude-Token entfernt')}
        >
          <Button size="sm" {...actions.button('remove')}>
            Entfernen
          </Button>
        </ConfirmButton>
      </div>
    );
  }
  return (
    <div className="grid gap-2">
      <div className="grid gap-3 rounded-card border border-line bg-raised p-3">
        <p className="text-pretty text-text-2">
          Gib auf deinem eigenen Rechner im Terminal{' '}
          <code className="font-mono text-label text-text">claude setup-token</code> ein und füge das Token
          hier ein. Kennt er <code className="font-mono text-label text-text">claude</code> nicht, installiere
          zuerst Claude Code. Läuft Docker, arbeitet jeder Agent mit dem Token in seinem eigenen Computer.
        </p>
        <KeyForm
          label="Claude-Token"
          placeholder="sk-ant-oat…"
          saveLabel="Hinterlegen"
          {...actions.button('save')}
          onSave={(token) =>
            change('save', () => api.claudeToken(token), 'Claude-Token liegt verschlüsselt im Tresor')
          }
        >
          {isReplacing && (
            <Button size="sm" variant="ghost" onClick={() => setIsReplacing(false)}>
              Abbrechen
            </Button>
          )}
        </KeyForm>
      </div>
      {runtime?.locationHint && <p className="text-label text-pretty text-text-3">{runtime.locationHint}</p>}
    </div>
  );
}
