/*
 * Loads the status of the voices once for the whole page and hands it down to the language choice
 * and the provider cards. Changes travel back up: a request returns a complete new status, which
 * replaces the loaded one and so redraws all the groups together. Only the owner gets controls;
 * others see the language, the providers and the preferred one as plain text and badges.
 */
import type { CustomProvider } from '@norv/shared/api/voices';
import type { VoiceProviderStatus, VoicesStatus } from '@norv/shared/team/voice';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { PlusIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { KeyForm } from '../../widgets/forms/key-form.tsx';
import { type Actions, useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { languageName } from '../../widgets/voices/voice-texts.ts';
import { CustomVoiceProviderForm } from './custom-provider-form.tsx';
import { VoiceLanguagePicker } from './voice-language-picker.tsx';

/** The settings page about the voices with which agents speak in calls. */
export function VoicesSettings() {
  const { data: status, error, replace } = useLoaded('voices', api.voices);
  const isOwner = useIsOwner();
  const actions = useActions();

  /** Runs a change and shows the status that it returns, because there is no event for these changes. */
  const change = (name: string, call: () => Promise<VoicesStatus>, success?: string) =>
    actions.run(name, async () => {
      // The order matters: if the call rejects, the old status stays and no success message
      // appears.
      replace(await call());
      if (success) toast.success(success);
    });

  return (
    <>
      <p className="mb-6 text-pretty text-text-2">
        Norvd legt sich auf keinen Anbieter fest:{' '}
        {isOwner
          ? 'Du bringst deinen eigenen Key mit, abgerechnet wird bei dir.'
          : 'Die Schlüssel hinterlegt der Besitzer.'}{' '}
        Jeder Agent bekommt eine eigene Stimme — nach seinem Stimm-Wunsch (aus deinen Worten beim Anlegen,
        sonst aus Name und Rolle), im Profil änderbar.
      </p>
      {status ? (
        <>
          <LanguageGroup status={status} change={change} />
          <SettingsGroup title="Anbieter">
            <div className="grid gap-3">
              {status.provider.map((provider) => (
                <Provider
                  key={provider.id}
                  provider={provider}
                  isDefault={provider.id === status.default}
                  actions={actions}
                  change={change}
                />
              ))}
              {isOwner && <CustomProviders onStatus={replace} />}
            </div>
          </SettingsGroup>
        </>
      ) : (
        <ErrorNote text={error} />
      )}
    </>
  );
}

/**
 * The page's `change`, as its children receive it. The name identifies the action, so that a
 * button can ask for its state under the same name. The promise passes on the boolean from
 * `actions.run`.
 */
type Change = (name: string, call: () => Promise<VoicesStatus>, success?: string) => Promise<boolean>;

/**
 * The owner gets the picker, everyone else only the name of the language. That name comes from the
 * loaded list if it has the code, otherwise from `languageName`.
 */
function LanguageGroup({ status, change }: { status: VoicesStatus; change: Change }) {
  const isOwner = useIsOwner();
  // Saving a key that connects another provider raises this number, for example from 1 to 2, and
  // `useLoaded` gets a different value.
  const connected = status.provider.filter((provider) => provider.connected).length;
  // The available languages depend on the connected providers.
  const languages = useLoaded('languages', api.voiceLanguages, connected);
  // Keeps loading and failure apart. Data wins even if there is an error as well; an error without
  // data gives an empty list, so the picker stops showing its spinner; with neither, the list
  // stays undefined, which the picker takes as loading.
  const list = languages.data ?? (languages.error ? [] : undefined);
  return (
    <SettingsGroup
      title="Hauptsprache"
      description="Norvd weist nur Stimmen zu, die diese Sprache sprechen — muttersprachliche zuerst. Gilt auch für die Spracherkennung im Anruf."
    >
      {isOwner ? (
        <VoiceLanguagePicker
          languages={list}
          value={status.language}
          onChoice={({ code, name }) =>
            void change('language', () => api.setVoiceLanguage(code), `Hauptsprache: ${name}`)
          }
        />
      ) : (
        <p>{list?.find(({ code }) => code === status.language)?.name ?? languageName(status.language)}</p>
      )}
    </SettingsGroup>
  );
}

interface ProviderProps {
  provider: VoiceProviderStatus;
  /**
   * Follows from comparing the id with the status's `default`, so it changes only once a new
   * status has arrived.
   */
  isDefault: boolean;
  /**
   * The one instance of the page, shared by all cards. Action names must therefore contain the
   * provider's id.
   */
  actions: Actions;
  change: Change;
}

/**
 * One provider's card. The preference button is a toggle: pressing it on the preferred provider
 * sends null instead of an id. It passes no success text, since the button's own look shows the
 * result. The key form appears only for catalog providers; for the owner's own ones the key is
 * entered when they are added.
 */
function Provider({ provider, isDefault, actions, change }: ProviderProps) {
  const isOwner = useIsOwner();
  const { id, name, kind, connected, help } = provider;
  // Differs from the plain id, under which the key form runs, so that the two actions of a card
  // have separate states.
  const prefer = `prefer ${id}`;
  return (
    <div className="grid gap-3 rounded-card border border-line bg-raised px-4 py-3">
      <div className="ui-row items-center gap-2">
        <div className="ui-row-field">
          <p className="font-medium wrap-anywhere">{name}</p>
          {help && <p className="text-label text-pretty text-text-3">{help}</p>}
        </div>
        {connected ? (
          <ToneBadge tone="done">verbunden</ToneBadge>
        ) : (
          <ToneBadge tone="waiting">Key fehlt</ToneBadge>
        )}
        {isOwner ? (
          <Button
            size="sm"
            variant={isDefault ? 'primary' : 'outline'}
            aria-pressed={isDefault}
            aria-label={`${name} ${isDefault ? 'bevorzugt' : 'bevorzugen'}`}
            {...actions.button(prefer)}
            onClick={() => void change(prefer, () => api.setDefaultVoice(isDefault ? null : id))}
          >
            {isDefault ? 'bevorzugt' : 'bevorzugen'}
          </Button>
        ) : (
          isDefault && <ToneBadge showDot={false}>bevorzugt</ToneBadge>
        )}
      </div>
      {isOwner && kind === 'catalog' && (
        <KeyForm
          label={`API-Key für ${name}`}
          placeholder={connected ? 'Key ersetzen …' : 'API-Key'}
          {...actions.button(id)}
          onSave={(key) => change(id, () => api.setVoicesKey(id, key), 'Key hinterlegt')}
        />
      )}
    </div>
  );
}

/**
 * Two buttons that open the form for one kind each. The form runs its own action and delivers a
 * finished status, so this takes the page's `replace` directly and doesn't go through `change`.
 */
function CustomProviders({ onStatus }: { onStatus: (status: VoicesStatus) => void }) {
  // Null while no form is open. Pressing the button of the open kind again changes nothing; the
  // form closes only through `done`.
  const [kind, setKind] = useState<CustomProvider['kind'] | null>(null);
  return (
    <>
      <div className="flex flex-wrap gap-2">
        <Button aria-expanded={kind === 'openai-compatible'} onClick={() => setKind('openai-compatible')}>
          <PlusIcon aria-hidden />
          OpenAI-kompatibel
        </Button>
        <Button aria-expanded={kind === 'template'} onClick={() => setKind('template')}>
          <PlusIcon aria-hidden />
          Eigene HTTP-Vorlage
        </Button>
      </div>
      {kind && (
        <CustomVoiceProviderForm
          key={kind}
          kind={kind}
          done={(status) => {
            // Cancelling passes no status, and the one on the page then stays.
            if (status) onStatus(status);
            // Closes the form in both cases. Its texts, including a typed key, are dropped with
            // it.
            setKind(null);
          }}
        />
      )}
    </>
  );
}
