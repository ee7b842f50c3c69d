/** Describes a waiting card for the CEO in one line. */

import type { SettingChange } from '@norv/shared/records/agent';
import type { Preview } from '@norv/shared/records/approval';
import type { Card, CardOf } from '@norv/shared/records/cards';
import { cardLabel } from '#db/store/labels.ts';
import { shortInertLine } from '#prompts/result-block.ts';
import { LOGIN_TOOL, titleForAgent } from '#services/web-logins/tool.ts';

/** The most answers of a question, and fields of a preview, in a description. */
const ITEMS_MAX = 8;

/**
 * Each text is cut with a limit of its own before the parts are joined, so a long title cannot
 * push out the reason or the answers behind it. The result has to stay on one line, because
 * `cardLines` in `read-chat.ts` puts it behind "- " as one list entry.
 */
export function cardWording(card: Card): string {
  switch (card.type) {
    case 'setting':
      return settingWording(card) + reasonOf(card);
    case 'approval': {
      // The card's own title may name the user of a login, so `titleForAgent` supplies one such as
      // "Anmeldung bei shop.example".
      const title = shortInertLine(titleForAgent(card), 200);
      // The preview of a login contains the user name, which only people may see.
      const preview = card.tool.endsWith(`__${LOGIN_TOOL}`) ? '' : previewWording(card.preview);
      return `Freigabe nötig: ${title} — Grund: ${shortInertLine(card.reason, 300)}${preview}`;
    }
    case 'question': {
      const options = card.options.slice(0, ITEMS_MAX).map((option) => shortInertLine(option, 80));
      const choice = options.length > 0 ? ` · Antworten zur Wahl: ${options.join(' | ')}` : '';
      return `Rückfrage: ${shortInertLine(card.question, 2000)}${choice}`;
    }
    case 'takeover':
      return `Braucht den Nutzer am Bildschirm: ${shortInertLine(card.reason, 300)}`;
    case 'result':
      // The content often comes from outside, so only the title is included.
      return `Neues Ergebnis: ${shortInertLine(card.title, 200)}`;
    default:
      // Covers card types without a case above. An empty label falls back to the bare type, so the
      // line is not blank.
      return shortInertLine(cardLabel(JSON.stringify(card)) || card.type, 300);
  }
}

/**
 * A scope without an entry here is worded as "für den Agenten" by `settingWording`.
 */
const REMEMBERED_FOR: Partial<Record<CardOf<'setting'>['scope'], string>> = {
  norv: 'für alle',
  person: 'nur für den Nutzer',
};

/**
 * `lesson` is tested before `kind`, so a card with a lesson is worded as one whatever its kind.
 * `kind` decides only for the rest.
 */
function settingWording({ kind, scope, title, fact, lesson, changes = [] }: CardOf<'setting'>): string {
  // An empty `fact` counts as missing, and the title takes its place.
  const content = shortInertLine(fact || title, 600);
  if (lesson) return `Lern-Vorschlag (Thema ${shortInertLine(lesson.topic, 80)}): ${content}`;
  switch (kind) {
    case 'remember':
      return `Merken-Vorschlag (${REMEMBERED_FOR[scope] ?? 'für den Agenten'}): ${content}`;
    case 'forget':
      return `Vergessen-Vorschlag: ${content}`;
    case 'change': {
      const list = changes.length > 0 ? `: ${changes.map(changeWording).join('; ')}` : '';
      return `Änderungs-Vorschlag „${shortInertLine(title, 120)}“${list}`;
    }
    default:
      return `Vorschlag: ${shortInertLine(title, 200)}`;
  }
}

function changeWording({ label, old, new: value }: SettingChange): string {
  // The old value can be empty when a field is set for the first time: '' and "Prüft" give "Rolle:
  // (leer) → Prüft".
  return `${shortInertLine(label, 40)}: ${shortInertLine(old, 200) || '(leer)'} → ${shortInertLine(value, 400)}`;
}

function reasonOf({ rationale }: CardOf<'setting'>): string {
  const reason = shortInertLine(rationale, 400);
  // An empty rationale returns '' and so leaves no dangling dash.
  return reason && ` — Begründung: ${reason}`;
}

/**
 * Both null and undefined end in `case undefined`, which adds nothing to the line.
 */
function previewWording(preview: Preview | null | undefined): string {
  switch (preview?.kind) {
    case 'mail': {
      // The recipients are joined before they are cut, so they share the 200 characters.
      const { to, subject, text } = preview;
      return ` · Mail an ${shortInertLine(to.join(', '), 200)}, Betreff ${shortInertLine(subject, 160)}: ${shortInertLine(text, 400)}`;
    }
    case 'file':
      return ` · Datei ${shortInertLine(preview.path, 200)}`;
    case 'text':
      return ` · ${shortInertLine(preview.text, 400)}`;
    case 'fields': {
      const fields = preview.fields
        .slice(0, ITEMS_MAX)
        .map(({ name, value }) => `${shortInertLine(name, 40)}: ${shortInertLine(value, 120)}`);
      return ` · ${fields.join('; ')}`;
    }
    case undefined:
      return '';
  }
}
