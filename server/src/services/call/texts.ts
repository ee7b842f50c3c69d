/** Texts of a call: its transcript, the notes about what the person heard, and the rules that the agent reads. */

import type { TranscriptLine } from '@norv/shared/team/voice';
import { cut, endOf, joinNames } from '@norv/shared/text';
import { inertText } from '#prompts/result-block.ts';

const MARKER_TAIL = 140;
const TOOL_NAME_MAX = 60;

/**
 * Opens every turn of a full call. The rules are in the prompt and not in the system prompt, which the warm process
 * keeps unchanged so that it stays cached.
 */
export const CALL_RULES = `<call>
Der Nutzer telefoniert gerade mit dir (Sprachanruf). Deine Antwort wird vorgelesen.
- Sprich in kurzen, gesprochenen Sätzen: höchstens drei, dann eine Rückfrage oder eine Pause.
- Keine Listen, kein Markdown, keine Links, keine Emojis. Zahlen schreibst du so, wie man sie spricht.
- Langes (Tabellen, Code, Texte) legst du als Artefakt in den Chat und sagst nur kurz, dass es dort liegt.
- Dauert etwas länger (ein Auftrag, ein Werkzeug), sag das in einem Satz.
- Versprichst du, dich zu melden („Ich sag dir Bescheid, sobald es fertig ist“), rufst du commit mit after_task auf: Norvd weckt dich dann im Anruf, und du sagst es ihm direkt.
</call>`;

/** Follows the rules in a turn that the daemon started during a call. */
export const CALL_WAKE_UP = `<in_call>
Der Nutzer ist noch mit dir am Telefon. Was du jetzt antwortest, wird ihm vorgelesen: Sag es ihm direkt, in ein oder zwei Sätzen („Übrigens, die Rechnung ist da …“). Langes legst du als Artefakt ab. Gibt es nichts zu sagen, antworte genau STILL. Aufträge vergibst du, Runden startest du und Leitung oder Namen änderst du nur, wenn der Nutzer es im Anruf sagt.
</in_call>`;

/** Opens every turn of a quick call, in place of `CALL_RULES`. */
export function quickCallRules(typed: boolean): string {
  const how = typed ? 'per Tastenkürzel gerufen und tippt' : 'per Zuruf gerufen und spricht';
  return `<quick_call>
Der Nutzer hat dich ${how}. Das ist ein kleines Fenster in der Ecke seines Bildschirms, während er in einer anderen App ist.
${typed ? 'Deine Antwort wird gelesen, nicht vorgelesen.' : 'Deine Antwort wird vorgelesen.'}
- Höchstens drei kurze Sätze, keine Listen, kein Markdown, keine Links, keine Emojis.
- Alles Längere (Tabellen, Code, Texte, Recherchen) kommt als Artefakt oder Auftrag in den Chat, und du sagst nur, dass es dort ist.
- Keine Begrüßung, und keine Rückfrage, wenn es auch ohne geht.
</quick_call>`;
}

/** Names the approved actions that wait for the end of the call, so that nobody orders them a second time. */
export function afterCallNote(titles: readonly string[]): string {
  if (titles.length === 0) return '';
  return `<approved>
Der Nutzer hat das schon freigegeben, und du führst es gleich nach dem Anruf aus: ${titles.join('; ')}. Fragt er danach, sag ihm das. Einen Auftrag legst du dafür nicht an.
</approved>`;
}

/** Shortens the heard part of an answer to whole words. `heard` is the client's estimate. */
export function atWordBoundary(said: string, heard: string): string {
  const text = heard.trim();
  if (!text || !said.startsWith(text)) return text;
  const next = said.charAt(text.length);
  if (next === '' || /\s/.test(next)) return text;
  return /^([\s\S]*)\s/.exec(text)?.[1]?.trimEnd() ?? '';
}

/**
 * Tells the agent that its work was called off, which of its tasks have ended with it, and which earlier ones go on.
 * Several orders are named, because the agent may not have read the later ones, and the person may mean only one.
 */
export function stoppedMarker(
  tasks: readonly string[],
  orders: readonly string[],
  goingOn: readonly string[],
): string {
  const quoted = (texts: readonly string[]) => joinNames(texts.map((text) => `„${inertText(text)}“`));
  const several =
    orders.length > 1 ? ` Es ging um ${quoted(orders)}. Meint er nur eines davon, tust du das andere.` : '';
  const ended = tasks.length > 0 ? ` Damit endete auch im Hintergrund: ${quoted(tasks)}. Sag ihm das.` : '';
  const others =
    goingOn.length > 0
      ? ` Aus diesem Anruf läuft noch: ${quoted(goingOn)}. Frag ihn, ob das auch enden soll, wenn er es nicht sagt.`
      : '';
  return `[Der Nutzer hat gestoppt, was du gerade für ihn tun solltest. Was davon noch nicht getan ist, tust du nur, wenn er es jetzt noch will.${several}${ended}${others}]`;
}

const UNHEARD_ENDS = {
  done: ' Du hast sie zu Ende gebracht: Sag ihm in einem Satz, was dabei herauskam.',
  failed: ' Danach brach sie mit einem Fehler ab: Hol nach, was von seinem Auftrag noch fehlt.',
};
export type UnheardEnd = keyof typeof UNHEARD_ENDS;

/**
 * Tells the agent how much of its last answer was heard, and which tools it had called. They may have been refused: an
 * agent reads a correction such as "es waren 115 Euro" before it gives work to somebody. `unheardEnd` says how the
 * answer has ended if it went on after the interruption.
 */
export function interruptedMarker(
  heard: string,
  tools: readonly string[] = [],
  unheardEnd: UnheardEnd | null = null,
): string {
  const end = unheardEnd ? UNHEARD_ENDS[unheardEnd] : '';
  const acted =
    tools.length > 0
      ? ` Du hattest dabei schon etwas begonnen (Werkzeuge: ${toolNames(tools)}). Was davon wirklich lief, sag ihm kurz, falls er das noch nicht gehört hat, und tu es nicht doppelt.`
      : '';
  if (!heard) {
    return `[Der Nutzer hat dich unterbrochen, bevor er etwas von deiner letzten Antwort gehört hat.${end}${acted}]`;
  }
  return `[unterbrochen nach: „${endOf(heard, MARKER_TAIL)}“ — der Rest deiner letzten Antwort kam nicht an. Wiederhole nichts, was schon gesagt ist.${end}${acted}]`;
}

/** Tells the agent that the person heard nothing of an answer during which it had already acted. */
export function unheardActionsMarker(tools: readonly string[]): string {
  return `[Deine vorige Antwort hat der Nutzer nicht gehört — du hattest dabei aber schon etwas begonnen (Werkzeuge: ${toolNames(tools)}). Was davon wirklich lief, sag ihm kurz, und tu es nicht doppelt.]`;
}

/** Joins words of the person that the agent gets together. */
export function joinWords(...words: (string | undefined)[]): string {
  return words.filter(Boolean).join(' ');
}

/** The name of a tool without the prefix that harnesses put in front of it. */
export function withoutMcpPrefix(tool: string): string {
  return tool.replace(/^mcp__\w+__/, '');
}

/** The names of the tools, without any character that could form an instruction in the prompt. */
function toolNames(tools: readonly string[]): string {
  const names = tools.map((tool) => cut(withoutMcpPrefix(tool).replace(/[^\w.-]/g, ''), TOOL_NAME_MAX));
  return [...new Set(names)].filter(Boolean).join(', ') || 'unbekannt';
}

/** The text of the message that a call leaves in its chat. Memory and chat excerpts read it. */
export function transcriptText(
  lines: readonly TranscriptLine[],
  agentName: string,
  duration: string,
  title = 'Anruf',
  userLabel = 'Nutzer',
): string {
  const spoken = lines.map(({ role, text, interrupted, unheard }) => {
    const speaker = role === 'human' ? userLabel : agentName;
    return `${speaker}: ${text}${interrupted ? ' [unterbrochen]' : ''}${unheard ? ` ${unheard}` : ''}`;
  });
  return [`${title} · ${duration}`, ...spoken].join('\n');
}
