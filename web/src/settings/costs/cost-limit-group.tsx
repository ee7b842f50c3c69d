/*
 * Shows the monthly budget with a switch and an amount field, and below them how much of it is
 * spent. The values come from the store, and both controls send their change through `save`, which
 * reports the server's answer in a toast. They share one busy state, so while one change is being
 * saved, the other control is busy too. People who aren't the owner see the switch disabled and
 * the amount as plain text.
 */
import type { BudgetSettings } from '@norv/shared/records/settings';
import { api } from '../../client/api/index.ts';
import { formatEuro } from '../../client/format.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Switch } from '../../ui/controls/switch.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ShareBar } from '../../widgets/share-bar.tsx';
import { EuroAmountField } from './euro-amount-field.tsx';

/**
 * The total comes from the parent instead of the store. While it is undefined, the row with the
 * spent share is left out, but the limit itself still shows.
 */
export interface CostLimitGroupProps {
  /** The total costs of this month. Only the owner knows them. */
  totalEur: number | undefined;
}

/** The monthly cost limit of the whole workforce. Only the owner can change it. */
export function CostLimitGroup({ totalEur }: CostLimitGroupProps) {
  const budgets = useAppStore(({ app }) => app?.budgets);
  const isOwner = useIsOwner();
  const actions = useActions();
  // Renders nothing until the store holds a numeric budget. The check is for the type and not for
  // truthiness, so a budget of 0 still shows the group.
  if (typeof budgets?.monthlyEur !== 'number') return null;
  const { enabled, monthlyEur } = budgets;

  // No state to update here: an event brings the new settings into the store.
  const save = (changes: Partial<BudgetSettings>, success: (answer: BudgetSettings) => string) =>
    actions.run('save', async () => toast.success(success(await api.setBudgetSettings(changes))));

  // With the limit off, the amount stays visible and the owner can still edit it. Only the spent
  // row disappears, since there is no limit to compare with.
  return (
    <SettingsGroup
      title="Kostengrenzen"
      description={
        enabled
          ? 'Norvd startet keine neuen Läufe mehr, sobald die Kosten dieses Monats über alle Agenten und Menschen das Monatsbudget erreichen. Laufende Claude-Läufe hält es dann an; Codex, Grok und gleichzeitige Läufe können etwas überziehen.'
          : 'Aus: keine Grenze. Die Kosten zählt Norvd weiter.'
      }
      action={
        <Switch
          label="Kostengrenzen"
          checked={enabled}
          disabled={!isOwner}
          busy={actions.isBusy}
          onChange={(on) =>
            void save({ enabled: on }, (answer) =>
              answer.enabled
                ? 'Kostengrenzen an'
                : 'Kostengrenzen aus — kein Lauf wird mehr wegen Kosten gestoppt',
            )
          }
        />
      }
    >
      <SettingsList>
        <SettingsRow label="Monatsbudget">
          {isOwner ? (
            <EuroAmountField
              label="Monatsbudget"
              value={monthlyEur}
              busy={actions.isBusy}
              onSave={(amount) =>
                save(
                  { monthlyEur: amount },
                  (answer) => `Kostengrenze: ${formatEuro(answer.monthlyEur)} pro Monat`,
                )
              }
            />
          ) : (
            formatEuro(monthlyEur)
          )}
        </SettingsRow>
        {enabled && totalEur !== undefined && <SpentRow totalEur={totalEur} budgetEur={monthlyEur} />}
      </SettingsList>
      {!isOwner && <p className="mt-2 text-label text-text-3">Die Kostengrenze stellt der Besitzer ein.</p>}
    </SettingsGroup>
  );
}

/**
 * The bar and the warning use the same share, so the warning appears exactly when the costs reach
 * the budget, not only when they exceed it.
 */
function SpentRow({ totalEur, budgetEur }: { totalEur: number; budgetEur: number }) {
  // 45 € of 60 € give 0.75, and 60 € of 60 € give 1, which shows the warning. A budget of 0 counts
  // as a share of 0, because dividing by it would give Infinity or NaN.
  const share = budgetEur > 0 ? totalEur / budgetEur : 0;
  return (
    <div className="grid gap-2 px-4 py-3">
      <p className="flex flex-wrap justify-between gap-x-4">
        <span className="text-text-3">Diesen Monat</span>
        <span className="tabular-nums">
          {formatEuro(totalEur)} von {formatEuro(budgetEur)}
        </span>
      </p>
      <ShareBar share={share} label="Anteil der Kostengrenze" />
      {share >= 1 && (
        <p className="text-pretty text-blocked">
          Erreicht — neue Läufe starten erst, wenn du die Grenze erhöhst (oder im nächsten Monat).
        </p>
      )}
    </div>
  );
}
