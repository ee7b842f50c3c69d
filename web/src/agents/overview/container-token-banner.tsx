/*
 * Decides from the app state whether agents still run outside their containers for lack of a
 * token, and if so shows the owner a form for it. Saving sends the token to the server and then
 * reloads the app state, on which the visibility of the banner depends.
 */
import { CLAUDE_TOKEN_PREFIX } from '@norv/shared/claude-token';
import { api } from '../../client/api/index.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { KeyForm } from '../../widgets/forms/key-form.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';

/**
 * Asks the owner for the token that agents need to work inside their containers. Renders nothing when it is not
 * needed.
 */
export function ContainerTokenBanner() {
  const isOwner = useIsOwner();
  const runtime = useAppStore(({ app }) => app?.runtime);
  // The comparison with true turns undefined, before the app state is loaded, into false.
  const hasContainers = useAppStore(({ app }) => app?.computer.available === true);
  const machine = useMachineName();
  const actions = useFormActions();
  // True for the runtime 'claude-cli' outside a container while no token is set. Without a runtime
  // the first comparison already fails. TypeScript also uses this condition to narrow runtime for
  // the destructuring below.
  const isNeeded = runtime?.name === 'claude-cli' && runtime.location !== 'container' && !runtime.tokenSet;
  // Must stay below the hooks, which have to run on each render even if nothing is shown.
  if (!isOwner || !hasContainers || !isNeeded) return null;
  const { locationHint, containerLoginMissing } = runtime;

  async function save(token: string): Promise<boolean> {
    const isSaved = await actions.run('save', () => api.claudeToken(token));
    // Reloads after a successful save, since the banner would otherwise keep deciding by the old
    // tokenSet. After a failure the form stays and actions.error is shown.
    if (isSaved) await loadAppState();
    return isSaved;
  }

  return (
    <Alert
      tone="waiting"
      icon={<TriangleAlertIcon aria-hidden />}
      title={`Agenten laufen noch auf deinem ${machine}`}
    >
      <p className="mt-0.5 mb-2 text-pretty">
        Damit jeder Agent nur in seiner eigenen Sandbox arbeitet, braucht Claude im Container einen Login über
        dein Abo. Gib auf deinem eigenen Rechner im Terminal{' '}
        <code className="font-mono">claude setup-token</code> ein und füge das Token hier ein.
      </p>
      <KeyForm
        label="Claude-Token"
        placeholder={`${CLAUDE_TOKEN_PREFIX}…`}
        saveLabel="Hinterlegen"
        {...actions.button('save')}
        onSave={save}
      />
      <p className="mt-2 text-label text-pretty">
        Landet verschlüsselt im Tresor, nie im git.
        {locationHint && !containerLoginMissing && ` ${locationHint}`}
      </p>
      {actions.error && (
        <p role="alert" className="mt-1 text-blocked">
          {actions.error}
        </p>
      )}
    </Alert>
  );
}
