/**
 * Approvals. `policy/` judges a tool call, `../rules/` holds people's own rules, and `../ceo/` lets the CEO decide
 * cards on a person's behalf.
 *
 * `classify` derives a call's effect from its name and input, and `decide.ts` compares the effect with the agent's
 * level: allow, ask or block. An unknown tool counts as an uncertain external change. No level is enough for
 * deleting, money, permissions, production or legal effects.
 */

import { EFFECTS } from '@norv/shared/records/approval';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { classifyBrowser } from './browser.ts';
import { COMPUTER_USE_PREFIX, classifyComputerUse } from './computer-use.ts';
import { classifyConnector } from './connector.ts';
import { HARNESS_TOOLS } from './harness-tools.ts';
import type { Classification, ClassificationContext } from './record.ts';
import { displayText, fieldsOf, fieldsPreview, firstText, shorten } from './text.ts';

export const APPS_PREFIX = 'mcp__apps__';

/**
 * Classifies a tool call by its name and input alone. Never throws. A forbidden call has `blocked` set, and an unknown
 * tool counts as an uncertain external change.
 */
export function classify(tool: string, input: unknown, ctx: ClassificationContext): Classification {
  const judge = HARNESS_TOOLS.get(tool);
  if (judge) return judge(tool, fieldsOf(input), ctx);
  if (tool.startsWith(BROWSER_PREFIX)) return classifyBrowser(tool.slice(BROWSER_PREFIX.length), input, ctx);
  if (tool === 'mcp__norv__announce') return announced(input);
  if (tool.startsWith(COMPUTER_USE_PREFIX)) {
    return classifyComputerUse(tool.slice(COMPUTER_USE_PREFIX.length), input, ctx);
  }
  if (tool.startsWith(APPS_PREFIX)) return appTool(tool.slice(APPS_PREFIX.length), input, ctx);
  if (tool.startsWith('mcp__norv__')) {
    return { effect: 'read', title: tool, preview: { kind: 'text', text: '' } };
  }
  if (tool.startsWith('mcp__')) return connectorTool(tool, input, ctx);
  return {
    effect: 'modify-external',
    title: `${tool} ausführen`,
    preview: fieldsPreview(input),
    uncertain: true,
    unknownTool: true,
  };
}

/** Classifies an `announce` call, in which the agent itself says what its next browser action does. */
function announced(input: unknown): Classification {
  const fields = fieldsOf(input);
  const effect = EFFECTS.find((known) => known === fields.effect) ?? 'modify-external';
  return {
    effect: effect === 'read' ? 'internal' : effect,
    title: shorten(displayText(fields.title) || 'Aktion im Browser', 120),
    preview: { kind: 'text', text: firstText(fields, 'wording', 'description') },
    uncertain: true,
  };
}

function appTool(name: string, input: unknown, ctx: ClassificationContext): Classification {
  return (
    ctx.appTool?.(name, input) ?? {
      effect: 'modify-external',
      title: name,
      preview: fieldsPreview(input),
      blocked: 'Dieses App-Werkzeug ist für den Agenten nicht freigeschaltet.',
    }
  );
}

function connectorTool(tool: string, input: unknown, ctx: ClassificationContext): Classification {
  const [, fullServer = '', name = tool] = /^mcp__(.*?)__(.*)$/s.exec(tool) ?? [];
  const server = fullServer.replace(/^claude_ai_/, '');
  const classification = classifyConnector(server, name, input);
  const called = tool.toLowerCase();
  if (ctx.connectorPrefixes.some((prefix) => called.startsWith(prefix.toLowerCase()))) return classification;
  return {
    ...classification,
    blocked: `Konnektor „${server}“ ist für diesen Agenten nicht freigeschaltet (Profil → Zugänge).`,
  };
}
