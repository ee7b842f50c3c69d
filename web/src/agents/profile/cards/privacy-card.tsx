/*
 * Shows who can use an agent and whether its chats are remembered, and lets the person entitled to
 * it change both. Switching to private and leaving incognito are saved at once, while the two
 * opposite steps first open a dialog, because they can't be fully undone. Every change goes
 * through change(), under one action name that also covers counting the facts for the first
 * dialog. People who may not decide see notes in place of switches.
 */
import type { Agent } from '@norv/shared/records/agent';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { isCeo } from '@norv/shared/team/people';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { agentMemory } from '../../../client/memory-files.ts';
import { factsOf } from '../../../client/rules/facts.ts';
import { useIsMultiUser, useIsOwner, useMyUserId } from '../../../client/selectors.ts';
import { AlertDialog } from '../../../ui/layers/alert-dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { SwitchLine } from '../../../widgets/forms/switch-line.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';

export interface PrivacyCardProps {
  agent: Agent;
  /**
   * Called from the dialog about opening the agent, so the person can look through the memory
   * before deciding.
   */
  showMemory: () => void;
}

/** Settings for who can use the agent, and whether it remembers its chats. */
export function PrivacyCard({ agent, showMemory }: PrivacyCardProps) {
  const { id, name, incognito } = agent;
  const isMultiUser = useIsMultiUser();
  // The right belongs to the person who owns this agent. It's separate from isOwner below, which
  // only affects the wording of the dialog.
  const mayDecide = agentOwner(agent) === useMyUserId();
  const isOwner = useIsOwner();
  const actions = useActions();
  /** The number of facts in the agent's memory, while the dialog asks whether to open it. */
  const [factsToOpen, setFactsToOpen] = useState<number | null>(null);
  // True while the dialog about switching to incognito is open. The switch itself stays off until
  // the change is confirmed and saved.
  const [isHiding, setIsHiding] = useState(false);
  const isPrivate = agent.visibility === 'private';
  // Hides the card for the CEO, and for people who can't decide when there is nothing to tell
  // them. For example, a colleague looking at a shared agent that isn't incognito sees no card; if
  // it is incognito, the card appears with that one note.
  if (isCeo(id) || (!mayDecide && !isPrivate && !incognito)) return null;

  // Takes just the fields to change, and shows the given text only after the save succeeded.
  async function change(changes: Partial<Agent>, success: string): Promise<void> {
    if (await actions.run('privacy', () => api.updateAgent(id, changes))) toast.success(success);
  }

  /**
   * Asks first, because everybody then reads the agent's files and their history, and a member can't take that back.
   */
  function askToOpen(): void {
    // Reading the memory runs as an action, so the switches are busy meanwhile. If the read fails,
    // the count isn't set and the dialog stays closed.
    void actions.run('privacy', async () => {
      // A count of 0 opens the dialog too, because its open state compares with null and not with
      // a falsy value.
      setFactsToOpen(factsOf(await agentMemory(id).read()).length);
    });
  }

  // The row for privacy needs a second user to make sense, so someone working alone sees it only
  // if the agent is already private. The dialogs sit outside the rows and are opened by state.
  return (
    <SectionCard
      title="Privat und Inkognito"
      description={`Für wen ${name} da ist und was von den Chats hängen bleibt.`}
    >
      <div className="-mx-4 -mb-4 divide-y divide-line border-t border-line">
        {(isPrivate || (mayDecide && isMultiUser)) && (
          <PrivacyRow
            label="Privat"
            text="Nur du siehst ihn, nutzt ihn und sprichst mit ihm — andere Menschen im Team sehen ihn nicht."
            note="Dieser Agent ist privat — nur sein Mensch sieht und nutzt ihn."
            isOn={isPrivate}
            mayDecide={mayDecide}
            isBusy={actions.isBusy}
            onChange={(on) => (on ? void change({ visibility: 'private' }, 'Jetzt privat') : askToOpen())}
          />
        )}
        {(mayDecide || incognito) && (
          <PrivacyRow
            label="Inkognito"
            text="Chats mit ihm landen nicht im gemeinsamen Gedächtnis, er lernt nichts daraus und sie erscheinen nicht in der Suche. Die Chats selbst bleiben, bis du sie löschst."
            note="Dieser Agent ist inkognito — seine Chats landen nicht im gemeinsamen Gedächtnis und nicht in der Suche."
            isOn={incognito}
            mayDecide={mayDecide}
            isBusy={actions.isBusy}
            onChange={(on) =>
              on ? setIsHiding(true) : void change({ incognito: false }, 'Nicht mehr inkognito')
            }
          />
        )}
      </div>
      <AlertDialog
        open={factsToOpen !== null}
        onOpenChange={(open) => !open && setFactsToOpen(null)}
        title={`${name} für alle öffnen?`}
        text={openingText(name, factsToOpen ?? 0, isOwner)}
        confirmLabel="Für alle öffnen"
        look={{ label: 'Gedächtnis ansehen', onClick: showMemory }}
        onConfirm={() => void change({ visibility: 'norv' }, 'Wieder für das ganze Team')}
      />
      <AlertDialog
        open={isHiding}
        onOpenChange={setIsHiding}
        title={`${name} inkognito schalten?`}
        text={`Die bisherigen Chats und Aufträge mit ${name} verschwinden dann aus dem Gedächtnis, in dem Agenten suchen, auch für die anderen im Team. Sie kommen nicht zurück, wenn du Inkognito wieder ausschaltest. Die Chats selbst und gemerkte Fakten bleiben.`}
        confirmLabel="Inkognito schalten"
        destructive
        onConfirm={() => void change({ incognito: true }, 'Jetzt inkognito')}
      />
    </SectionCard>
  );
}

/**
 * Builds the warning for opening an agent to the team. With 1 fact it says "1 Eintrag", with 0 or
 * 5 it says "0 Einträge" or "5 Einträge".
 */
function openingText(name: string, facts: number, isOwner: boolean): string {
  const entries = facts === 1 ? '1 Eintrag' : `${facts} Einträge`;
  const text = `Alle im Team lesen dann die Stellenbeschreibung von ${name}, das Gedächtnis (${entries}) und den Verlauf, in dem auch Gelöschtes steht.`;
  // Someone other than the owner also learns that the step is final for them and that the memory
  // is then out of their hands.
  return isOwner
    ? text
    : `${text} Du kannst das nicht zurücknehmen, und das Gedächtnis ändert dann nur der Besitzer.`;
}

interface PrivacyRowProps {
  label: string;
  text: string;
  /** Shown to people who can't change the setting. */
  note: string;
  isOn: boolean;
  mayDecide: boolean;
  isBusy: boolean;
  onChange: (on: boolean) => void;
}

/**
 * One setting as a switch, or as a plain note for people who may not change it. The text speaks to
 * the person who decides, the note to everybody else.
 */
function PrivacyRow({ label, text, note, isOn, mayDecide, isBusy, onChange }: PrivacyRowProps) {
  if (!mayDecide) return <p className="px-4 py-3 text-pretty text-text-2">{note}</p>;
  return (
    <SwitchLine title={label} text={text} label={label} checked={isOn} busy={isBusy} onChange={onChange} />
  );
}
