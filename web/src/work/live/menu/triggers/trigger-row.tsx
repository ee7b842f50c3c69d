/*
 * Shows one trigger with its agent, author, occasion and state, and gives managers the controls
 * for it. Editing and deleting only open a dialog through the live scope, while the switch sends
 * its request directly. The row keeps no copy of the trigger, so what it displays follows the
 * `trigger` prop.
 */
import type { LiveTriggerState } from '@norv/shared/records/live';
import { api } from '../../../../client/api/index.ts';
import { selectAgent, useMyUserId } from '../../../../client/selectors.ts';
import { useAppStore } from '../../../../client/store.ts';
import { IconButton } from '../../../../ui/controls/button.tsx';
import { Switch } from '../../../../ui/controls/switch.tsx';
import { cx } from '../../../../ui/cx.ts';
import { PencilIcon, Trash2Icon } from '../../../../ui/icons.ts';
import { Tooltip } from '../../../../ui/layers/tooltip.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { useLiveScope } from '../../scope.ts';
import { triggerStateText } from '../../state-texts.ts';
import { RuleLine } from '../rule-line.tsx';

export interface LiveTriggerRowProps {
  trigger: LiveTriggerState;
  now: number;
}

/**
 * Managers can switch and delete a trigger of any origin, but the edit button appears only for the
 * origin 'user'.
 */
export function LiveTriggerRow({ trigger, now }: LiveTriggerRowProps) {
  const { canManage, openDialog } = useLiveScope();
  // The agent may not be found in the store; the title then shows '?' instead of a name.
  const agent = useAppStore((state) => selectAgent(state, trigger.agentId));
  const me = useMyUserId();
  const { label, origin, spec, paused, needsApproval, problem, instruction } = trigger;
  // False for any other origin, which React renders as nothing. For the origin 'user' the text
  // depends on whether `spec.by` is the current user.
  const author = origin === 'user' && (spec?.by === me ? ' · von dir' : ' · vom Besitzer der Runde');
  return (
    <RuleLine
      kind={trigger.kind}
      dimmed={paused || needsApproval || Boolean(problem)}
      title={
        <>
          <span className="font-medium">{label}</span>
          <span className="text-text-3">
            {' → '}
            {agent?.name ?? '?'}
            {author}
          </span>
        </>
      }
      state={
        <>
          {trigger.whenText} ·{' '}
          <span className={cx(problem && 'text-waiting')}>{triggerStateText(trigger, now)}</span>
        </>
      }
      actions={
        canManage && (
          <>
            <TriggerSwitch trigger={trigger} />
            {origin === 'user' && (
              <IconButton
                size="xs"
                label={`Trigger „${label}“ ändern`}
                tooltip="Trigger ändern"
                onClick={() => openDialog({ kind: 'trigger', editing: trigger })}
              >
                <PencilIcon aria-hidden />
              </IconButton>
            )}
            <IconButton
              size="xs"
              label={`Trigger „${label}“ löschen`}
              tooltip="Trigger löschen"
              onClick={() => openDialog({ kind: 'delete-trigger', trigger })}
            >
              <Trash2Icon aria-hidden />
            </IconButton>
          </>
        )
      }
    >
      <p className="line-clamp-2 wrap-anywhere" title={instruction}>
        „{instruction}“
      </p>
    </RuleLine>
  );
}

/** Switches a trigger on or off. Switching on also approves the shown version of a trigger that needs it. */
function TriggerSwitch({ trigger }: { trigger: LiveTriggerState }) {
  const { artifact } = useLiveScope();
  const actions = useActions();
  // A trigger can be paused and need approval at once, so both flags have to be clear before the
  // switch appears as on.
  const { name, label, paused, needsApproval, isObservers, rule } = trigger;

  // Tells the person what switching on will approve, since the same gesture is otherwise just the
  // end of a pause.
  const approval = isObservers
    ? 'Der Agent ist Beobachter (L0) — einschalten gibt den Zeitplan frei'
    : 'Weckt einen anderen als den Pfleger — einschalten gibt ihn frei';
  // Approval is tested first. For a trigger that is paused and also needs approval, the hint names
  // the approval, because that is the greater consequence of switching on.
  const hint = needsApproval ? approval : paused ? 'Pausiert — einschalten' : 'Aktiv — pausieren';
  // The request takes the paused flag, the opposite of the switch position: switching on sends
  // false. `rule` goes along to tell the daemon which version the person saw. The position is
  // computed from `trigger` and not held here, so it changes with the trigger's state and not with
  // the click.
  return (
    <Tooltip text={hint}>
      <span className="mr-1 inline-flex">
        <Switch
          label={`Trigger „${label}“`}
          checked={!paused && !needsApproval}
          onChange={(on) => void actions.run(name, () => api.pauseTrigger(artifact.id, name, !on, rule))}
        />
      </span>
    </Tooltip>
  );
}
