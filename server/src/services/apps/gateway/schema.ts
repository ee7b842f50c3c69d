/** Reads the input schemas of tools. A schema comes from the tool's server, so no part of its shape is trusted. */
import { argumentWords } from '@norv/shared/approvals/arguments';
import { type Fields, fields, isRecord, listOf, parseJson, textOf, textsOf } from '@norv/shared/json';
import { singleLine } from '@norv/shared/text';

/** The stored schema if it describes an object, and otherwise one without properties. */
export function safeSchema(text: string): Fields {
  const schema = fields(parseJson(text));
  return schema.type === 'object' ? schema : { type: 'object', properties: {} };
}

/** The names of the top-level input fields that expect a URL, in the schema's order. */
export function urlFields(schema: Fields): string[] {
  return Object.entries(fields(schema.properties)).flatMap(([name, property]) => {
    if (!isRecord(property)) return [];
    const variants = [property, ...listOf(property.anyOf), ...listOf(property.oneOf)].filter(isRecord);
    const takesText = variants.some((variant) => typesOf(variant).includes('string'));
    const isUrl = /url$/i.test(name) || variants.some(({ format }) => format === 'uri' || format === 'url');
    return takesText && isUrl ? [name] : [];
  });
}

/** How many objects and lists within each other are searched for a property. */
const PROPERTY_DEPTH_MAX = 4;

/**
 * The words of an argument's name that say that the amount is in cents, as in "price_cents" and "amount_minor", but not
 * in "discount_per_cent" and "minor_version".
 */
const CENTS_NAME = /(?<!\bper )\bcents?\b|\b(?:smallest|minor)(?: (?:currency )?(?:units?|amount))?$/;

/**
 * Words of a description that say that the amount is in cents. The word "cent" alone says nothing: an amount "to the
 * nearest cent" or "in euros, with cents" is in euros.
 */
const IN_CENTS = new RegExp(
  [
    '\\b(?:in|as|als|anzahl|integer,?|total|(?:number|amount) of) ' +
      '(?:(?:whole|full|integer|ganzen|vollen) )?(?:cents?|ct)\\b',
    '\\b(?:usd?|dollar|eur|euro)[ -]?cents?\\b',
    '(?:^|[(:]) ?(?:cents?|ct)(?:[),.;]|$)',
    '\\bcent-?betrag\\b',
    '\\b(?:smallest|lowest|minor)[ -](?:\\w+ )?(?:unit|denomination)s?\\b(?! price)',
    '\\bkleinste[nr]? (?:währungs)?einheit(?:en)?\\b',
  ].join('|'),
  'i',
);

/** Words of a description that rule out cents, as in "in euros, not in cents". `IN_CENTS` would match them, too. */
const NOT_IN_CENTS =
  /\b(?:not|nicht|no|keine?|without|ohne|statt)\b[^,.;:(]{0,20}\b(?:cents?|ct|smallest|lowest|minor|kleinste[nr]?)\b/gi;

/**
 * "Cent" if the tool takes this amount in cents, which only a description or the argument's name says. Many servers
 * describe their arguments in `about`, the tool's description, with a line for each.
 */
export function amountUnit(schema: Fields, name: string, about = ''): 'Cent' | undefined {
  const { description = lineAbout(name, about), properties } = propertyOf(schema, name);
  // An amount with its currency is an object, whose parts are described.
  const described = [description, fields(fields(properties).value).description].map(textOf);
  const isInCents =
    CENTS_NAME.test(argumentWords(name).replaceAll('_', ' ')) ||
    described.some((text) => IN_CENTS.test(singleLine(text).replace(NOT_IN_CENTS, '')));
  return isInCents ? 'Cent' : undefined;
}

/**
 * The line of a tool's description that begins with an argument's name, as in "amount (int): Amount in cents", or the
 * sentence, as in "Refunds a payment. Amount in cents."
 */
function lineAbout(name: string, about: string): string | undefined {
  const isAbout = (text: string) => /^\W*(\w+)/.exec(text)?.[1]?.toLowerCase() === name.toLowerCase();
  return about.split('\n').find(isAbout) ?? about.split(/(?<=\.)\s/).find(isAbout);
}

/** The property with this name, also within lists and objects, as for a list of payments. Empty if there is none. */
function propertyOf(schema: Fields, name: string, depth = 0): Fields {
  const properties = fields(schema.properties);
  const own = fields(properties[name]);
  if (Object.keys(own).length > 0 || depth > PROPERTY_DEPTH_MAX) return own;
  const inner = [schema.items, ...Object.values(properties)].filter(isRecord);
  const found = inner.map((one) => propertyOf(one, name, depth + 1));
  return found.find((property) => Object.keys(property).length > 0) ?? {};
}

/** Why a source's fixed input does not fit the tool's schema, or null. Only the top level is checked. */
export function sourceInputProblem(schema: Fields, input: Fields): string | null {
  const properties = fields(schema.properties);
  const missing = textsOf(schema.required).filter((name) => !Object.hasOwn(input, name));
  if (missing.length > 0) return `Es fehlt: ${missing.join(', ')}.`;

  const unknown = schema.additionalProperties === false ? unknownFields(schema, input) : null;
  if (unknown) return unknown;

  for (const [name, value] of Object.entries(input)) {
    const problem = valueProblem(fields(properties[name]), value);
    if (problem) return `${name} ${problem}.`;
  }
  return null;
}

/** Names the input's fields that the schema lacks, or returns null. */
export function unknownFields(schema: Fields, input: Fields): string | null {
  const properties = fields(schema.properties);
  const unknown = Object.keys(input).filter((name) => !Object.hasOwn(properties, name));
  const allowed = Object.keys(properties).join(', ') || 'keine';
  return unknown.length > 0 ? `Unbekannte Felder: ${unknown.join(', ')} (erlaubt: ${allowed}).` : null;
}

function valueProblem(property: Fields, value: unknown): string | null {
  const types = typesOf(property);
  const type = jsonTypeOf(value);
  const fits = types.length === 0 || types.includes(type) || (type === 'integer' && types.includes('number'));
  if (!fits) return `muss ${types.join(' oder ')} sein, ist ${type}`;
  if (!Array.isArray(property.enum)) return null;
  const members = property.enum.map((member) => JSON.stringify(member));
  return members.includes(JSON.stringify(value)) ? null : `ist einer von ${members.join(', ')}`;
}

function jsonTypeOf(value: unknown): string {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  return Number.isInteger(value) ? 'integer' : typeof value;
}

function typesOf({ type }: Fields): string[] {
  return typeof type === 'string' ? [type] : textsOf(type);
}
