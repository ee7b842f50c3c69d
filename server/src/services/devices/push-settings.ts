import { fields, parseJson } from '@norv/shared/json';
import { PUSH_CONTENTS, PUSH_LEVELS, type PushSettings } from '@norv/shared/records/devices';
import { HttpError } from '#base/http-error.ts';

const PUSH_DEFAULT: Readonly<PushSettings> = {
  level: 'all',
  content: 'short',
  quietHours: { from: '22:00', until: '07:00' },
};

/**
 * Merges settings, given as JSON or as an object, into others. An unknown value leaves the old one, but invalid quiet
 * hours switch them off.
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

/** Validates a push token. Returns null for a missing or empty one. */
export function checkPushToken(given: string | null): string | null {
  if (!given) return null;
  const token = given.trim();
  if (PUSH_TOKEN.test(token)) return token;
  throw new HttpError(400, 'pushToken muss ein Expo-Push-Token sein (ExponentPushToken[…])');
}
