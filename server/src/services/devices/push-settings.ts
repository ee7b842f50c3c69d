import { fields, parseJson } from '@norv/shared/json';
import { PUSH_CONTENTS, PUSH_LEVELS, type PushSettings } from '@norv/shared/records/devices';
import { HttpError } from '#base/http-error.ts';

export const PUSH_DEFAULT: Readonly<PushSettings> = {
  level: 'all',
  content: 'short',
  quietHours: { from: '22:00', until: '07:00' },
};

/**
 * Lays settings, as JSON or as an object, over others. An unknown word leaves what was there; quiet hours that make no
 * sense switch them off.
 */
export function readPushSettings(raw: unknown, base: Readonly<PushSettings> = PUSH_DEFAULT): PushSettings {
  const given = typeof raw === 'string' ? parseJson(raw) : raw;
  const { level, content, quietHours } = fields(given);
  return {
    level: PUSH_LEVELS.find((known) => known === level) ?? base.level,
    content: PUSH_CONTENTS.find((known) => known === content) ?? base.content,
    quietHours: quietHours === undefined ? base.quietHours : readQuietHours(quietHours),
  };
}

const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

function readQuietHours(given: unknown): PushSettings['quietHours'] {
  const { from, until } = fields(given);
  const isTime = (value: unknown): value is string => typeof value === 'string' && TIME.test(value);
  return isTime(from) && isTime(until) ? { from, until } : null;
}

const PUSH_TOKEN = /^Expo(nent)?PushToken\[[A-Za-z0-9_-]{10,}\]$/;

/** Null for none. */
export function checkPushToken(given: string | null): string | null {
  if (!given) return null;
  const token = given.trim();
  if (PUSH_TOKEN.test(token)) return token;
  throw new HttpError(400, 'pushToken muss ein Expo-Push-Token sein (ExponentPushToken[…])');
}
