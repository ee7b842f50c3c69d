/*
 * Shows the rules of the person, the approvals they have had remembered, and rules that belong to
 * other screens. The data comes from two requests, one for the rules and one for an overview with
 * everything else. Changes go through `change`, which runs the request under a name and loads both
 * again if it succeeded. The delete buttons and the form's button look up their state under the
 * same name, so the two strings must match.
 */
import { EFFECT_LABEL } from '@norv/shared/approvals/effects';
import type { ApprovalRule, RuleAction, RuleGrantRow, RuleOverview } from '@norv/shared/records/rules';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { navigate } from '../../client/router.ts';
import { closeSettings, openSettings } from '../../shell/settings-page.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { PlusIcon, Trash2Icon } from '../../ui/icons.ts';
import { type Actions, useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { EXAMPLE_DOMAIN, NewRuleForm } from './new-rule-form.tsx';

/** Labels for the rules of single tools, which are set in the apps' settings. */
const TOOL_RULE_LABELS: Partial<Record<string, string>> = {
  allow: 'erlauben',
  ask: 'immer fragen',
  block: 'gesperrt',
};

/** The settings page about the person's rules: when agents must always ask, and what they may do without asking. */
export function RulesSection() {
  // The two requests are independent: the rules can be shown while the overview is still loading.
  // The groups that need the overview stay empty or hidden until then.
  const rules = useLoaded('rules', api.rules);
  const overview = useLoaded('overview', api.rulesOverview);
  // Shared by the form and all rows, so that a button finds the state of a request that was
  // started here.
  const actions = useActions();
  const [isAdding, setIsAdding] = useState(false);

  /** Runs a change, and loads all rules again afterwards. */
  async function change(name: string, request: () => Promise<unknown>): Promise<boolean> {
    // The name identifies the request, such as `add` or `remove/` with the rule's id. If it
    // doesn't succeed, the lists stay as they are.
    const done = await actions.run(name, request);
    if (done) {
      // The rows show only loaded data, so without this a removed rule would stay visible. Nothing
      // waits for the new data: `change` may resolve before it arrives.
      rules.reload();
      overview.reload();
    }
    return done;
  }

  // An error or the spinner appears only while there are no rules to show. The note about having
  // no rules is hidden while the form is open. Changing a rule's action runs under the plain id
  // and removing it under `remove/` plus the id, so a change of action isn't reported under the
  // delete button's name.
  return (
    <>
      <SettingsGroup
        title="Deine Regeln"
        description={`Sag Norvd einmal, wann du gefragt werden willst und wem du vertraust — am einfachsten im Chat: „Mails an ${EXAMPLE_DOMAIN} immer erst mir zeigen.“ Die Regeln gelten nur für deine Arbeit.`}
        action={
          <Button size="sm" aria-expanded={isAdding} onClick={() => setIsAdding(!isAdding)}>
            <PlusIcon aria-hidden />
            Regel hinzufügen
          </Button>
        }
      >
        <NewRuleForm
          isOpen={isAdding}
          button={actions.button('add')}
          onCancel={() => setIsAdding(false)}
          onAdd={async (rule) => {
            const added = await change('add', () => api.addRule(rule));
            // Closes the form only after success, so a rejected rule can be corrected. The form
            // stays mounted and can still clear its fields afterwards.
            if (added) setIsAdding(false);
            // The form needs the answer to decide whether to clear its input.
            return added;
          }}
        />
        {!rules.data &&
          (rules.error ? <ErrorNote text={rules.error} /> : <Spinner label="Regeln werden geladen" />)}
        {rules.data?.length === 0 && !isAdding && (
          <p className="text-ui text-text-3">Noch keine Regeln. Norvd fragt nach Stufe und Werkzeug.</p>
        )}
        {rules.data && rules.data.length > 0 && (
          <SettingsList>
            {rules.data.map((rule) => (
              <RuleRow
                key={rule.id}
                rule={rule}
                actions={actions}
                onSet={(action) => void change(rule.id, () => api.setRule(rule.id, { action }))}
                onRemove={() => void change(`remove/${rule.id}`, () => api.removeRule(rule.id))}
              />
            ))}
          </SettingsList>
        )}
      </SettingsGroup>
      <SettingsGroup
        title="Gemerkte Freigaben"
        description="Wo du bei einer Karte „immer“ gewählt hast. Entfernen heißt: Norvd fragt wieder."
      >
        {overview.data && (
          <Grants
            overview={overview.data}
            actions={actions}
            onRemove={({ agentId, key }) =>
              void change(`grant/${agentId}/${key}`, () => api.removeGrant(agentId, key))
            }
          />
        )}
      </SettingsGroup>
      {overview.data && <SetElsewhere overview={overview.data} />}
    </>
  );
}

interface RuleRowProps {
  rule: ApprovalRule;
  actions: Actions;
  /**
   * Requests another action. The row doesn't store it, so the select follows `rule.action`, which
   * changes when the rules are loaded again.
   */
  onSet: (action: RuleAction) => void;
  onRemove: () => void;
}

function RuleRow({ rule, actions, onSet, onRemove }: RuleRowProps) {
  const { sentence, caveat, note, action, trustable } = rule;
  // „Vertraut“ is offered if the rule is trustable or already trusted; without the second
  // condition, the select would have no entry for its current value. With `trustable` false, a
  // trusted rule has two choices, but only „Immer fragen“ remains once it has been set to that and
  // loaded again.
  return (
    <div className="ui-row items-center gap-x-3 gap-y-2 px-4 py-2.5">
      <div className="ui-row-field basis-48 wrap-anywhere">
        <p>{sentence}</p>
        {caveat && <p className="text-label text-text-3">{caveat}</p>}
        {note && <p className="text-label text-text-3">„{note}“</p>}
      </div>
      <Select<RuleAction>
        size="sm"
        label={`Aktion der Regel: ${sentence}`}
        value={action}
        onChange={onSet}
        options={[
          { value: 'ask', label: 'Immer fragen' },
          ...(trustable || action === 'trust' ? [{ value: 'trust' as const, label: 'Vertraut' }] : []),
        ]}
        className="w-36"
      />
      <IconButton
        size="sm"
        label="Regel löschen"
        of={sentence}
        {...actions.button(`remove/${rule.id}`)}
        onClick={onRemove}
      >
        <Trash2Icon aria-hidden />
      </IconButton>
    </div>
  );
}

interface GrantsProps {
  overview: RuleOverview;
  actions: Actions;
  /**
   * Gets the whole row, because removing a grant takes both the agent's id and the key.
   */
  onRemove: (grant: RuleGrantRow) => void;
}

function Grants({ overview: { grants, owner }, actions, onRemove }: GrantsProps) {
  if (grants.length === 0) return <p className="text-ui text-text-3">Noch nichts gemerkt.</p>;
  // Agent and key together identify a row, since two agents may have a grant with the same key.
  // The name given to `actions.button` must equal the one in `RulesSection`, or the button
  // wouldn't show its own request. Shared grants apply to everyone, so only the owner gets a
  // button for them; others just see the label and the remark.
  return (
    <SettingsList>
      {grants.map((grant) => (
        <div key={`${grant.agentId}/${grant.key}`} className="ui-row items-center gap-x-3 gap-y-1 px-4 py-2">
          <div className="ui-row-text">
            <p title={grant.label} className="truncate">
              {grant.label}
            </p>
            <p className="text-label text-text-3">
              {grant.agentName}
              {grant.shared && ' · geteilt: gilt für alle Menschen'}
            </p>
          </div>
          {(owner || !grant.shared) && (
            <IconButton
              size="sm"
              label="Entfernen"
              of={grant.label}
              {...actions.button(`grant/${grant.agentId}/${grant.key}`)}
              onClick={() => onRemove(grant)}
            >
              <Trash2Icon aria-hidden />
            </IconButton>
          )}
        </div>
      ))}
    </SettingsList>
  );
}

/** Rules that are set on other screens, shown here without controls. */
function SetElsewhere({ overview: { owner, toolRules, ceoEffects } }: { overview: RuleOverview }) {
  // Other people than the owner don't see the tool rules, but may still see what the CEO decides.
  const tools = owner ? toolRules : [];
  // An empty list of CEO effects is not the same as a missing one: it is truthy, so the group is
  // shown, with „aus“ as the value.
  if (tools.length === 0 && !ceoEffects) return null;
  // A tool rule without a label is shown by its raw value. The button to the apps appears only if
  // there are tool rules, whereas the CEO's row brings its own link.
  return (
    <SettingsGroup
      title="Weitere Einstellungen"
      description="Werkzeug-Regeln stellst du bei den Apps ein, den CEO unter Allgemein — nicht per Satz. Hier nur zur Übersicht."
      action={
        tools.length > 0 && (
          <Button
            size="sm"
            onClick={() => {
              // The apps are outside the settings, so these are closed before navigating. The link
              // for the CEO stays within them and just opens another page.
              closeSettings();
              navigate({ section: 'tools', id: 'apps' });
            }}
          >
            Zu den Apps
          </Button>
        )
      }
    >
      <SettingsList>
        {tools.map(({ connection, tool, rule }) => (
          <SettingsRow key={`${connection}/${tool}`} label={`${connection} · ${tool}`}>
            {TOOL_RULE_LABELS[rule] ?? rule}
          </SettingsRow>
        ))}
        {ceoEffects && (
          <SettingsRow label="Der CEO entscheidet für dich">
            {ceoEffects.map((effect) => EFFECT_LABEL[effect]).join(', ') || 'aus'} ·{' '}
            <Button
              variant="link"
              aria-label="Ändern: Der CEO entscheidet für dich"
              onClick={() => openSettings('general')}
            >
              Ändern
            </Button>
          </SettingsRow>
        )}
      </SettingsList>
    </SettingsGroup>
  );
}
