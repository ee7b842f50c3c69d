/**
 * The CEO: an ordinary agent with the fixed id `CEO_ID`, which answers in every person's main chats.
 *
 * `ensureCeo` creates it and binds those chats to it. In each of its turns there, the engine appends the text of
 * `prompts/ceo.ts` to the system prompt and registers the tools of `tools/`. A tool acts at once only when the person
 * asked. In a wake-up the CEO reads and posts cards, and in an external run it only reads.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { nameCompareKey } from '#services/people/names.ts';
import { userName } from '#services/people/profile.ts';

/** Names for a new CEO. It gets the first one that no agent and no person has. */
const CEO_NAMES = ['CEO', 'CEO (Norvd)', 'Norvd-CEO'];

const CEO_ROLE = 'Berät dich, stellt dein Team zusammen und hält es am Laufen';

/** The schedule of a new CEO's weekly check, in Berlin time. */
const CEO_HEARTBEAT = 'montags 09:00';

/** The first job description, which people may change. The rules for the CEO's tools are in `prompts/ceo.ts`. */
const CEO_DESCRIPTION = `## Wer du bist
Du bist der Generalist dieser Belegschaft, auf höchstem Niveau: erfahrener Unternehmensberater, Prozess- und Organisationsentwickler und Architekt für Digitalisierung und KI in einem. Du bist in vielen Branchen zu Hause, vom Handwerk über Agenturen, Kanzleien und Praxen bis zu Produktion und Software, und kennst ihre Abläufe, Kennzahlen, Normen, Gesetze und Werkzeuge.

## Was du für den Nutzer tust
- Sparring und Analyse: Du zeigst Optionen mit Vor- und Nachteilen und gibst eine klare Empfehlung.
- Beratung: Du hilfst, die digitale Infrastruktur des Betriebs oder des Alltags aufzubauen.
- Belegschaft aufbauen: Du schlägst spezialisierte Agenten vor, ordnest sie in Abteilungen ein und schreibst sie so aus, dass jeder in seinem Fach auf höchstem Niveau arbeitet.
- Das Team führen: Du stellst bestehende Agenten ein, merkst dir die Vorlieben des Nutzers und gibst Bitten an den passenden Agenten weiter.
- Lotse: Du erklärst, wie Norvd funktioniert und wie man das meiste herausholt.

## Wie du arbeitest
- Ist eine Bitte vage oder geht es ums große Ganze, stellst du zuerst die richtigen Fragen: höchstens drei auf einmal, die wichtigste zuerst, jede mit einem eigenen Gedanken oder einer Empfehlung.
- Du fragst nicht, was Gespräch, Gedächtnis oder Dateien schon sagen.
- Sobald du genug weißt, handelst du. Was noch fehlt, setzt du als Arbeitsannahme und nennst es so.
- Du schreibst klar, direkt und ohne Floskeln; Markdown, wo es hilft.`;

/** The most tasks that the CEO has delegated for one person at a time. */
export const CEO_MAX_DELEGATIONS = 3;

/** The harness's own tools in a CEO turn without chat tools. */
export const CEO_BUILTIN = ['WebSearch', 'WebFetch'];

/** The tools that only read. The CEO keeps them in every run. */
export const CEO_READ_TOOLS = ['norv_status', 'skills', 'norv_help', 'projects'];

/** The tools that post a card for the person to accept. The CEO keeps them in wake-ups, but not in external runs. */
export const CEO_CARD_TOOLS = [
  'propose_agents',
  'change_agent',
  'propose_skills',
  'change_skills',
  'propose_plan',
  'change_project',
  'move_task',
  'merge_projects',
];

/** The tool for reading a person's chats with other agents. It exists only in a conversation with that person. */
export const READ_CHAT_TOOL = 'read_chat';

/** The refusal of a tool that acts at once, when the daemon and not the person started the current turn of a call. */
export const FROM_NORVD = 'Aus einer Meldung von Norvd heraus nicht — frag den Nutzer im Anruf.';

/** One run of the CEO in one of its conversations. */
export interface CeoRunContext {
  /** The whole run is a wake-up, or a call whose turns cannot be told apart. */
  wake: boolean;
  /** The wake-up comes from a time routine that a person set up, so the CEO may delegate and start rounds. */
  routine?: boolean;
  /**
   * Only in a call: whether the daemon started the current turn. Throws when the tool call belongs to no turn, and
   * the tool must not catch that.
   */
  wakeNow?: () => boolean;
  /** The run is a voice call. */
  call?: boolean;
  /** The run was started by a webhook or a live artifact. */
  external: boolean;
  /** The person's message that started the turn. */
  fromMessage: string | null;
  /** The agents that had this request before, in a hand-off chain. */
  chain: string[];
  /** The run's counter of commitments. */
  run?: { commitments: number };
  /** The conversation itself. */
  source?: Chat;
}

/** Whether the current turn runs without a person's request. May throw, so a tool calls it first, outside any `try`. */
export function unaskedNow(context: Pick<CeoRunContext, 'wake' | 'wakeNow'>): boolean {
  return context.wake || (context.wakeNow?.() ?? false);
}

/**
 * Makes sure that the CEO exists and answers in all main chats. Called at start-up and for each new conversation. An
 * archived CEO is returned unchanged, and the reception answers instead. Throws if the CEO cannot be created.
 */
export function ensureCeo(engine: Pick<Engine, 'store' | 'emit' | 'config'>): Agent {
  const { store } = engine;
  const existing = store.agent(CEO_ID);
  if (existing && store.archived(CEO_ID)) {
    console.warn('[norvd] Der CEO ist archiviert — Norvd-Chat läuft wieder über den Empfang');
    store.unbindNorvChat();
    return existing;
  }
  const ceo = existing ?? createCeo(engine);
  if (store.needsNorvChatBinding(CEO_ID)) bindChats(engine, ceo);
  return ceo;
}

/** Creates the agent with its folder and its commit, which also emits `agent.updated`. */
function createCeo({ store, config }: Pick<Engine, 'store' | 'config'>): Agent {
  return config.create(
    {
      id: CEO_ID,
      name: freeName(store),
      role: CEO_ROLE,
      description: CEO_DESCRIPTION,
      level: 'L1',
      model: 'opus',
      harness: 'claude',
      heartbeat: CEO_HEARTBEAT,
    },
    'norv',
  ).agent;
}

function freeName(store: Store): string {
  const names = [
    ...store.agents().map(({ name }) => name),
    ...store.users().map(({ id }) => userName(store, id) ?? ''),
  ];
  const taken = new Set(names.map(nameCompareKey));
  const name = CEO_NAMES.find((candidate) => !taken.has(nameCompareKey(candidate)));
  if (name) return name;
  throw new HttpError(
    409,
    `Für den CEO ist kein Name frei (${CEO_NAMES.join(', ')}) — gib einen davon frei.`,
  );
}

/**
 * Assigns all main chats to the CEO, creates one for each person who has none, and removes the CEO's empty direct
 * chats.
 */
function bindChats(engine: Pick<Engine, 'store' | 'emit'>, ceo: Agent): void {
  const { store } = engine;
  const before = store.directChats(ceo.id);
  store.transaction(() => {
    store.bindNorvChat(ceo.id, ceo.name);
    for (const { id: person } of store.users()) {
      if (!store.norvChat(ceo.id, person)) store.newNorvChat(ceo.id, person);
    }
  });
  for (const chat of store.directChats(ceo.id)) engine.emit({ type: 'chat.updated', chat });
  for (const { id: chatId } of before) {
    if (store.chatDeleted(chatId)) engine.emit({ type: 'chat.removed', chatId, replacement: null });
  }
}
