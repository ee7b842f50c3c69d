/*
 * Holds the texts and tones that explain the effect, rule and risk of a tool. The `Record` types
 * make the compiler demand an entry for each possible value, so a new effect can't be left without
 * a text.
 */
import type { Effect } from '@norv/shared/records/approval';
import type { Risk, ToolRule } from '@norv/shared/records/apps';
import type { StatusInfo } from '../../../widgets/records/status.tsx';

/**
 * These texts only describe the approval levels and enforce nothing. If the levels change, the
 * texts have to be adapted by hand.
 */
export const EFFECT_HINTS: Record<Effect, string> = {
  read: 'Nur ansehen, ändert nichts. Ohne Rückfrage auf jeder Stufe.',
  internal: 'Ändert nur Norvd-eigene Dinge, z. B. Dateien und Entwürfe. Ohne Rückfrage ab L1.',
  communicate: 'Schreibt Menschen an, z. B. Mail oder Nachricht. Ohne Rückfrage nur auf L3.',
  publish: 'Macht etwas öffentlich, z. B. Post oder Website. Ohne Rückfrage nur auf L3.',
  'modify-external':
    'Ändert Daten in einem fremden Dienst, z. B. CRM oder Kalender. Ohne Rückfrage ab L2, wenn sicher erkannt.',
  delete: 'Löscht etwas. Fragt immer, auf jeder Stufe.',
  money: 'Kostet oder bewegt Geld. Fragt immer, auf jeder Stufe.',
  permissions: 'Ändert Zugänge oder Berechtigungen. Fragt immer, auf jeder Stufe.',
  production: 'Greift in ein Live-System ein. Fragt immer, auf jeder Stufe.',
  legal: 'Verträge, Kündigungen, Rechtliches. Fragt immer, auf jeder Stufe.',
};

export const RULE_LABELS: Record<ToolRule, string> = {
  default: 'nach Stufe',
  allow: 'immer erlauben',
  ask: 'immer fragen',
  block: 'gesperrt',
};

/**
 * The five exceptions named for `allow` are the effects whose hints above say that they ask at
 * every level, so both places have to change together.
 */
export const RULE_HINTS: Record<ToolRule, string> = {
  default: 'Der Effekt und die Vertrauensstufe des Agenten entscheiden.',
  allow:
    'Ohne Rückfrage, egal welche Stufe, solange dasselbe Konto angemeldet ist. Gilt nie für Löschen, Geld, Rechte, Produktion, Rechtliches.',
  ask: 'Fragt dich jedes Mal, auch bei hoher Stufe.',
  block: 'Kein Agent darf das Werkzeug benutzen.',
};

export const RISK_INFO: Record<Risk, StatusInfo> = {
  read: { label: 'liest', tone: 'neutral' },
  write: { label: 'schreibt', tone: 'waiting' },
  destructive: { label: 'destruktiv', tone: 'blocked' },
};
