import type { PushSettings } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import { clockTimeText } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';

/** Whether a phone gets its notifications without a sound at this time. Its quiet hours may span midnight. */
export function inQuietHours(hours: PushSettings['quietHours'], instant: Date): boolean {
  if (!hours) return false;
  const { from, until } = hours;
  const time = clockTimeText(instant);
  return from <= until ? from <= time && time < until : time >= from || time < until;
}

/** Whether a message rings on none of the person's phones at this time, only because of their quiet hours. */
export function isQuietFor({ devices }: Pick<Engine, 'devices'>, person: string, instant: Date): boolean {
  const phones = devices
    .withPush()
    .filter(({ device, settings }) => (device.userId ?? OWNER_ID) === person && settings.level === 'all');
  return phones.length > 0 && phones.every(({ settings }) => inQuietHours(settings.quietHours, instant));
}
