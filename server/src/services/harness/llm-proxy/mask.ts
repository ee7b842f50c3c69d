import { isRecord, parseJson } from '@norv/shared/json';
import { maskTexts } from '#base/masking.ts';

/**
 * Masks what tools were given and what they said in the body of a model request. The rest of the conversation stays
 * as it is, since thinking is signed, and a body without anything to mask stays the same text.
 */
export function redactMessagesBody(raw: string, mask: (text: string) => string): string {
  const body = parseJson(raw);
  if (!isRecord(body) || !Array.isArray(body.messages)) return raw;
  let changed = false;

  const masked = (value: unknown) =>
    maskTexts(value, (original) => {
      const text = mask(original);
      changed ||= text !== original;
      return text;
    });
  // The data of a file is no text. Only a block of a result can be a file, whatever a tool's input calls itself.
  const resultPart = (part: unknown) =>
    isRecord(part) && (part.type === 'image' || part.type === 'document') ? part : masked(part);
  const block = (value: unknown): unknown => {
    if (!isRecord(value)) return value;
    if (value.type === 'tool_use') return { ...value, input: masked(value.input) };
    if (value.type !== 'tool_result') return value;
    const { content } = value;
    return { ...value, content: Array.isArray(content) ? content.map(resultPart) : masked(content) };
  };

  const messages = body.messages.map((message) =>
    isRecord(message) && Array.isArray(message.content)
      ? { ...message, content: message.content.map(block) }
      : message,
  );
  return changed ? JSON.stringify({ ...body, messages }) : raw;
}
