/** Applies the rules of `base/masking.ts` to the arguments and results of the endpoint's tools. */

import { type Fields, fields, parseJson } from '@norv/shared/json';
import { inputToRun, type Mask, maskResult, maskTexts } from '#base/masking.ts';
import type { McpResult } from './tool.ts';

/** Masks vault values in a text. With `userId` null, only those of the whole workforce. */
export type Redact = (text: string, userId: string | null) => string;

/** The harness calls this tool to ask whether another tool may run. It then runs the input that this tool returns. */
export const APPROVAL_TOOL = 'request_approval';

/** The arguments that a tool's handler receives. */
export function maskArguments(tool: string, args: Fields, mask: Mask): Fields {
  if (tool !== APPROVAL_TOOL) return fields(maskTexts(args, mask));
  const { tool_name, tool_use_id, input } = args;
  return { tool_name, tool_use_id, input: inputToRun(tool_name, input, mask) };
}

/** The result that the harness receives for a handler's answer. */
export function maskAnswer(tool: string, answer: string | McpResult, mask: Mask): unknown {
  if (typeof answer !== 'string') return maskResult(answer, mask);
  const decision = tool === APPROVAL_TOOL ? fields(parseJson(answer)) : {};
  switch (decision.behavior) {
    case 'allow':
      // Don't mask this input: the gate has checked exactly this, or a person has typed it.
      return textResult(answer);
    case 'deny':
      return textResult(JSON.stringify({ behavior: 'deny', message: maskTexts(decision.message, mask) }));
    default:
      return textResult(mask(answer));
  }
}

export function textResult(text: string): McpResult {
  return { content: [{ type: 'text', text }] };
}
