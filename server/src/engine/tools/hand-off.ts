/*
 * Passes the person's request on unchanged and tells the agent to leave the answer to the
 * colleague. Requests that no person made are refused here; finding the colleague and the
 * remaining checks are left to handOff, whose refusal is returned as it is.
 */
import { asText } from '#services/text.ts';
import { handOff } from '../chats/hand-off.ts';
import type { ToolHandler } from '../types.ts';

/** The tool `hand_off`, which passes the person's request to a colleague. */
export const handOffTool: ToolHandler = (engine, turn, args) => {
  const unasked = turn.unasked();
  const { agent, chat, context, external } = turn;
  if (external) {
    return 'Aus einem Lauf von außen (Webhook, Artefakt) reichst du nichts an Kollegen weiter — sag im Text, wer besser passt.';
  }
  const request = context.original();
  // The text is tested as well as the flag, because a prompt that wakes the agent can also arrive
  // as the request.
  if (unasked || isWakeText(request)) {
    const nothing = 'Im Weckruf gibt es nichts vom Nutzer weiterzureichen.';
    return context.wakeCall?.kind === 'artifact'
      ? `${nothing} Bitte ein anderes Mitglied mit \`artifact_ask\`.`
      : `${nothing} Sag ihm kurz, wer besser passt.`;
  }
  const { reason, context: note } = args;
  // In a call there is no chat message to refer to, so null goes along instead of an id.
  const result = handOff(
    engine,
    { chat, agent },
    asText(args.to),
    { reason, context: note },
    request,
    context.chain,
    { call: context.call === true, fromMessage: context.call ? null : context.fromMessage() },
  );
  if (!result.ok) return result.message;
  return `Übergeben an ${result.name}. Antworte dem Nutzer jetzt nur mit einem kurzen Satz (z. B. „Das übernimmt ${result.name}.“) und beantworte nicht selbst, was du übergeben hast. Was dort an Dateien geändert wird, siehst du hier nicht: Brauchst du später eine davon, bitte ${result.name} um die neue Fassung, statt deine alte zu nehmen.`;
};

/** Whether the request is a prompt that the daemon wrote to wake the agent. */
export function isWakeText(request: string): boolean {
  // Leading white space is allowed, and the word boundary keeps longer tag names out: ` <wake_up
  // kind="x">` matches, `<wake_upper>` doesn't.
  return /^\s*<wake_up\b/.test(request);
}
