/**
 * The tools with which an agent proposes a routine on a card and ends its own routines. A refusal is the tool's answer.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { RoutineCard } from '@norv/shared/records/cards';
import type { Routine, RoutineKind, RoutineTrigger } from '@norv/shared/records/routine';
import { cut } from '@norv/shared/text';
import { oneOf, schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { runsPerDay, scheduleText } from '#base/time/schedule-language.ts';
import { sentences } from '#prompts/text.ts';
import { emitMessage } from '../announce.ts';
import { quietNote } from '../devices/push/quiet-hours.ts';
import { sanitizeAll } from '../settings/sanitize.ts';
import type { TaskFlags } from '../tasks/types.ts';
import { asText } from '../text.ts';
import { end } from './change.ts';
import { roundOf } from './prompt-text.ts';
import { routineSchedule, timesOfWeek } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';
import {
  cleanTitle,
  readMaxPerDay,
  SCHEDULE_HELP,
  TEXT_MAX,
  TITLE_MAX,
  WEBHOOK_SCHEDULE_TEXT,
} from './values.ts';
import { keepsAddress } from './webhook.ts';

/** The chat of the run that uses the tools. `external` marks an external run. */
export interface ToolPlace {
  /**
   * A proposal is posted as a message in this chat. The chat also decides which open cards count
   * as duplicates and which routines the agent can replace or end.
   */
  chatId: string;
  /**
   * When true, `end_routine` refuses outright, while a proposal still goes through and its card
   * carries the mark.
   */
  external: boolean;
  /** Returns who has asked for the agent's current work. */
  flags?(): TaskFlags;
}

/** Neither tool needs an approval: a proposal is decided on its own card, and ending a routine is harmless. */
export const ROUTINE_TOOLS = ['propose_routine', 'end_routine'] as const;

/**
 * Taken by position, so reordering `ROUTINE_TOOLS` would swap the names of the two handlers below.
 */
const [PROPOSE, END] = ROUTINE_TOOLS;
/**
 * A longer rationale is cut, not refused, unlike the routine's text, which is refused when it
 * exceeds `TEXT_MAX`.
 */
const RATIONALE_MAX = 300;
const END_REASON_MAX = 200;

/**
 * Schedules repeat every week, so none has a day of the month. Even and odd weeks are no help: week 1 follows week 53.
 */
const SELDOM_HELP =
  'Soll es seltener sein (alle zwei Wochen, am letzten Freitag im Monat), nimm kind „agent“ am passenden Wochentag, und schreib in text, an welchen Tagen etwas zu tun ist: „alle zwei Wochen“ mit dem ersten Datum, nie nach geraden oder ungeraden Kalenderwochen. Für ein Datum („jeden 10. im Monat“) nimm „täglich“, denn es fällt auf jeden Wochentag. Für etwas, das einmal im Jahr kommt (Geburtstag, Versicherung), schlägst du keine Routine vor, sondern rufst `commit` mit dem nächsten Datum auf, und schreibst in what, dass du danach gleich für das nächste Jahr zusagst.';

/**
 * The answer for time routines, to which `propose` adds the note about quiet hours.
 */
const PROPOSED =
  'Vorschlag liegt dem Nutzer als Karte vor. Eingerichtet ist die Routine erst, wenn er auf [Einrichten] tippt — sag in einem Satz, was sie tut, und behaupte nicht, sie laufe schon.';
const WEBHOOK_PROPOSED =
  'Vorschlag liegt dem Nutzer als Karte vor. Nach [Einrichten] zeigt Norvd ihm die Webhook-URL zum Kopieren — sag in einem Satz, was passiert, wenn die URL aufgerufen wird, und behaupte nicht, es laufe schon. Die URL kennst du nicht.';

/**
 * Binds both tools to one agent and one chat. The handlers keep only the agent's id and look up
 * stored records at each call, so changes made after the tools were built are seen.
 */
export function routineTools(engine: RoutinesEngine, agent: Agent, place: ToolPlace): McpToolDef[] {
  return [
    {
      name: PROPOSE,
      description: sentences(
        'Schlägt dem Nutzer etwas vor, das Norvd regelmäßig tut: zu festen Zeiten oder in Abständen ab einer Minute. Der Nutzer richtet es per Karte ein; vorher passiert nichts.',
        'kind „message“ schickt jedes Mal genau den festen Text, ohne Modell und kostenlos (Erinnerungen, Pings, feste Hinweise).',
        'kind „agent“ weckt dich jedes Mal mit der Aufgabe (z. B. neue Mails zusammenfassen) und kostet pro Lauf.',
        `Takte: ${SCHEDULE_HELP}.`,
        'trigger „webhook“: läuft statt nach Takt jedes Mal, wenn ein anderer Dienst (Code-Hoster, Zahlungsdienst, Automatisierung, Formular, Skript) die Webhook-URL aufruft. Die URL zeigt Norvd dem Nutzer nach dem Einrichten. Bei kind „agent“ bekommst du den Inhalt des Aufrufs.',
      ),
      inputSchema: schema(
        {
          title: text(`Kurzer Name, max. ${TITLE_MAX} Zeichen`),
          trigger: oneOf(
            ['time', 'webhook'] satisfies RoutineTrigger[],
            '„time“ (Standard): nach Takt. „webhook“: bei jedem Aufruf einer Webhook-URL, dann ohne schedule',
          ),
          schedule: text(`Wann, nötig bei „time“, ${SCHEDULE_HELP}. ${SELDOM_HELP}`),
          kind: oneOf(
            ['message', 'agent'] satisfies RoutineKind[],
            '„message“: fester Text ohne Modell. „agent“: du wirst mit der Aufgabe geweckt',
          ),
          text: text(
            'Bei „message“ genau der Text, der geschickt wird (bei Webhooks mit Platzhaltern wie {{repository.name}} oder {{inhalt}}). Bei „agent“ die Aufgabe in 1–3 Sätzen, an dich selbst gerichtet',
          ),
          max_per_day: {
            type: 'number',
            description:
              'Nur bei „webhook“: höchstens so viele Aufrufe am Tag (Standard: 100 bei „agent“, 500 bei „message“, mit replaces so viele wie bisher)',
          },
          also_at_night: {
            type: 'boolean',
            description: 'Abstände ruhen von 22 bis 7 Uhr. true = auch nachts, nur wenn der Nutzer das will',
          },
          rationale: text('Warum, ein Halbsatz (z. B. dass der Nutzer es gerade gesagt hat)'),
          replaces: text('Id einer deiner Routinen, die diese ersetzt (um Takt oder Text zu ändern)'),
        },
        ['title', 'kind', 'text'],
      ),
      // Everything after this step reads the sanitised arguments, so the length check, the
      // comparison with open cards and the stored card agree on the same text.
      handler: async (args) => propose(engine, agent.id, place, sanitizeAll(args)),
    },
    {
      name: END,
      description:
        'Beendet sofort eine deiner Routinen, z. B. wenn der Nutzer sagt, dass du damit aufhören sollst. Braucht keine Bestätigung.',
      inputSchema: schema(
        {
          id: text('Id der Routine, wie sie in <routines> steht'),
          reason: text('Warum, ein Halbsatz'),
        },
        ['id'],
      ),
      handler: async (args) => endOwn(engine, agent.id, place, sanitizeAll(args)),
    },
  ];
}

/**
 * Turns the arguments into a card with `checkedCard`, stores it as a message of the agent and
 * returns a sentence for the agent. Nothing is stored when the proposal is refused, and no routine
 * is created here: that waits for the user's decision on the card.
 */
function propose(
  engine: RoutinesEngine,
  agentId: string,
  place: ToolPlace,
  args: Record<string, unknown>,
): string {
  const { store } = engine;
  const card = checkedCard(engine, agentId, place, args);
  // A string is a refusal and a card is an object, so the type alone tells them apart.
  if (typeof card === 'string') return card;
  // The message and its audit entry are stored together or not at all. The announcement waits for
  // the commit, so nobody is told of a message that was rolled back.
  store.transaction(() => {
    const message = store.addMessage({ chatId: place.chatId, author: 'agent', agentId, card });
    const { title, schedule, kind } = card;
    store.audit(agentId, 'routine.proposed', message.id, { title, schedule, kind });
    store.afterCommit(() => emitMessage(engine, message, true));
  });
  // Returns early because calls of a webhook follow no schedule, so there are no times of the week
  // to compare with quiet hours.
  if (card.trigger === 'webhook') return WEBHOOK_PROPOSED;
  // `requestedBy` is null when several people asked. The quiet hours are then those of the chat's
  // owner.
  const person = card.requestedBy ?? store.chatOwner(place.chatId);
  return sentences(PROPOSED, quietNote(engine, person, timesOfWeek(card, engine.now())));
}

/** Returns the card for a proposal, or a German sentence that tells the agent why the proposal is refused. */
function checkedCard(
  engine: RoutinesEngine,
  agentId: string,
  { chatId, external, flags = () => ({}) }: ToolPlace,
  args: Record<string, unknown>,
): RoutineCard | string {
  const { store } = engine;
  // The tools hold only an id, so the agent may be gone by the time one is called.
  if (!store.agent(agentId)) return 'Agent nicht gefunden.';
  // Anything but the exact word „agent“ becomes a message, the kind that runs without a model. An
  // unknown trigger likewise becomes „time“, which then requires a schedule.
  const kind: RoutineKind = args.kind === 'agent' ? 'agent' : 'message';
  const trigger: RoutineTrigger = args.trigger === 'webhook' ? 'webhook' : 'time';
  const title = cleanTitle(asText(args.title));
  const content = asText(args.text).trim();
  // A schedule sent along with a webhook is dropped, not refused.
  const entered = trigger === 'time' ? asText(args.schedule).trim() : '';
  const schedule = routineSchedule(entered);
  if (!title) return 'Titel fehlt.';
  if (!content) return kind === 'message' ? 'Text der Nachricht fehlt.' : 'Aufgabe fehlt.';
  // Measured after trimming: 2000 characters pass, 2001 are refused.
  if (content.length > TEXT_MAX) return `Zu lang (max. ${TEXT_MAX} Zeichen).`;
  if (trigger === 'time' && !schedule) {
    return `Den Takt „${cut(entered, 200)}“ verstehe ich nicht (mindestens 1 Minute). Möglich: ${SCHEDULE_HELP}. ${SELDOM_HELP}`;
  }

  // A blank id counts as no replacement, not as an unknown routine.
  const replaces = asText(args.replaces).trim() || null;
  const replaced = replaces === null ? null : ownRoutine(store, replaces, agentId, chatId);
  // `ownRoutine` answers with null, a refusal or the routine. After this line and the next, null
  // can only mean that no replacement was asked for.
  if (replaces !== null && !replaced) return `Routine ${cut(replaces, 200)} gibt es bei dir nicht (mehr).`;
  if (typeof replaced === 'string') return replaced;
  // Compares the schedule as it was typed, so „täglich 8:00“ and „täglich 08:00“ are not
  // recognised as the same. A different title does not make a proposal new.
  const isProposed = store.openCards(null, 'routine').some(
    ({ card, chatId: other }) =>
      card?.type === 'routine' &&
      card.agentId === agentId &&
      card.text === content &&
      card.schedule === entered &&
      // Ignore proposals to other people, which this person must not learn about.
      store.sameContext(other, chatId),
  );
  if (isProposed) return 'Liegt dem Nutzer schon als Vorschlag vor.';
  if (replaced && replaced.trigger !== trigger) {
    return 'Zeit- und Webhook-Routinen lassen sich nicht gegenseitig ersetzen — schlag eine neue vor und beende die alte.';
  }

  // The agent doesn't know the limit of a routine of which it only changes the text.
  const maxPerDay = args.max_per_day ?? (replaced?.kind === kind ? replaced.maxPerDay : null);
  // Also accepts the word as a string. Without a schedule, as for webhooks, this stays false.
  const alsoAtNight = schedule !== null && (args.also_at_night === true || args.also_at_night === 'true');
  // `requesterIn` is asked only if `flags` leaves `requestedBy` undefined. A null from `flags` is
  // kept.
  const { requestedBy = store.requesterIn(chatId), bySeveral } = flags();
  // The card keeps the schedule as entered beside its readable form. For webhooks, `runsPerDay`
  // holds the daily limit from `readMaxPerDay`: 7000 becomes 5000, 2.4 becomes 2, and 0 or null
  // gives the default of the kind. `replaces` must stay on the card, because `lastGoodRun` follows
  // it to find the last successful run of the earlier routine.
  return {
    type: 'routine',
    agentId,
    requestedBy: bySeveral ? null : requestedBy,
    title,
    kind,
    trigger,
    text: content,
    schedule: entered,
    scheduleText: schedule ? scheduleText(schedule) : WEBHOOK_SCHEDULE_TEXT,
    alsoAtNight,
    budgetEur: 0,
    runsPerDay: schedule ? runsPerDay(schedule, !alsoAtNight) : readMaxPerDay(maxPerDay, kind),
    rationale: cut(asText(args.rationale), RATIONALE_MAX),
    replaces,
    ...(replaced?.trigger === 'webhook' && {
      keepsAddress: keepsAddress(engine, replaced, { trigger, kind }),
    }),
    status: 'open',
    ...(external && { external }),
  };
}

/**
 * Ends the routine at once, without a card, so the refusals here are the only checks before `end`.
 */
function endOwn(
  engine: RoutinesEngine,
  agentId: string,
  { chatId, external }: ToolPlace,
  args: Record<string, unknown>,
): string {
  // Checked before the lookup, so an external run gets the same answer for every id.
  if (external) {
    return 'Aus einem Lauf von außen (Webhook, Artefakt) beendest du keine Routine — sag es im Text, der Nutzer beendet sie selbst.';
  }
  const routine = ownRoutine(engine.store, asText(args.id).trim(), agentId, chatId);
  if (!routine) return 'Diese Routine gibt es bei dir nicht (mehr).';
  if (typeof routine === 'string') return routine;
  // A missing reason is stored as null, not as an empty text.
  end(engine, routine.id, agentId, { reason: cut(asText(args.reason), END_REASON_MAX) || null });
  return `Routine „${routine.title}“ ist beendet.`;
}

/**
 * Finds a routine of the agent that has not ended. Returns a refusal for the agent if it is one of a round, which the
 * agent's prompt lists in this chat, too, but which only the round can change.
 */
function ownRoutine(
  store: RoutinesEngine['store'],
  routineId: string,
  agentId: string,
  chatId: string,
): Routine | string | null {
  const routine = store.routine(routineId);
  // An unknown id, another agent's routine and an ended one all give null, so the agent cannot
  // tell them apart.
  if (routine?.agentId !== agentId || routine.status === 'ended') return null;
  if (store.sameContext(routine.chatId, chatId)) return routine;
  // `roundOf` is asked only if the routine's chat is in the context of this chat's principal.
  // Otherwise the result is null, and the refusal below, which names the title, is never built.
  const round = store.inContext(routine.chatId, store.principalOf(chatId)) && roundOf(store, routine);
  if (!round) return null;
  return `„${routine.title}“ gehört zur ${round}, und nur dort kannst du sie ändern oder beenden. Noch ist alles wie bisher. Sag dem Nutzer, dass er dir das in der Runde schreiben muss, und schlag hier keine zweite vor.`;
}
