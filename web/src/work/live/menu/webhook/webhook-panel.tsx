/*
 * Loads the webhook of the scope's artifact and shows either an offer to set one up or the address
 * with its target and notes. The loaded hook decides between these two, and `mode` decides whether
 * a form or a question is open. Requests that alter the webhook go through `change`, which puts
 * their result in place of the loaded hook, so the result alone can switch the view.
 */
import type { HookTarget } from '@norv/shared/api/live-artifacts';
import type { ArtifactHookInfo } from '@norv/shared/records/artifact';
import { useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { formatRelative } from '../../../../client/format.ts';
import { useLoaded } from '../../../../client/loading/use-loaded.ts';
import { Button, IconButton } from '../../../../ui/controls/button.tsx';
import { RotateCwIcon, Trash2Icon } from '../../../../ui/icons.ts';
import { toast } from '../../../../ui/layers/toast.tsx';
import { CopyButton } from '../../../../widgets/copy-button.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { ownDatasets } from '../../freshness.ts';
import { useLiveScope } from '../../scope.ts';
import { InPlaceQuestion } from '../in-place-question.tsx';
import { maskSecretUrl } from '../secret-url.ts';
import { MenuSection, SectionLoadFailure, SectionNote } from '../section.tsx';
import { WebhookForm } from './webhook-form.tsx';

/** The part shown under the address: the webhook's target, the form that changes it, or a question. */
type Mode = 'target' | 'form' | 'renew' | 'remove';

export interface WebhookPanelProps {
  now: number;
  /** The time of the last write through the webhook. When it changes, the number of calls is loaded again. */
  lastWrite: string;
}

/** The secret address through which other services write into one dataset. */
export function WebhookPanel({ now, lastWrite }: WebhookPanelProps) {
  const { artifact } = useLiveScope();
  const { id } = artifact;
  // In an object, because a loaded null means that there is no webhook.
  const loaded = useLoaded(id, async () => ({ hook: await api.artifactHook(id) }), lastWrite);
  // Kept apart from the loaded hook, so new numbers don't close an open form or question. Only the
  // buttons and a successful `change` set it.
  const [mode, setMode] = useState<Mode>('target');
  const actions = useActions();
  // Undefined as long as no data is there, null if there is no webhook. The offer below is
  // compared strictly with null, so nobody is invited to set up a webhook before it is known that
  // none exists.
  const hook = loaded.data?.hook;
  const datasets = ownDatasets(artifact.schema);

  // Runs a request and stores its result as the loaded hook, which is null after a removal. If
  // `run` reports no success, the function ends before the mode changes, so the form or question
  // stays open for another try. `done` is given to `run` and is also the text of the toast.
  async function change(request: () => Promise<ArtifactHookInfo | null>, done: string): Promise<void> {
    if (!(await actions.run(done, async () => loaded.replace({ hook: await request() })))) return;
    setMode('target');
    toast.success(done);
  }

  // Used for a new webhook, which starts with the first dataset and appending, and for an existing
  // one, which starts with its present target. The form is unmounted on cancelling, so a dropped
  // choice is gone when it is opened again.
  const form = (target: HookTarget) => (
    <WebhookForm
      initial={target}
      datasets={datasets}
      isNew={!hook}
      busy={actions.isBusy}
      onSave={(chosen) => void change(() => api.setArtifactHook(id, chosen), 'Webhook eingerichtet')}
      onCancel={() => setMode('target')}
    />
  );

  // The form or a question takes the place of the target line, and the warning about a missing
  // dataset is shown only together with that line. Refused calls and the hint stay visible in each
  // mode. If `today` is 3 and `maxPerDay` is 100, the line says „heute 3/100“.
  return (
    <MenuSection title="Webhook">
      {loaded.error && <SectionLoadFailure error={loaded.error} onRetry={loaded.reload} />}
      {hook === null &&
        (mode === 'form' ? (
          form({ dataset: datasets[0] ?? '', mode: 'append' })
        ) : (
          <>
            <SectionNote>Andere Dienste oder Skripte schreiben per URL in einen Datensatz.</SectionNote>
            {datasets.length > 0 ? (
              <Button size="xs" className="justify-self-start" onClick={() => setMode('form')}>
                Einrichten…
              </Button>
            ) : (
              <SectionNote>Dafür braucht das Artefakt einen eigenen Datensatz.</SectionNote>
            )}
          </>
        ))}
      {hook && (
        <>
          <WebhookAddress url={hook.url} onAsk={setMode} />
          {mode === 'renew' && (
            <InPlaceQuestion
              question="Neue URL? Die alte geht danach nicht mehr."
              confirmLabel="Neu erzeugen"
              busy={actions.isBusy}
              onConfirm={() => void change(() => api.rotateArtifactHook(id), 'Neue Webhook-URL erzeugt')}
              onCancel={() => setMode('target')}
            />
          )}
          {mode === 'remove' && (
            <InPlaceQuestion
              question="Webhook entfernen? Die URL geht danach nicht mehr."
              confirmLabel="Entfernen"
              destructive
              busy={actions.isBusy}
              onConfirm={() =>
                void change(async () => {
                  // The null is what `change` stores as the hook, which brings back the offer to
                  // set one up.
                  await api.deleteArtifactHook(id);
                  return null;
                }, 'Webhook entfernt')
              }
              onCancel={() => setMode('target')}
            />
          )}
          {mode === 'form' && form(hook)}
          {mode === 'target' && (
            <div className="text-label text-text-3">
              <Button
                variant="link"
                title="Ziel ändern"
                className="inline text-label underline underline-offset-2"
                onClick={() => setMode('form')}
              >
                {hook.mode === 'append' ? 'hängt an' : 'ersetzt'} {hook.dataset}
              </Button>
              {` · heute ${hook.today}/${hook.maxPerDay}`}
              {hook.lastCall && ` · zuletzt ${formatRelative(hook.lastCall, now)}`}
            </div>
          )}
          {hook.isMissing && mode === 'target' && (
            <p className="text-label text-pretty text-waiting">
              In „{hook.dataset}“ kann er auf dieser Seite nicht schreiben. Was kommt, steht unter
              „Aufbewahrt“, bis du oben das Ziel änderst.
            </p>
          )}
          {hook.refused.length > 0 && (
            <p className="text-label text-pretty wrap-anywhere text-waiting">
              Heute abgewiesen: {hook.refused.join(' · ')}
            </p>
          )}
          <SectionNote>
            Per <code className="font-mono">POST</code> (JSON, Formular oder Text, max. 256 KB). Wer die URL
            kennt, kann schreiben.
          </SectionNote>
          {hook.hint && <p className="text-label text-pretty text-waiting">{hook.hint}</p>}
        </>
      )}
    </MenuSection>
  );
}

/**
 * Shows the address only as `maskSecretUrl` returns it, while the copy button gets the full one.
 * The two icon buttons send no request: they set the panel's mode, and the question that then
 * appears sends it once it is confirmed.
 */
function WebhookAddress({ url, onAsk }: { url: string; onAsk: (mode: Mode) => void }) {
  return (
    <div className="flex items-center gap-0.5 rounded-control border border-line-strong py-0.5 pr-0.5 pl-2.5">
      <code
        title="Webhook-URL — vollständig über „Kopieren“"
        className="min-w-0 flex-1 font-mono text-label wrap-anywhere"
      >
        {maskSecretUrl(url)}
      </code>
      <CopyButton size="xs" text={url} label="Webhook-URL kopieren" tooltip="URL kopieren" />
      <IconButton
        size="xs"
        label="Webhook-URL neu erzeugen"
        tooltip="Neu erzeugen"
        onClick={() => onAsk('renew')}
      >
        <RotateCwIcon aria-hidden />
      </IconButton>
      <IconButton size="xs" label="Webhook entfernen" onClick={() => onAsk('remove')}>
        <Trash2Icon aria-hidden />
      </IconButton>
    </div>
  );
}
