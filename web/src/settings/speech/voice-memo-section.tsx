/*
 * Shows whether voice memos are transcribed, with which key source and model, and lets the owner
 * store or remove the OpenAI key. The status comes from the loaded speech settings, or from the
 * app state until these are there. Saving and removing share one path: send the key, put the
 * answer into the loaded data, then load the app state again for the rest of the interface.
 * Everyone else sees the status, but not the form.
 */
import { api } from '../../client/api/index.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { KeyForm } from '../../widgets/forms/key-form.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { OpenAiKeyUses } from '../../widgets/records/openai-key-uses.tsx';
import {
  SettingsGroup,
  SettingsList,
  SettingsRow,
  SPEECH_KEY_SOURCES,
} from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';

/** The settings page about the transcription of voice memos. */
export function VoiceMemoSection() {
  const snapshot = useAppStore(({ app }) => app?.speech);
  const loaded = useLoaded('speech', api.speech);
  const isOwner = useIsOwner();
  // Tracks two actions, "save" and "remove". The names given to saveKey must match those given to
  // actions.button, or the wrong control would show the progress.
  const actions = useActions();
  // The loaded data comes first, so the answer to a stored key shows at once. The snapshot fills
  // the rows while the request is still running.
  const status = loaded.data ?? snapshot;
  // With any other source the form is titled as adding a key, and the button for removing one is
  // left out.
  const hasOwnKey = status?.source === 'norv';

  /** Stores the key. An empty text removes it. */
  const saveKey = (name: string, key: string) =>
    actions.run(name, async () => {
      // The answer is itself the new status, so it replaces the loaded data without a second
      // request for it.
      loaded.replace(await api.setSpeechKey(key));
      // The composer reads from the state whether memos are transcribed.
      await loadAppState();
      // Comes last, so a rejected request shows no message of success. The empty key of a removal
      // selects the second text.
      toast.success(key ? 'Key hinterlegt — Sprachmemos werden jetzt abgeschrieben' : 'Key entfernt');
    });

  return (
    <>
      <SettingsGroup
        title="Abschrift"
        description="Jedes Memo wird über die OpenAI-API abgeschrieben (etwa 0,5 ct pro Minute). Ohne Key kommt das Memo nur als Audio beim Agenten an."
      >
        <SettingsList>
          <SettingsRow label="Status">
            {!status ? (
              '–'
            ) : status.ready ? (
              <ToneBadge tone="done">bereit</ToneBadge>
            ) : (
              <ToneBadge tone="waiting">kein Key</ToneBadge>
            )}
          </SettingsRow>
          <SettingsRow label="Quelle">{status?.source ? SPEECH_KEY_SOURCES[status.source] : '–'}</SettingsRow>
          <SettingsRow label="Modell">
            <span className="font-mono text-label">{status?.model ?? '–'}</span>
          </SettingsRow>
        </SettingsList>
      </SettingsGroup>
      {isOwner ? (
        <SettingsGroup
          title={hasOwnKey ? 'Key ersetzen' : 'OpenAI-Key hinterlegen'}
          description="Landet verschlüsselt im Tresor."
          action={
            hasOwnKey && (
              <ConfirmButton
                title="OpenAI-Key entfernen?"
                text="Norvd schreibt dann keine Sprachmemos mehr ab, deine Agenten verstehen niemanden mehr im Anruf, und ohne lokales Modell findet die Suche im Gedächtnis nur noch, was wörtlich so dasteht. Ein Key aus Codex oder der Umgebungsvariable springt ein."
                confirmLabel="Entfernen"
                destructive
                onConfirm={() => void saveKey('remove', '')}
              >
                <Button size="sm" variant="ghost" {...actions.button('remove')}>
                  Entfernen
                </Button>
              </ConfirmButton>
            )
          }
        >
          <KeyForm
            label="OpenAI-Key"
            placeholder="sk-proj-…"
            {...actions.button('save')}
            onSave={(key) => saveKey('save', key)}
          />
          <div className="mt-2">
            <OpenAiKeyUses />
          </div>
        </SettingsGroup>
      ) : (
        <p className="mb-4 text-text-3">Das stellt der Besitzer ein.</p>
      )}
      <p className="text-label text-pretty text-text-3">
        Am Handy geht das Mikrofon nur, wenn die Adresse von Norvd mit „https://“ beginnt.
      </p>
    </>
  );
}
