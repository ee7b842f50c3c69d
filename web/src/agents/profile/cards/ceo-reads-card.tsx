/*
 * Shows a switch that decides whether the CEO may read the person's chat with one agent. The store
 * holds the ids of the agents whose chats are read, and the switch is on when this agent's id is
 * among them. A change goes to the API, its answer goes to setCeoReadsState, and a toast confirms
 * it.
 */
import type { Agent } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { setCeoReadsState } from '../../../client/loading/loaders.ts';
import { useAppStore } from '../../../client/store.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { SwitchLine } from '../../../widgets/forms/switch-line.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';

/** Setting that allows the CEO to read the person's chat with the agent. */
export function CeoReadsCard({ agent: { id, name, incognito } }: { agent: Agent }) {
  const ceoName = useAppStore(({ app }) => app?.agents.find((agent) => isCeo(agent.id))?.name);
  const ceoReads = useAppStore(({ app }) => app?.ceoReads);
  const actions = useActions();
  // The card is left out without a CEO in the agent list, on the CEO's own profile, while the list
  // of ids isn't there yet, and for incognito agents. This return has to stay below the hooks,
  // because React needs them to run in the same order on every render.
  if (!ceoName || isCeo(id) || !Array.isArray(ceoReads) || incognito) return null;
  const isOn = ceoReads.includes(id);
  const ceo = theAgent(ceoName);
  // This form opens a sentence, while the one above stands inside one.
  const ceoAtStart = theAgent(ceoName, 'start');

  async function change(on: boolean): Promise<void> {
    // The new list comes from the API's answer and isn't worked out here. If the request fails,
    // setCeoReadsState isn't reached and the list stays as it was.
    const isDone = await actions.run('reads', async () => setCeoReadsState(await api.setCeoReads(id, on)));
    if (isDone) toast.success(on ? `${ceoAtStart} liest jetzt mit` : `${ceoAtStart} liest nicht mehr mit`);
  }

  return (
    <SectionCard
      title="CEO liest mit"
      description={`Ob ${ceo} deinen Chat mit ${name} lesen darf. Nur lesen — Karten entscheidest weiter du.`}
    >
      <div className="-mx-4 -mb-4 border-t border-line">
        <SwitchLine
          title={`${ceoAtStart} liest deinen Chat mit ${name} mit`}
          text={
            isOn
              ? `${ceoAtStart} sieht, was du ${name} schreibst und was dort auf dich wartet (Merken-Vorschläge, Freigaben, Rückfragen) — und brieft ${name} danach. Andere Menschen und ihre Chats bleiben außen vor.`
              : `${ceoAtStart} sieht diesen Chat nicht. Schalte es ein, wenn ${ceo} dir zu Karten von ${name} raten oder beim nächsten Auftrag wissen soll, was du ${name} gesagt hast.`
          }
          label={`${ceoAtStart} liest mit`}
          checked={isOn}
          busy={actions.isBusy}
          onChange={(on) => void change(on)}
        />
      </div>
    </SectionCard>
  );
}
