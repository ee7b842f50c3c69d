/**
 * The cards for approval requests of the helper. The helper stops before it restarts an app, operates an app visibly
 * or needs an app on the person's desktop, and when it finds that a click would send, delete or buy something.
 */

import { APP_ONLY_GRANT_PREFIXES } from '@norv/shared/approvals/app-only';
import { RISK_VISIBLE } from '@norv/shared/approvals/risk';
import { isMessagingBundle, isScriptingBundle } from '@norv/shared/computer-use/apps';
import type { HelperApproval } from '@norv/shared/computer-use/helper-result';
import { cut } from '@norv/shared/text';
import type { Classification } from '#services/approval/policy/record.ts';

export const RELAUNCH_CARD_TEXT =
  'Die App zeigt Norvd ihren Inhalt erst nach einem Neustart mit Bedienungshilfen. Norvd beendet sie dafür kurz und startet sie im Hintergrund neu, ohne sie nach vorn zu holen — ungesicherte Arbeit fragt die App selbst nach, Norvd beendet nichts gewaltsam. Danach bedient Norvd sie im Hintergrund wie andere Apps.';
export const VISIBLE_CARD_TEXT =
  'Die App zeigt Norvd keinen Inhalt über die Bedienungshilfen. Sichtbar bedienen heißt: Norvd holt die App nach vorn, übernimmt kurz Maus und Tastatur und klickt auf Stellen aus dem Bildschirmfoto; danach kommen deine App und deine Maus zurück. Dort greifen keine Schutzregeln: keine Karte vor Senden, Löschen oder Kaufen, keine Erkennung von Passwortfeldern, kein Schwärzen. Sobald du Maus oder Tastatur benutzt, bricht Norvd ab.';
export const VISIBLE_SESSION_TEXT =
  'Norvd arbeitet dort in einer Sitzung: Die App bleibt vorn, solange der Agent Schritt für Schritt arbeitet (bis 10 s Pause), und Norvd drückt alle Tasten und Kürzel der App außer System- und Schutzkürzeln (z. B. ⌘Q, ⌘H, ⌘Tab, ⌘Leertaste, Bildschirmfotos, Kürzel mit zwei von ⌘⌥⌃). Restrisiko: Kürzel, die macOS-Dienste oder andere Programme abfangen (z. B. ⌘⇧…), können dabei etwas auslösen.';
export const SCRIPTING_APP_TEXT =
  'In dieser App kann Norvd über ihre Skript-Konsole Code auf deinem Mac ausführen — wie ein Terminal.';
export const SPACE_CARD_TEXT =
  'Norvd wechselt nie selbst den Schreibtisch. Hol die App kurz auf deinen Schreibtisch (z. B. im Dock anklicken) und tippe dann auf „Ist da“ — Norvd wartet bis zu 2 Minuten, bis sie da ist, und macht weiter. Merken lässt sich das nicht.';
const SPACE_CONFIRM_LABEL = 'Ist da';
export const VISIBLE_TITLE_SUFFIX =
  'ohne Schutzregeln (kein Halt vor Senden, Löschen, Kaufen; keine Passwortfeld-Erkennung)';

const TITLE_MAX = 160;
const [VISIBLE_PREFIX = '', RELAUNCH_PREFIX = ''] = APP_ONLY_GRANT_PREFIXES;

/** The key of an approval to restart an app. Uses the bundle id, because the title comes from the helper. */
function relaunchGrantKey(bundle: string): string {
  return RELAUNCH_PREFIX + bundle;
}

/**
 * The key of an approval to operate an app visibly. Operating in sessions presses more keys, so it needs a separate
 * approval.
 */
function visibleGrantKey(bundle: string, session: boolean): string {
  return `${VISIBLE_PREFIX}${session ? 'session:' : ''}${bundle}`;
}

/** Creates the card for a request. `session` says whether the helper now operates visibly in sessions. */
export function targetClassification(approval: HelperApproval, session: boolean): Classification {
  const { kind, app, effect, title, detail } = approval;
  if (kind === 'relaunch' && app) return relaunchCard(approval, app);
  if (kind === 'visible' && app) return visibleCard(approval, app, session);
  if (kind === 'space' && app) return spaceCard(approval, app);
  return {
    effect,
    title,
    preview: text(detail ?? title),
    alwaysAsk: 'Norvd hat am Ziel erkannt, dass das etwas nach außen auslöst (senden, löschen, kaufen).',
    targetDetected: true,
    ...(approval.once && { onceOnly: true }),
  };
}

/**
 * Whether a request may follow those that the person has already confirmed in the same call. Any other sequence means
 * that the target has changed since then. There are at most three cards per call.
 */
export function followUpCard(before: readonly HelperApproval[], next: HelperApproval): boolean {
  // A card of the kind `space` grants no permission.
  const granting = before.filter(({ kind }) => kind !== 'space');
  if (next.kind === 'space') {
    const sameApp = ({ kind, app }: HelperApproval) =>
      (kind === 'relaunch' || kind === 'visible') && app === next.app;
    return next.app !== undefined && granting.length === before.length && granting.every(sameApp);
  }
  const [first, ...others] = granting;
  if (!first) return true;
  const relaunched = others.length === 0 && first.kind === 'relaunch' && !first.wait;
  return relaunched && next.kind === 'relaunch' && next.wait === true && next.app === first.app;
}

function relaunchCard({ effect, title, detail }: HelperApproval, app: string): Classification {
  return {
    effect,
    title,
    preview: text(detail, RELAUNCH_CARD_TEXT, `App: ${app}`),
    alwaysAsk: 'Norvd startet eine App, die du gerade benutzt, nur mit deiner Freigabe neu.',
    risk: 'Startet die App kurz neu; ungesicherte Arbeit fragt die App selbst.',
    onceOnly: true,
    grant: { key: relaunchGrantKey(app), label: title, scopes: ['once'] },
  };
}

function visibleCard(
  { effect, title, detail, noMessaging }: HelperApproval,
  app: string,
  session: boolean,
): Classification {
  const scripting = isScriptingBundle(app);
  const mayRemember = noMessaging && !isMessagingBundle(app) && !scripting;
  const warning = [
    VISIBLE_CARD_TEXT,
    ...(session ? [VISIBLE_SESSION_TEXT] : []),
    ...(scripting ? [SCRIPTING_APP_TEXT] : []),
  ].join(' ');
  return {
    effect,
    title: `${cut(title, TITLE_MAX)} — ${VISIBLE_TITLE_SUFFIX}`,
    preview: text(warning, detail, `App: ${app}`),
    alwaysAsk:
      'Sichtbar bedienen nimmt dir kurz Maus und Fokus, ohne Schutzregeln — Norvd fragt dafür je App.',
    risk: RISK_VISIBLE,
    grant: {
      key: visibleGrantKey(app, session),
      label: `${title} (ohne Schutzregeln)`,
      scopes: mayRemember ? ['task', 'always'] : ['task'],
    },
  };
}

function spaceCard({ effect, title, detail }: HelperApproval, app: string): Classification {
  return {
    effect,
    title: cut(title, TITLE_MAX),
    preview: text(SPACE_CARD_TEXT, detail, `App: ${app}`),
    alwaysAsk: 'Norvd wechselt nie selbst den Schreibtisch — dafür fragt es dich.',
    risk: 'Gibt nichts frei; Norvd wartet, bis die App auf deinem Schreibtisch ist.',
    onceOnly: true,
    confirmLabel: SPACE_CONFIRM_LABEL,
  };
}

function text(...paragraphs: (string | undefined)[]): Classification['preview'] {
  return { kind: 'text', text: paragraphs.filter(Boolean).join('\n\n') };
}
