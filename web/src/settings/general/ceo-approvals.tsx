/*
 * Lets the person hand certain kinds of approval to the CEO agent and take back individual
 * permissions given earlier. Two things are shown: `effects`, the general switches, and `grants`,
 * each tied to one effect and one target. Both come from the app store, and changes go to the API.
 * Nothing here updates the store or keeps a local copy, so the switches and the list change only
 * when the store does.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { CeoApprovalEffect, CeoGrant } from '@norv/shared/records/approval';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { SwitchLine } from '../../widgets/forms/switch-line.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { CEO_APPROVAL_TARGETS } from '../../widgets/records/approvals.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';

/**
 * Each phrase is the beginning of a line that `grantText` completes with the target, so it has to
 * end in a preposition that fits a name after it.
 */
const GRANT_WORDS: Record<CeoApprovalEffect, string> = {
  communicate: 'Mails an',
  publish: 'Veröffentlichen mit',
  'modify-external': 'Extern ändern mit',
};

/** Settings for approvals that the CEO may decide for the person. Renders nothing when there is no CEO. */
export function CeoApprovalsSettings() {
  // The shared `emptyList` keeps the selector's result identical between calls while the app state
  // is missing. A literal `[]` would be a new array each time and look like a change.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const approvals = useAppStore(({ app }) => app?.ceoApprovals);
  const actions = useActions();
  const ceo = agents.find(({ id }) => isCeo(id));
  // Covers both a team without a CEO and a store that has not been filled yet. All hooks are above
  // it, as React requires.
  if (!ceo || !approvals) return null;
  const { effects, grants } = approvals;

  // The effect's id is also the key of the action. The label is needed only for the success
  // message.
  function toggle(effect: CeoApprovalEffect, label: string, on: boolean): void {
    // Taking the effect out first serves both directions: switching off sends the remainder,
    // switching on appends the effect exactly once, even if it was already there. With
    // ["communicate"], turning "publish" on sends ["communicate", "publish"], and turning
    // "communicate" off sends [].
    const others = effects.filter((other) => other !== effect);
    void actions.run(effect, async () => {
      // The call carries the complete list, not the difference. Two overlapping toggles would both
      // start from the same rendered `effects`, and the later one would undo the earlier; for this
      // reason the switches are all marked busy while any action runs.
      await api.setCeoApprovals({ effects: on ? [...others, effect] : others });
      // `ceo` needs the optional access although the component has already returned without one:
      // TypeScript does not carry that narrowing into a hoisted function declaration.
      toast.success(
        on ? `${theAgent(ceo?.name ?? '', 'start')} entscheidet jetzt auch: ${label}` : 'Wieder bei dir',
      );
    });
  }

  // Used for the visible line and for the button's accessible name, so that several "Entfernen"
  // buttons can be told apart by a screen reader.
  function grantText({ effect, target, agentId }: CeoGrant): string {
    const agent = byId(agents, agentId);
    // The agent is named only if it is still found in the list; for a deleted one the line ends
    // after the target, as in "Veröffentlichen mit Blog" instead of "Veröffentlichen mit Blog ·
    // Mia".
    return `${GRANT_WORDS[effect]} ${target}${agent ? ` · ${agent.name}` : ''}`;
  }

  return (
    <SettingsGroup
      title={`${theAgent(ceo.name, 'start')} entscheidet Freigaben`}
      description={`Was ${theAgent(ceo.name)} in Aufträgen für dich freigeben oder ablehnen darf — mit Begründung auf der Karte. Er prüft jede Karte selbst; ist er unsicher, bleibt sie bei dir. Dafür liest er den Auftrag, dein Gedächtnis und bei Aufträgen aus einem Direktchat die letzten zehn Nachrichten dieses Chats. Nie: Löschen, Geld, Rechte, Produktion, Rechtliches, Mein Rechner, Werkzeuge mit „immer fragen“, Aufträge von außen, aus Runden oder von Agenten vergeben, Beobachter (L0), Agenten im Inkognito-Modus — höchstens drei Prüfungen je Auftrag und zwanzig je Tag.`}
    >
      <SettingsList>
        {CEO_APPROVAL_TARGETS.map(({ id, label, text }) => (
          <SwitchLine
            key={id}
            title={label}
            text={text}
            label={`${theAgent(ceo.name, 'start')} entscheidet: ${label}`}
            checked={effects.includes(id)}
            busy={actions.isBusy}
            onChange={(on) => toggle(id, label, on)}
          />
        ))}
      </SettingsList>
      {grants.length > 0 && (
        <div className="mt-4">
          <p className="text-ui font-medium">Der CEO entscheidet für dich</p>
          <p className="mb-2 text-label text-text-3">
            Nur das, was du ihm mit „Ja“ überlassen hast — jeweils für dieses Ziel.
          </p>
          <SettingsList>
            {grants.map((grant) => (
              <div key={grant.id} className="ui-row items-center gap-x-3 gap-y-1 px-4 py-2">
                <span className="ui-row-text wrap-anywhere">{grantText(grant)}</span>
                <Button
                  size="sm"
                  aria-label={`Vollmacht entfernen: ${grantText(grant)}`}
                  {...actions.button(grant.id)}
                  onClick={() =>
                    void actions.run(grant.id, async () => {
                      // Removes this one grant by its id and leaves the general switches above as
                      // they are. The message follows only after the daemon has confirmed, because
                      // a rejected call skips it.
                      await api.removeCeoGrant(grant.id);
                      toast.success('Wieder bei dir');
                    })
                  }
                >
                  Entfernen
                </Button>
              </div>
            ))}
          </SettingsList>
        </div>
      )}
    </SettingsGroup>
  );
}
