import { isRecord, parseJson } from '@norv/shared/json';
import { maskTexts } from '#base/masking.ts';

/**
 * Masks the inputs and results of tools in the body of a model request. All other parts stay the same, because
 * thinking blocks are signed. A body without anything to mask is returned unchanged.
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
  // File data is not masked. Only a part of a tool result can be a file: the input of a tool may have the same `type`
  // field, but is always masked.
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
