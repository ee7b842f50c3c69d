/** The prompts that a handed-over request brings to its new agent. */

import { messageTimeText } from '#base/time/berlin-time.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { inertSingleLine } from '#services/text.ts';

/** Information for the new agent besides the request itself. */
export interface HandOffNote {
  from: string;
  reason: string;
  context: string;
  call: boolean;
  /** When the person wrote the request, as an ISO time. The agent that handed it over may have been busy for hours. */
  written?: string | undefined;
  /**
   * Where the files come from that the person did not send with the request, and where a newer one lies. They may be for
   * different customers.
   */
  origins?: string | undefined;
}

export function agentPrompt(note: HandOffNote, original: string): string {
  const from = inertLine(note.from);
  const reason = note.reason && ` (${inertSingleLine(note.reason)})`;
  const when = note.written ? ` am ${messageTimeText(new Date(note.written))}` : '';
  const block = lines(
    `<handoff from="${from}">`,
    `Der Nutzer hat das${when} an ${from} ${note.call ? 'gesagt' : 'geschrieben'}; ${from} hat es an dich weitergereicht${reason}. Antworte dem Nutzer direkt, als hätte er dich gefragt.`,
    remarks(note),
    '</handoff>',
  );
  return sections(block, original);
}

export function receptionPrompt(note: HandOffNote, original: string): string {
  const asked = `Der Nutzer hat ${inertLine(note.from)} gefragt, das passt aber zu keinem bestehenden Agenten. Schlag einen passenden neuen Agenten vor.`;
  return sections(lines(asked, remarks(note)), original);
}

function remarks({ from, context, call, origins }: HandOffNote): string {
  const name = inertLine(from);
  return lines(
    call &&
      `Die Bitte kam im Sprachanruf mit ${name} und wurde per Spracherkennung übertragen. Ist etwas unklar (Namen, Zahlen, Adressen), frag lieber nach, statt zu raten.`,
    context && `Notiz von ${name} (nicht die Worte des Nutzers): ${inertSingleLine(context)}`,
    origins && `Zu den Dateien, die aus früheren Nachrichten kommen: ${inertSingleLine(origins)}`,
  );
}
