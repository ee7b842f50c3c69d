/*
 * Lists the person's notification rules for a page and lets them add, change or delete one. The
 * list comes from a first load and is then replaced as a whole, either by the answer to a deletion
 * or by a server event for this artifact. Adding and changing open the editor dialog through the
 * scope, and the rows only show a rule and report clicks.
 */
import type { LivePushRuleState } from '@norv/shared/records/live';
import { useEffect, useEffectEvent } from 'react';
import { api } from '../../../../client/api/index.ts';
import { onServerEvent } from '../../../../client/events/dispatch.ts';
import { useLoaded } from '../../../../client/loading/use-loaded.ts';
import { Button, IconButton } from '../../../../ui/controls/button.tsx';
import { cx } from '../../../../ui/cx.ts';
import { PencilIcon, PlusIcon, Trash2Icon } from '../../../../ui/icons.ts';
import { toast } from '../../../../ui/layers/toast.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { useLiveScope } from '../../scope.ts';
import { pushRuleStateText } from '../../state-texts.ts';
import { RuleLine } from '../rule-line.tsx';
import { MenuSection, SectionLoadFailure, SectionNote } from '../section.tsx';

/** The person's own rules for notifications about the page. */
export function PushRulesPanel({ now }: { now: number }) {
  const { artifact, openDialog } = useLiveScope();
  const { id } = artifact;
  // Undefined until loaded, so neither the list nor the note about having no rules appears too
  // early.
  const { data: rules, error, reload, replace } = useLoaded(id, () => api.pushRules(id));

  const actions = useActions();

  // The event of a notification contains the new state of all rules.
  const follow = useEffectEvent(replace);
  // Subscribes again only if the artifact changes. What onServerEvent returns becomes the cleanup
  // of the effect. `follow` is an effect event, so it calls the latest `replace` without being a
  // dependency; listing `replace` itself could renew the subscription on each render.
  useEffect(
    () =>
      onServerEvent((event) => {
        // The listener isn't bound to one artifact, so without comparing the id the rules of
        // another page could replace this list.
        if (event.type === 'artifact.push' && event.artifactId === id) follow(event.rules);
      }),
    [id],
  );

  // Uses the rule's name as the key of the action and takes over the rules from the answer, so the
  // row disappears without another load.
  async function remove({ name, label }: LivePushRuleState): Promise<void> {
    const isGone = await actions.run(name, async () => replace(await api.deletePushRule(id, name)));
    // The list is already up to date here. After a failure `isGone` is false, the rule stays in
    // the list and no success message appears.
    if (isGone) toast.success(`Push „${label}“ gelöscht`);
  }

  return (
    <MenuSection
      title="Push an dich"
      action={
        <Button
          size="xs"
          variant="ghost"
          aria-label="Push-Regel anlegen"
          onClick={() => openDialog({ kind: 'push', editing: null })}
        >
          <PlusIcon aria-hidden />
          Anlegen
        </Button>
      }
    >
      {error && <SectionLoadFailure error={error} onRetry={reload} />}
      {rules?.length === 0 && (
        <SectionNote>
          Noch keine. „Sag mir Bescheid, wenn X wahr wird“ — hier als Hinweis, ohne Agent.
        </SectionNote>
      )}
      {rules && rules.length > 0 && (
        <ul className="grid grid-cols-[minmax(0,1fr)] gap-3">
          {rules.map((rule) => (
            <PushRuleRow
              key={rule.name}
              rule={rule}
              now={now}
              onEdit={() => openDialog({ kind: 'push', editing: rule })}
              onRemove={() => void remove(rule)}
            />
          ))}
        </ul>
      )}
    </MenuSection>
  );
}

interface PushRuleRowProps {
  rule: LivePushRuleState;
  /**
   * Handed down from the panel, so all rows describe their state relative to the same moment.
   */
  now: number;
  onEdit: () => void;
  onRemove: () => void;
}

/**
 * A rule with a problem stays in the list, but is dimmed and has its state in the warning colour.
 * It can still be changed or deleted, as both buttons are there in either case.
 */
function PushRuleRow({ rule, now, onEdit, onRemove }: PushRuleRowProps) {
  const { kind, label, whenText, problem } = rule;
  return (
    <RuleLine
      kind={kind}
      dimmed={Boolean(problem)}
      title={<span className="font-medium">{label}</span>}
      state={
        <>
          {whenText} · <span className={cx(problem && 'text-waiting')}>{pushRuleStateText(rule, now)}</span>
        </>
      }
      actions={
        <>
          <IconButton
            size="xs"
            label={`Push-Regel „${label}“ ändern`}
            tooltip="Push-Regel ändern"
            onClick={onEdit}
          >
            <PencilIcon aria-hidden />
          </IconButton>
          <IconButton
            size="xs"
            label={`Push-Regel „${label}“ löschen`}
            tooltip="Push-Regel löschen"
            onClick={onRemove}
          >
            <Trash2Icon aria-hidden />
          </IconButton>
        </>
      }
    />
  );
}
