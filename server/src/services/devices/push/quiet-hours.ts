import type { PushSettings } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import { clockTimeText } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import { isAllowed, type PushKind } from './entries.ts';

const NO_MESSAGES =
  'Auf dem Handy meldet sich das nicht, denn dort sind Mitteilungen über Nachrichten ausgeschaltet. Sag das dazu, und dass es sich in der App ändern lässt.';

/** Whether a phone gets its notifications without a sound at this time. Its quiet hours may span midnight. */
export function inQuietHours(hours: PushSettings['quietHours'], instant: Date): boolean {
  if (!hours) return false;
  const { from, until } = hours;
  const time = clockTimeText(instant);
  return from <= until ? from <= time && time < until : time >= from || time < until;
}

/**
 * Returns whether a notification at this time rings on none of the person's phones, only because of their quiet hours.
 */
export function isSilentAt(
  engine: Pick<Engine, 'devices'>,
  person: string | null,
  time: Date,
  kind: PushKind = 'message',
): boolean {
  const phones = settingsOfPhones(engine, person).filter(({ level }) => isAllowed(level, kind));
  return phones.length > 0 && phones.every(({ quietHours }) => inQuietHours(quietHours, time));
}

function settingsOfPhones({ devices }: Pick<Engine, 'devices'>, person: string | null): PushSettings[] {
  return devices
    .withPush()
    .filter(({ device: { userId } }) => (userId ?? OWNER_ID) === person)
    .map(({ settings }) => settings);
}

/** The times of day at which no phone of the person rings, such as "06:30 und 22:15". Empty if there are none. */
export function silentTimes(
  engine: Pick<Engine, 'devices'>,
  person: string | null,
  times: readonly Date[],
): string {
  return joinNames([...new Set(times.filter((time) => isSilentAt(engine, person, time)).map(clockTimeText))]);
}

/**
 * Tells an agent that the person's phones get no messages, or at which of these times they stay silent. Null if neither
 * is so.
 */
export function quietNote(
  engine: Pick<Engine, 'devices'>,
  person: string | null,
  times: readonly Date[],
): string | null {
  const phones = settingsOfPhones(engine, person);
  if (phones.length > 0 && !phones.some(({ level }) => isAllowed(level, 'message'))) return NO_MESSAGES;
  const clock = silentTimes(engine, person, times);
  if (!clock) return null;
  return `Um ${clock} klingelt das Handy nicht, denn dort ist Ruhezeit. Sag das dazu, und dass sie sich in der App ändern lässt.`;
}
