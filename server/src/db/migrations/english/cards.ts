import { grantKey, toolName } from './names.ts';
import { changeFields, ifList, ifText, isRecord, listed } from './rewrite.ts';
import { SHAPES, type Shape } from './shapes.ts';

/** Converts a value of the named shape. A name ending in `[]` stands for a list, whose elements are converted. */
export function applyShape(value: unknown, name: string): unknown {
  if (name.endsWith('[]')) return ifList((element) => applyShape(element, name.slice(0, -2)))(value);
  const shape = isRecord(value) && shapeOf(value, name);
  if (!shape) return value;

  const { fields: names, values = {}, nested = {} } = shape;
  return Object.fromEntries(
    Object.entries(value).map(([field, stored]) => {
      const words = listed(values, field);
      const content = words ? translate(stored, words) : stored;
      const inner = listed(nested, field);
      return [listed(names, field) ?? field, inner ? applyShape(content, inner) : content];
    }),
  );
}

function shapeOf(value: Record<string, unknown>, name: string): Shape | undefined {
  const shape = SHAPES[name];
  if (!shape || !('variants' in shape)) return shape;
  const variant = value[shape.discriminator];
  return typeof variant === 'string' ? listed(shape.variants, variant) : undefined;
}

function translate(value: unknown, words: Record<string, string>): unknown {
  const word = ifText((text) => listed(words, text) ?? text);
  return Array.isArray(value) ? value.map(word) : word(value);
}

/** Converts the card of a message. If its type is already English, its fields stay unchanged. */
export function migrateCard(stored: unknown): unknown {
  const card = applyShape(stored, 'Karte');
  if (!isRecord(card) || card.type !== 'approval') return card;
  return changeFields(card, {
    tool: ifText(toolName),
    grant: (grant) => changeFields(grant, { key: ifText(grantKey) }),
  });
}

/**
 * Converts the link in a recalled memory. Some releases already stored English fields with the German address of a
 * screen.
 */
export function migrateRecalledLink(memory: unknown): unknown {
  return changeFields(memory, {
    link: ifText((link) =>
      link.replace(/^#\/auftraege\//, '#/tasks/').replace(/^#\/gedaechtnis\//, '#/memory/'),
    ),
  });
}

/** Old to new values of settings. Old releases stored the German words that the person saw. */
const SETTING_VALUES: Record<string, Record<string, string>> = {
  computerUse: { aus: 'off', sehen: 'see', bedienen: 'operate', voll: 'full' },
  computerUseAutonomy: {
    vorsichtig: 'careful',
    selbstständig: 'independent',
    selbststaendig: 'independent',
    autopilot: 'autopilot',
  },
};

/** Converts a settings card that is already English but may still contain German values. */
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
