/*
 * Creates a background task for the calling agent itself, in its own chat. Limits are checked
 * first, then the task is created with the turn's flags, and last the bookkeeping of the run, the
 * external source and the artifact is updated. The returned text steers what the agent says next.
 */
import { asText } from '#services/text.ts';
import type { ToolHandler } from '../types.ts';
import { assertBriefFits, limitRefusal } from './delegation.ts';
import { toolFlags } from './turn-flags.ts';

/** The tool `create_task`, with which an agent starts background work of its own. */
export const createTaskTool: ToolHandler = (engine, turn, args) => {
  const unasked = turn.unasked();
  const { agent, chat, context, ceoRun, userRoutine, external } = turn;
  const { wakeCall, group, run } = context;
  if (ceoRun && unasked && !userRoutine) {
    return 'Aus einem Weckruf heraus legst du keine Aufträge an — schlag es dem Nutzer in 1–2 Sätzen vor.';
  }
  const limit = limitRefusal(engine, chat);
  if (limit) return `Kein Auftrag angelegt. ${limit}`;
  // Without `orders` one task is allowed: at 0 the check lets the first through, and at 1 it
  // refuses the second.
  if (external && context.external && context.external.tasks >= (context.external.orders ?? 1)) {
    return 'Kein Auftrag angelegt: Aus einem Lauf von außen (Webhook, Artefakt) entsteht höchstens ein Auftrag — der läuft schon. Fass den Rest dort zusammen.';
  }

  const description = asText(args.description);
  assertBriefFits(description);
  const { id, title } = engine.tasks.create(
    agent,
    chat.id,
    { title: asText(args.title), description },
    context.fromMessage(),
    engine.chatExcerpt(chat.id),
    null,
    toolFlags(engine, turn, unasked),
  );
  // Counted after the creation, so that a creation that throws doesn't use up the allowance.
  if (context.external) context.external.tasks += 1;
  run.tasks.push(id);
  // If an artifact woke the agent, that one counts; otherwise the one behind the group run does,
  // if there is one.
  const artifactId = wakeCall?.kind === 'artifact' ? wakeCall.artifactId : group?.artifactId;
  if (artifactId) engine.rules.noteWakeTask(id, artifactId);
  const reply =
    wakeCall?.kind === 'routine'
      ? 'Hast du sonst nichts zu melden, antworte jetzt exakt: STILL.'
      : 'Antworte dem Nutzer dann nur noch mit 1–2 Sätzen zu deinem Vorgehen.';
  return `Auftrag „${title}“ angelegt (id ${id}); du arbeitest ihn ab sofort im Hintergrund ab. Der Nutzer bekommt das Ergebnis automatisch als Karte. Willst du danach selbst noch etwas tun (z. B. es als Artefakt reinstellen), ruf \`commit\` mit after_task "${id}" auf. ${reply}`;
};
