/*
 * Collects the parts of a new rule and passes them to `onAdd`, which does the saving. Fields left
 * open are omitted from the rule instead of being sent with a placeholder. The answer of `onAdd`
 * decides whether the input is cleared or kept for another try.
 */
import type { NewRule } from '@norv/shared/api/rules';
import { EFFECT_LABEL } from '@norv/shared/approvals/effects';
import type { Effect } from '@norv/shared/records/approval';
import type { RuleAction } from '@norv/shared/records/rules';
import { type FormEvent, useState } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';

/**
 * Also used in the description of the rules page. Names ending in `.example` are reserved for
 * examples, so this can't be a real customer's domain.
 */
export const EXAMPLE_DOMAIN = 'kunde.example';

/** The effects that a rule can cover. Reading needs no rule, and hard effects always ask. */
const RULE_EFFECT_CHOICES: readonly Effect[] = ['communicate', 'publish', 'modify-external', 'internal'];

/** The value for "any effect" or "any agent", because the entries of a select can't have an empty value. */
const ANY = '__any';

/**
 * Shown below the fields for the chosen action. The `Record` type demands a text for each action,
 * so a new one can't be forgotten.
 */
const HELP: Record<RuleAction, string> = {
  ask: 'Fragt dich immer, auch im Autopilot und trotz gemerktem „immer“. Ziel oder Wirkung reicht.',
  trust:
    'Braucht für dieses Ziel keine Karte mehr, wo du sonst „immer“ erlauben könntest. Nie bei Löschen, Geld, Rechten, Live-Systemen und Recht. Ein Ziel ist nötig.',
};

export interface NewRuleFormProps {
  /** Whether the form is shown. Its input is kept while it is closed. */
  isOpen: boolean;
  /** The state of the button that adds the rule. */
  button: { busy: boolean; disabled: boolean };
  /**
   * Resolves to true if the rule was added. After false, the form keeps its input.
   */
  onAdd: (rule: NewRule) => Promise<boolean>;
  onCancel: () => void;
}

export function NewRuleForm({ isOpen, button, onAdd, onCancel }: NewRuleFormProps) {
  // Until the app's data has arrived, the list is empty and the select offers only the entry for
  // all agents.
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const [action, setAction] = useState<RuleAction>('ask');
  const [target, setTarget] = useState('');
  const [effect, setEffect] = useState<Effect | typeof ANY>(ANY);
  const [agentId, setAgentId] = useState(ANY);
  // Must come after the hooks, which React needs in the same order on each render. The component
  // stays mounted, which is why the input survives closing.
  if (!isOpen) return null;

  async function add(event: FormEvent): Promise<void> {
    // Otherwise the browser would submit the form itself and reload the page.
    event.preventDefault();
    // The target ` kunde.example ` with nothing else chosen becomes `{ action: 'ask', target:
    // 'kunde.example' }`. A target of spaces only is left out.
    const added = await onAdd({
      action,
      ...(target.trim() && { target: target.trim() }),
      ...(effect !== ANY && { effect }),
      ...(agentId !== ANY && { agentId }),
    });
    if (!added) return;
    // Action and agent keep their values, so the next rule starts with them.
    setTarget('');
    setEffect(ANY);
  }

  return (
    <form
      onSubmit={(event) => void add(event)}
      className="mb-3 grid gap-3 rounded-card border border-line bg-raised p-3 sm:grid-cols-2"
    >
      <Select<RuleAction>
        label="Aktion"
        value={action}
        onChange={setAction}
        options={[
          { value: 'ask', label: 'Immer fragen' },
          { value: 'trust', label: 'Vertrauen' },
        ]}
      />
      <Input
        aria-label="Ziel"
        placeholder={`Adresse oder Domain, z. B. ${EXAMPLE_DOMAIN}`}
        autoComplete="off"
        autoCapitalize="none"
        spellCheck={false}
        value={target}
        onChange={(event) => setTarget(event.target.value)}
      />
      <Select
        label="Wirkung"
        value={effect}
        onChange={setEffect}
        options={[
          { value: ANY, label: 'Jede Wirkung' },
          ...RULE_EFFECT_CHOICES.map((value) => ({ value, label: EFFECT_LABEL[value] })),
        ]}
      />
      <Select
        label="Agent"
        value={agentId}
        onChange={setAgentId}
        options={[
          { value: ANY, label: 'Alle meine Agenten' },
          ...agents.map(({ id, name }) => ({ value: id, label: name })),
        ]}
      />
      <p className="text-label text-pretty text-text-3 sm:col-span-2">{HELP[action]}</p>
      <div className="flex flex-wrap gap-2 sm:col-span-2">
        <Button type="submit" variant="primary" {...button}>
          Anlegen
        </Button>
        <Button onClick={onCancel}>Abbrechen</Button>
      </div>
    </form>
  );
}
