/*
 * Shows a switch for whether an agent looks at its new pages before it hands them over. The state
 * comes straight from the agent's artifactReview field, and change() sends the opposite through
 * updateAgent. There is no local copy, so the switch and its text follow the agent record.
 */
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { SwitchLine } from '../../../widgets/forms/switch-line.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';
import { useSettingLock } from '../../use-setting-lock.ts';

/**
 * Used as the visible title and as the switch's label, so both read the same.
 */
const LABEL = 'Sehprüfung: Seiten vor der Abgabe ansehen';

/** Setting for whether the agent reviews its new pages before the person sees them. */
export function PageReviewCard({ agent }: { agent: Agent }) {
  const { id, name, artifactReview } = agent;
  // The card receives this as its lock, which covers the artifactReview field alone.
  const lock = useSettingLock(agent, 'artifactReview');
  const actions = useActions();

  async function change(on: boolean): Promise<void> {
    // The success toast depends on the result of run(), so a refused change isn't announced as
    // saved.
    const isDone = await actions.run('review', () => api.updateAgent(id, { artifactReview: on }));
    if (isDone) toast.success(`Sehprüfung ${on ? 'an' : 'aus'}`);
  }

  return (
    <SectionCard
      title="Seiten"
      lock={lock}
      description={`Was ${theAgent(name)} mit neuen Seiten (Artefakten) macht, bevor du sie siehst.`}
    >
      <div className="-mx-4 -mb-4 border-t border-line">
        <SwitchLine
          title={LABEL}
          text={
            artifactReview
              ? `${theAgent(name, 'start')} sieht jede neue Seite einmal breit und schmal, hell und dunkel, und bessert sichtbare Fehler nach.`
              : 'Nur die Prüfung des Quelltexts — schneller, aber ohne Blick auf die fertige Seite.'
          }
          label={LABEL}
          checked={artifactReview}
          busy={actions.isBusy}
          onChange={(on) => void change(on)}
        />
      </div>
    </SectionCard>
  );
}
