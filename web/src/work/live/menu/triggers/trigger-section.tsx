/*
 * Lists the triggers it is given, one row each, or shows a note when there are none. It keeps no
 * state of its own: triggers and time come in as props, and the button for a new trigger only
 * opens a dialog through the live scope.
 */
import type { LiveTriggerState } from '@norv/shared/records/live';
import { Button } from '../../../../ui/controls/button.tsx';
import { PlusIcon } from '../../../../ui/icons.ts';
import { useLiveScope } from '../../scope.ts';
import { MenuSection, SectionNote } from '../section.tsx';
import { LiveTriggerRow } from './trigger-row.tsx';

export interface TriggerSectionProps {
  triggers: readonly LiveTriggerState[];
  now: number;
}

/** The triggers that wake agents. The list is updated by the daemon's events, also after changes made here. */
export function TriggerSection({ triggers, now }: TriggerSectionProps) {
  // Without `canManage` just the button is left out, and the rows are still shown. Rows are keyed
  // by name, so the names have to be unique within the list.
  const { canManage, openDialog } = useLiveScope();
  return (
    <MenuSection
      title="Trigger"
      action={
        canManage && (
          <Button
            size="xs"
            variant="ghost"
            aria-label="Trigger anlegen"
            onClick={() => openDialog({ kind: 'trigger', editing: null })}
          >
            <PlusIcon aria-hidden />
            Anlegen
          </Button>
        )
      }
    >
      {triggers.length === 0 ? (
        <SectionNote>
          Noch keine. „Wenn X, dann weck Y“ — nach Zeitplan, bei Änderungen, fertigen Aufträgen oder per
          Webhook.
        </SectionNote>
      ) : (
        <ul className="grid grid-cols-[minmax(0,1fr)] gap-3">
          {triggers.map((trigger) => (
            <LiveTriggerRow key={trigger.name} trigger={trigger} now={now} />
          ))}
        </ul>
      )}
    </MenuSection>
  );
}
