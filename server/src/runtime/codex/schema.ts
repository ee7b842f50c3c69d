/**
 * Codex sends an output schema in its vendor's strict mode, which accepts only closed objects whose fields are all
 * required. These functions translate a schema into that form, and the answer back.
 */

import { type Fields, fields, isRecord } from '@norv/shared/json';

/** Closes every object and requires all its fields. A field that was optional may be null instead. */
export function strictSchema(schema: Fields): Fields {
  const { properties, items } = schema;
  if (isRecord(items)) return { ...schema, items: strictSchema(items) };
  if (!isRecord(properties)) return schema;
  const converted = Object.entries(properties).map(([name, property]) => {
    const strict = strictSchema(fields(property));
    return [name, isRequired(schema, name) ? strict : nullable(strict)];
  });
  return {
    ...schema,
    properties: Object.fromEntries(converted),
    required: Object.keys(properties),
    additionalProperties: false,
  };
}

/** Removes the nulls that stand for omitted fields. `schema` is the original, not the strict one. */
export function withoutOptionalNulls(answer: unknown, schema: Fields): unknown {
  const { properties, items } = schema;
  if (Array.isArray(answer) && isRecord(items))
    return answer.map((item) => withoutOptionalNulls(item, items));
  if (!isRecord(answer) || !isRecord(properties)) return answer;
  return Object.fromEntries(
    Object.entries(answer)
      .filter(([name, value]) => value !== null || isRequired(schema, name))
      .map(([name, value]) => [name, withoutOptionalNulls(value, fields(properties[name]))]),
  );
}

function isRequired({ required }: Fields, name: string): boolean {
  return Array.isArray(required) && required.includes(name);
}

function nullable(schema: Fields): Fields {
  const { type, enum: values } = schema;
  if (type === undefined) return { anyOf: [schema, { type: 'null' }] };
  return {
    ...schema,
    type: [...new Set([type, 'null'].flat())],
    ...(Array.isArray(values) && { enum: [...new Set([...values, null])] }),
  };
}
