/*
 * Lists the connectors an agent may use in its tasks and lets the person add or remove them. Both
 * actions pass a function from the old list to the new one to useQueuedChanges, which sends the
 * result through updateAgent and takes the stored list as its answer. The input text is separate
 * state, so a name can be typed while an earlier change is still being saved.
 */
import { levelRights } from '@norv/shared/approvals/levels';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { XIcon } from '../../../ui/icons.ts';
import { SavingNote } from '../../../widgets/forms/saving-note.tsx';
import { useQueuedChanges } from '../../../widgets/forms/use-queued-changes.ts';
import { SectionCard } from '../../../widgets/page.tsx';
import { OtherEditorsLine } from '../../../widgets/records/other-editors.tsx';
import { connectorSuggestions } from '../../profile.ts';
import { useSettingLock } from '../../use-setting-lock.ts';
import { SuggestionInput } from '../suggestion-input.tsx';

/** Settings for the connectors of the person's account that the agent may use in its tasks. */
export function ConnectorsCard({ agent }: { agent: Agent }) {
  // The account is the owner's, so no agent gets its connectors in other people's tasks.
  const where = useIsOwner() ? 'in Aufträgen' : 'nur in Aufträgen des Besitzers';
  const { id, name, level, connectors } = agent;
  const lock = useSettingLock(agent, 'connectors');
  // A change is a function, not a finished list, so it's applied to the newest list at the time of
  // saving. Sending a list computed at the click could drop an entry that an earlier queued change
  // had added.
  const list = useQueuedChanges<string[]>(connectors, async (change, newest) => {
    const stored = await api.updateAgent(id, { connectors: change(newest) });
    return stored.connectors;
  });
  // Holds the name being typed. While it isn't empty, the line about other editors is shown too.
  const [text, setText] = useState('');

  // Runs on Enter and on the button. The button is disabled for blank text but Enter isn't, so the
  // check for an empty name has to be here as well.
  async function add(): Promise<void> {
    const added = text.trim();
    // Compares with the list on display. A name that is already there is ignored and stays in the
    // field.
    const isKnown = list.value.some((connector) => isSame(connector, added));
    if (!added || isKnown) return;
    // Emptied before the request, so the next name can be typed at once.
    setText('');
    // Checks for the name again, because the list at this point can differ from the one checked
    // above. Returning the list unchanged avoids a second entry.
    const isSaved = await list.change((now) =>
      now.some((connector) => isSame(connector, added)) ? now : [...now, added],
    );
    // Return a refused name to the field, unless the person is typing another one.
    if (!isSaved) setText((now) => now || added);
  }

  return (
    <SectionCard
      title="Zugänge"
      lock={lock}
      description={`Konnektoren des Claude-Kontos — im Web stehen sie dort unter „Einstellungen › Connectoren“. ${theAgent(name, 'start')} darf sie ${where} benutzen. Web + eigener Arbeitsordner hat jeder Agent. Stufe ${level}: ${levelRights(level)}`}
      bodyClassName="grid gap-3"
    >
      {list.value.length === 0 ? (
        <p className="text-text-3">Noch keine.</p>
      ) : (
        <ul className="flex flex-wrap gap-2">
          {list.value.map((connector) => (
            <li
              key={connector}
              className="flex min-w-0 items-center gap-1 rounded-control border border-line py-0.5 pr-0.5 pl-2.5"
            >
              <span className="min-w-0 wrap-anywhere">{connector}</span>
              <IconButton
                size="xs"
                label={`${connector} entfernen`}
                tooltip="Entfernen"
                onClick={() => void list.change((now) => now.filter((other) => other !== connector))}
              >
                <XIcon aria-hidden />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <SavingNote isSaving={list.isSaving} />
      {text && <OtherEditorsLine agent={agent} />}
      <div className="ui-row gap-2">
        <SuggestionInput
          label="Konnektor hinzufügen"
          placeholder="Konnektor hinzufügen, z. B. Gmail"
          value={text}
          onChange={setText}
          onEnter={() => void add()}
          suggestions={connectorSuggestions(list.value)}
          className="ui-row-field"
        />
        <Button disabled={!text.trim()} onClick={() => void add()}>
          Hinzufügen
        </Button>
      </div>
    </SectionCard>
  );
}

/**
 * Ignores upper and lower case when adding: with "Gmail" in the list, "gmail" counts as known.
 * Removing compares exactly, as it starts from the listed name itself.
 */
function isSame(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
