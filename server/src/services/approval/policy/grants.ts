import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import type { Fields } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import type { Classification, GrantOffer } from './record.ts';
import { displayText, fieldsOf, withoutTrailingSlashes } from './text.ts';

const COMPUTER_USE = 'mcp__computer_use__';

/** The permission that a card offers: for this call, until the task ends, or permanently for this agent. */
export function grantFor(tool: string, input: unknown, classification: Classification): GrantOffer {
  if (classification.grant) return classification.grant;
  // The agent itself chooses the effect of an "announce" call, so a permission would cover whatever it names next.
  if (
    HARD_EFFECTS.includes(classification.effect) ||
    classification.onceOnly ||
    tool === 'mcp__norv__announce'
  )
    return once(tool, classification);
  if (tool.startsWith(COMPUTER_USE)) return computerGrant(tool, fieldsOf(input), classification);
  const name = tool
    .replace(/^mcp__(claude_ai_)?/, '')
    .split('__')
    .join(' · ');
  // Another account that is signed in later has another mailbox or other files, so the permission does not cover it.
  const account = classification.app?.account;
  // A person who lets an agent enter appointments has not allowed it to invite people to them.
  const invites = classification.isAlsoChange ? '|people' : '';
  return remembered(
    (account ? `${tool}|account:${account}` : tool) + invites,
    `${name}${account ? ` (${account})` : ''}${REACH[classification.effect] ?? ''}`,
  );
}

/** The parts of a call that a permission leaves open, such as the recipient. Added to its label. */
const REACH: Readonly<Partial<Record<Effect, string>>> = {
  communicate: ' — jeder Empfänger, jeder Inhalt',
  publish: ' — jeder Inhalt',
};

const VERBS: ReadonlyMap<string, string> = new Map([
  ['click', 'Klicken'],
  ['type', 'Tippen'],
  ['key', 'Tasten'],
  ['scroll', 'Scrollen'],
  ['drag', 'Ziehen'],
  ['ui_action', 'Knöpfe drücken'],
  ['open_app', 'Öffnen'],
]);

function computerGrant(tool: string, input: Fields, classification: Classification): GrantOffer {
  const name = tool.slice(COMPUTER_USE.length);
  if (classification.targetDetected) {
    const reach = classification.effect === 'communicate' ? ' — jeder Inhalt, jeder Empfänger' : '';
    return remembered(`${tool}|target:${classification.title}`, classification.title + reach);
  }
  if (name === 'shell') {
    const cwd = displayText(input.cwd);
    return remembered(
      `${tool}|cwd:${withoutTrailingSlashes(cwd)}`,
      `Für diese Hintergrundarbeit: Befehle in ${cwd}. Immer: der Agent entscheidet künftig selbst — Shell (Sandbox) in allen seinen Ordnern und Zwischenablage ohne Rückfrage`,
    );
  }
  // Never remember scripts, because they run without a sandbox.
  if (name === 'automation') return once(tool, classification);
  if (name === 'clipboard') {
    return input.action === 'write'
      ? remembered(`${tool}|write`, 'In die Zwischenablage schreiben')
      : remembered(`${tool}|read`, 'Zwischenablage lesen');
  }
  const app = displayText(input.app);
  const place = app === '' ? '' : ` in ${app}`;
  return remembered(
    app === '' ? tool : `${tool}|app:${app.toLowerCase()}`,
    `${VERBS.get(name) ?? name}${place} auf deinem Rechner`,
  );
}

function once(tool: string, classification: Classification): GrantOffer {
  return { key: `${tool}|once`, label: classification.title, scopes: ['once'] };
}

function remembered(key: string, label: string): GrantOffer {
  return { key, label, scopes: ['once', 'task', 'always'] };
}
