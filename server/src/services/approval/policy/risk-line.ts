/*
 * Builds the German sentence that tells a person what a call will do and whether it can be undone.
 * A sentence that the classification brings along comes first, then doubt about the effect, then
 * the tool's prefix; the rest is decided by the effect. Sending is described by the mail's
 * recipients and a change by the app's name, while the other effects have fixed texts. After an
 * edit the sentence is built anew unless it is one that doesn't depend on the input.
 */
import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import { RISK_FILE, RISK_LEAK, RISK_VISIBLE } from '@norv/shared/approvals/risk';
import type { Effect, Preview } from '@norv/shared/records/approval';
import type { Classification } from './record.ts';

export { RISK_LEAK };

export const RISK_UNCERTAIN = 'Norvd kann die Wirkung nicht sicher einschätzen.';
export const RISK_OUTSIDE = 'Geht an Menschen außerhalb von Norvd und lässt sich nicht zurückholen.';

/**
 * The two excluded effects need details of the call. The type makes the compiler demand a sentence
 * for every other effect.
 */
const RISK: Readonly<Record<Exclude<Effect, 'communicate' | 'modify-external'>, string>> = {
  read: 'Liest nur, ändert nichts.',
  internal: 'Bleibt in Norvd.',
  publish: 'Wird öffentlich sichtbar.',
  delete: 'Löscht etwas; das lässt sich vielleicht nicht wiederherstellen.',
  money: 'Kostet Geld.',
  permissions: 'Ändert, wer worauf zugreifen darf.',
  production: 'Wirkt auf ein Live-System.',
  legal: 'Kann rechtlich bindend sein.',
};

/** The sentence on a card that says what will happen and whether it can be undone. */
export function riskLine(tool: string, classification: Classification): string {
  // Even an empty text counts as given here and replaces the derived sentence.
  if (classification.risk !== undefined) return classification.risk;
  if (classification.uncertain) return RISK_UNCERTAIN;
  if (!tool.startsWith('mcp__computer_use__')) return effectRisk(tool, classification);
  const more = classification.effect === 'communicate' || HARD_EFFECTS.includes(classification.effect);
  return `Handelt auf deinem Rechner.${more ? ` ${effectRisk(tool, classification)}` : ''}`;
}

/** The sentence after a person has edited the call. Some sentences do not depend on the input and are kept. */
export function recomputeRisk(
  previous: string | undefined,
  tool: string,
  classification: Classification,
): string {
  // A missing sentence is tested as empty text, matches nothing and is derived anew. The `s` flag
  // also accepts names with line breaks.
  const stays =
    previous === RISK_LEAK ||
    previous === RISK_FILE ||
    previous === RISK_VISIBLE ||
    /^Gibt .+ Zugriff auf /s.test(previous ?? '');
  return stays && previous !== undefined ? previous : riskLine(tool, classification);
}

function effectRisk(tool: string, classification: Classification): string {
  if (classification.effect === 'communicate') return mailRisk(classification.preview);
  if (classification.effect === 'modify-external') {
    return `Ändert etwas in ${appOf(tool, classification)}; nicht jede App kann das rückgängig machen.`;
  }
  return RISK[classification.effect];
}

function mailRisk(preview: Preview): string {
  if (preview.kind !== 'mail') return RISK_OUTSIDE;
  const { to, cc = [], bcc = [], otherAddresses = [] } = preview;
  // Blank entries would leave a gap after "Geht an", so a mail with only such entries gets the
  // general sentence.
  const recipients = [...to, ...cc, ...bcc].filter((recipient) => recipient.trim() !== '');
  const risk =
    recipients.length === 0
      ? RISK_OUTSIDE
      : `Geht an ${firstFew(recipients)} und lässt sich nicht zurückholen.`;
  return otherAddresses.length === 0
    ? risk
    : `${risk} Im Aufruf steht außerdem: ${firstFew(otherAddresses)}.`;
}

/**
 * Five addresses give the first three and "und 2 weitere".
 */
function firstFew(addresses: readonly string[]): string {
  const more = addresses.length > 3 ? ` und ${addresses.length - 3} weitere` : '';
  return addresses.slice(0, 3).join(', ') + more;
}

/**
 * Without an app, the name comes from the tool: `mcp__claude_ai_My_Shop__add` gives "My Shop".
 */
function appOf(tool: string, { app }: Classification): string {
  if (app) return app.name;
  const server = /^mcp__(?:claude_ai_)?(.+?)__/.exec(tool)?.[1];
  return server === undefined || server === 'apps' ? 'einer App' : server.replaceAll('_', ' ');
}
