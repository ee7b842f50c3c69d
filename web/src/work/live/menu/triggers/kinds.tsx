/*
 * Holds the tables behind the selects for trigger kinds and condition operators, and finds the
 * icon for a kind. The order of the entries is the order in which people see them, and the labels
 * are display text, while `kind` and `value` are what ends up in a rule.
 */
import type { LiveTriggerKind, LiveTriggerOp } from '@norv/shared/records/live';
import {
  CircleAlertIcon,
  ClockIcon,
  type Icon,
  ListChecksIcon,
  PencilIcon,
  ScaleIcon,
  WebhookIcon,
} from '../../../../ui/icons.ts';

/** The kinds of triggers, in the order of the menu. */
export const TRIGGER_KINDS: readonly { kind: LiveTriggerKind; label: string; icon: Icon }[] = [
  { kind: 'schedule', label: 'Zeitplan', icon: ClockIcon },
  { kind: 'changed', label: 'Datensatz ändert sich', icon: PencilIcon },
  { kind: 'condition', label: 'Bedingung wird erfüllt', icon: ScaleIcon },
  { kind: 'task', label: 'Auftrag ist fertig', icon: ListChecksIcon },
  { kind: 'red', label: 'Datensatz wird rot', icon: CircleAlertIcon },
  { kind: 'webhook', label: 'Webhook wird aufgerufen', icon: WebhookIcon },
];

/**
 * The table says nothing about how an operator treats its value. `comparesNumbers` and
 * `takesValue` decide that, so an operator added here needs a matching decision there; otherwise
 * it gets a value field and JSON or text parsing.
 */
export const CONDITION_OPS: readonly { value: LiveTriggerOp; label: string }[] = [
  { value: '>', label: 'größer als' },
  { value: '>=', label: 'mindestens' },
  { value: '<', label: 'kleiner als' },
  { value: '<=', label: 'höchstens' },
  { value: '==', label: 'gleich' },
  { value: '!=', label: 'ungleich' },
  { value: 'contains', label: 'enthält' },
  { value: 'empty', label: 'ist leer' },
  { value: 'notEmpty', label: 'ist nicht leer' },
];

/** The icon of a trigger kind. Unknown kinds of a newer daemon get the clock. */
export function TriggerKindIcon({ kind, className }: { kind: LiveTriggerKind; className?: string }) {
  const KindIcon = TRIGGER_KINDS.find((entry) => entry.kind === kind)?.icon ?? ClockIcon;
  return <KindIcon aria-hidden className={className} />;
}
