import { grantKey, toolName } from './names.ts';
import { changeFields, ifList, ifText, isRecord, listed } from './rewrite.ts';
import { SHAPES, type Shape } from './shapes.ts';

/** Rewrites what has the named shape; with `[]` behind the name, each element of a list. */
export function applyShape(value: unknown, name: string): unknown {
  if (name.endsWith('[]')) return ifList((element) => applyShape(element, name.slice(0, -2)))(value);
  const shape = isRecord(value) && shapeOf(value, name);
  if (!shape) return value;

  const { f, v = {}, n = {} } = shape;
  return Object.fromEntries(
    Object.entries(value).map(([field, stored]) => {
      const words = listed(v, field);
      const content = words ? translate(stored, words) : stored;
      const inner = listed(n, field);
      return [listed(f, field) ?? field, inner ? applyShape(content, inner) : content];
    }),
  );
}

function shapeOf(value: Record<string, unknown>, name: string): Shape | undefined {
  const shape = SHAPES[name];
  if (!shape || !('u' in shape)) return shape;
  const variant = value[shape.d];
  return typeof variant === 'string' ? listed(shape.u, variant) : undefined;
}

function translate(value: unknown, words: Record<string, string>): unknown {
  const word = ifText((text) => listed(words, text) ?? text);
  return Array.isArray(value) ? value.map(word) : word(value);
}

/** A message's card; one with an English type keeps its fields. */
export function migrateCard(stored: unknown): unknown {
  const card = applyShape(stored, 'Karte');
  if (!isRecord(card) || card.type !== 'approval') return card;
  return changeFields(card, {
    tool: ifText(toolName),
    grant: (grant) => changeFields(grant, { key: ifText(grantKey) }),
  });
}

/** A recalled memory in English that still links to a screen by its German address. */
export function migrateRecalledLink(memory: unknown): unknown {
  return changeFields(memory, {
    link: ifText((link) =>
      link.replace(/^#\/auftraege\//, '#/tasks/').replace(/^#\/gedaechtnis\//, '#/memory/'),
    ),
  });
}

/** Settings whose values were stored in the words that a person read. */
const SETTING_VALUES: Record<string, Record<string, string>> = {
  computerUse: { aus: 'off', sehen: 'see', bedienen: 'operate', voll: 'full' },
  computerUseAutonomy: {
    vorsichtig: 'careful',
    selbstständig: 'independent',
    selbststaendig: 'independent',
    autopilot: 'autopilot',
  },
};

/** A card in English that may still have German values of settings. */
export function migrateSettingCardValues(card: unknown): unknown {
  if (!isRecord(card) || card.type !== 'setting') return card;
  return changeFields(card, { changes: ifList(migrateSettingChange) });
}

function migrateSettingChange(change: unknown): unknown {
  const words = isRecord(change) && typeof change.field === 'string' && listed(SETTING_VALUES, change.field);
  if (!words) return change;
  const value = ifText((text) => listed(words, text.trim().toLowerCase()) ?? text);
  return changeFields(change, { old: value, new: value });
}
