/*
 * Builds the settings page about the person: their name, the import from other tools, the notes,
 * the remembered facts and a short list of rules. The name field and the notes editor load and
 * save by themselves, while facts and rules are loaded here with `useLoaded`. The import button
 * only changes shared state through `openMemoryImport`; the dialog is not rendered on this page.
 * Facts can be deleted here, whereas rules are only shown, with a button that leads to their own
 * page.
 */
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useAppStore } from '../../client/store.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { Trash2Icon, UploadIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { openMemoryImport } from './import/open.ts';
import { OwnerNameField } from './owner-name-field.tsx';
import { PersonNotesEditor } from './person-notes-editor.tsx';

/** The settings page with the agents' knowledge about the person. */
export function AboutYouSection() {
  return (
    <>
      <SettingsGroup
        title="Dein Name"
        description="So sprechen dich deine Agenten an — im Chat, im Anruf und in Stimmproben. Leer lassen: sie sprechen dich ohne Namen an."
      >
        <OwnerNameField />
      </SettingsGroup>
      <SettingsGroup
        title="Gedächtnis aus anderen KI-Tools"
        description="Was ChatGPT, Claude, Gemini oder deine CLAUDE.md schon über dich wissen — einmal übernehmen, statt alles neu zu erzählen."
      >
        <Button onClick={openMemoryImport}>
          <UploadIcon aria-hidden />
          Gedächtnis importieren
        </Button>
      </SettingsGroup>
      <PersonNotesEditor />
      <RememberedFacts />
      <RulesSummary />
    </>
  );
}

/**
 * Lists the remembered facts and lets the person delete them one by one. While there is no data it
 * shows either the error or the spinner; once facts are there, an error no longer hides them.
 */
function RememberedFacts() {
  // Passed to the loader along with the key, so the list is tied to the current version of the
  // memory and not only to the first time the page was opened.
  const version = useAppStore((state) => state.memoryVersion);
  const { data: facts, error, replace, reload } = useLoaded('facts', api.myFacts, version);
  const actions = useActions();
  return (
    <SettingsGroup
      title="Was Norvd sich aus deinen Chats gemerkt hat"
      description="Norvd liest mit, was du erzählst, und merkt sich Wichtiges. Was falsch oder unnötig ist, löschst du hier."
    >
      {!facts && (error ? <ErrorNote text={error} /> : <Spinner label="Fakten werden geladen" />)}
      {facts?.length === 0 && <p className="text-ui text-text-3">Noch nichts gemerkt.</p>}
      {facts && facts.length > 0 && (
        <SettingsList>
          {facts.map(({ id, text }) => (
            <div key={id} className="ui-row items-start gap-x-3 py-1.5 pr-2 pl-4">
              <span className="ui-row-text self-center py-1 wrap-anywhere">{text}</span>
              <IconButton
                size="sm"
                label="Vergessen"
                of={text}
                {...actions.button(id)}
                className="ml-auto"
                onClick={() =>
                  void actions.run(id, async () => {
                    // The fact's id is also the key of the action, which links the running request
                    // to the button of this row. The list changes only after the server has
                    // answered, so a failed request leaves the fact visible.
                    const { note } = await api.forgetFact(id);
                    if (note) toast.success(note);
                    // Removes the row at once instead of waiting for the reload. `facts` is the
                    // list from the render in which the button was clicked, so it may be out of
                    // date by now; the reload afterwards corrects that.
                    replace(facts.filter((fact) => fact.id !== id));
                    // Other entries may have been added meanwhile.
                    reload();
                  })
                }
              >
                <Trash2Icon aria-hidden />
              </IconButton>
            </div>
          ))}
        </SettingsList>
      )}
    </SettingsGroup>
  );
}

/**
 * Limits only what is shown: of 8 rules the first 5 appear, and the button below leads to the full
 * list.
 */
const SHOWN_RULES = 5;

function RulesSummary() {
  const { data, error } = useLoaded('rules', api.rules);
  // Stays `undefined` while loading, which keeps "Noch keine Regeln." from appearing before the
  // answer is there.
  const rules = data ?? (error ? [] : undefined);
  return (
    <SettingsGroup
      title="Deine Regeln"
      description="Wann Norvd dich fragen soll und welchen Zielen du vertraust — per Satz im Chat festgelegt."
    >
      {rules?.length === 0 && <p className="text-ui text-text-3">Noch keine Regeln.</p>}
      <ul className="grid gap-1 text-ui wrap-anywhere">
        {rules?.slice(0, SHOWN_RULES).map(({ id, sentence }) => (
          <li key={id}>{sentence}</li>
        ))}
      </ul>
      <Button size="sm" className="mt-3" onClick={() => openSettings('rules')}>
        Alle Regeln
      </Button>
    </SettingsGroup>
  );
}
