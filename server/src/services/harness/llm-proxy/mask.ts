import { isRecord, parseJson } from '@norv/shared/json';

/**
 * Masks what tools were given and what they said in the body of a model request. The rest of the conversation stays
 * as it is, since thinking is signed, and a body without anything to mask stays the same text.
 */
export function redactMessagesBody(raw: string, mask: (text: string) => string): string {
  const body = parseJson(raw);
  if (!isRecord(body) || !Array.isArray(body.messages)) return raw;
  let changed = false;

  const masked = (value: unknown): unknown => {
    if (typeof value === 'string') {
      const text = mask(value);
      changed ||= text !== value;
      return text;
    }
    if (Array.isArray(value)) return value.map(masked);
    // The data of a file is no text.
    if (!isRecord(value) || value.type === 'image' || value.type === 'document') return value;
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, masked(inner)]));
  };
  const block = (value: unknown): unknown => {
    if (!isRecord(value)) return value;
    if (value.type === 'tool_result') return { ...value, content: masked(value.content) };
    if (value.type === 'tool_use') return { ...value, input: masked(value.input) };
    return value;
  };

  const messages = body.messages.map((message) =>
    isRecord(message) && Array.isArray(message.content)
      ? { ...message, content: message.content.map(block) }
      : message,
  );
  return changed ? JSON.stringify({ ...body, messages }) : raw;
}
