/*
 * Lets the person pick how large one agent's cards appear in the chat, or leave it at the general
 * setting. The select is controlled by the store's cardDisplay and keeps no state of its own, so
 * it shows a new choice once the store holds it. A choice goes straight to the API, and a rejected
 * request ends in an error toast.
 */
import { CARD_DENSITY_INFO, DEFAULT_CARD_DENSITY } from '@norv/shared/messages/card-display';
import type { Agent } from '@norv/shared/records/agent';
import type { CardDensity } from '@norv/shared/records/settings';
import { ofAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { useAppStore } from '../../../client/store.ts';
import { Select } from '../../../ui/controls/select.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { CARD_DENSITY_OPTIONS } from '../../../widgets/records/settings.tsx';
import { toastError } from '../../../widgets/toast-error.ts';

const LABEL = 'Karten im Chat';

/** Setting for the size of the agent's cards in the person's chats. */
export function CardSizeCard({ agent: { id, name } }: { agent: Agent }) {
  // Undefined until the app state is loaded; the fallbacks below then show the default density and
  // the "setting" option.
  const display = useAppStore(({ app }) => app?.cardDisplay);
  // Names the density that applies to an agent without its own entry. Such an agent has the value
  // "setting" in the select, and choosing that option again sends null as the density.
  const standard = CARD_DENSITY_INFO[display?.default ?? DEFAULT_CARD_DENSITY].label;

  return (
    <SectionCard
      title={LABEL}
      description={`Wie groß Aufträge, Freigaben, Rückfragen und Ergebnisse ${ofAgent(name)} im Chat stehen. Was auf dich wartet, bleibt immer groß.`}
    >
      <Select<CardDensity | 'setting'>
        label={LABEL}
        value={display?.agents[id] ?? 'setting'}
        onChange={(density) =>
          void api
            .setCardDisplay({ agentId: id, density: density === 'setting' ? null : density })
            .catch(toastError)
        }
        options={[
          { value: 'setting', label: `Wie eingestellt (${standard})` },
          ...CARD_DENSITY_OPTIONS.map((option) => ({
            value: option.id,
            label: `${option.label} — ${option.text}`,
          })),
        ]}
        className="w-full sm:max-w-md"
      />
    </SectionCard>
  );
}
