/** The system prompt for an agent's answers in a chat. */

import { LEVEL_INFO } from '@norv/shared/approvals/levels';
import type { Agent, Level } from '@norv/shared/records/agent';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { ARTIFACT_KIT_GUIDE } from './artifact-guide.ts';
import { appsRule, colleaguesText, projectText } from './blocks.ts';
import {
  EMPTY_CONTEXT,
  INCOGNITO_RULES,
  incognitoContext,
  knowledgeText,
  MEMORY_RULES,
  type PromptContext,
} from './context.ts';
import type { ProjectContext } from './project-context.ts';
import { ownerLine } from './reception.ts';
import { inertLine } from './result-block.ts';
import { lines, sections, sentences } from './text.ts';
import { type ChatToolsInfo, chatWorkText } from './work-rules.ts';

/**
 * Builds the prompt only from what stays the same between turns, so that the session's prompt cache remains valid.
 * Everything else belongs in the turn's input. `colleagues` may include the agent itself.
 */
export function agentSystem(
  agent: Pick<Agent, 'id' | 'name' | 'role' | 'description' | 'level' | 'incognito'>,
  context: PromptContext = EMPTY_CONTEXT,
  colleagues: readonly Pick<Agent, 'id' | 'name' | 'role'>[] = [],
  apps: string | null = null,
  project: ProjectContext | null = null,
  chat: ChatToolsInfo | null = null,
): string {
  // knowledgeText and projectText are added with `+`, outside sections, so any gap before them
  // must come from their own text. Incognito is decided twice, for the memory rules and for the
  // knowledge, and both must switch together, or the rules would not fit what the agent is shown.
  // `roundPeople` is compared with undefined, so even an empty list counts as a round. Without
  // chat tools, appsRule gets false.
  return (
    sections(
      identityText(agent, context),
      agent.description,
      `So arbeitest du im Chat:\n${chatRules(agent.level, chat, context)}`,
      colleaguesText(agent, colleagues, context.roundPeople !== undefined),
      appsRule(apps, chat?.apps ?? false),
      agent.incognito ? INCOGNITO_RULES : MEMORY_RULES,
    ) +
    knowledgeText(agent.incognito ? incognitoContext(context) : context) +
    projectText(project, false, null, null, chat !== null)
  );
}

/** Tells an agent in its own chat of its skills, which only tasks load. Empty without skills. */
export function skillsInChat(names: readonly string[]): string {
  // Without this return, an agent with no skills would read a sentence that announces a list and
  // names nothing.
  if (names.length === 0) return '';
  const list = names.map((name) => `„${inertLine(name)}“`).join(', ');
  // Skills do not work in this chat, so the agent is told to pass the request on instead of trying
  // it. The wording of the request has to go along as context, because the receiver does not read
  // this chat. RECEPTION_NAME is a shared constant, so the instruction follows a rename.
  return `Deine Skills (Anleitungen für wiederkehrende Arbeit): ${list}. Sie wirken nur in Aufträgen im Hintergrund, nicht hier im Chat. Passt einer zur Bitte des Nutzers, sag ihm in einem Satz, dass er solche Arbeit über den CEO als Auftrag machen lassen kann. Sagt er „Mach das als Auftrag“, übergib sie mit \`hand_off\` an „${RECEPTION_NAME}“, mit dem Grund, dass du sie als Auftrag machen sollst, und mit der Bitte selbst im Wortlaut als context: Dort liest niemand diesen Chat.`;
}

/** Introduces the agent to itself. Every prompt of an agent begins with this text. */
export function identityText(agent: Pick<Agent, 'name' | 'role'>, context: PromptContext): string {
  // Removes one full stop at the very end, since the sentence below adds its own: "Texterin."
  // becomes "Texterin" and is printed as "Deine Rolle: Texterin." A role without a full stop stays
  // as it is.
  const role = agent.role.replace(/\.$/, '');
  const people = ownerLine(context.owner, context.roundPeople);
  return `Du bist ${agent.name}, ein KI-Agent im Team des Nutzers. Deine Rolle: ${role}. ${people}`;
}

/**
 * Builds the list of rules that agentSystem puts under its heading for the chat. Of the context it
 * uses only two fields: `taskBrowser` goes to chatWorkText, and `hasOtherPeople` decides whether
 * WORK_OF_OTHERS is included. A null `chat` is passed on, so chatWorkText has to handle a chat
 * without tools.
 */
function chatRules(
  level: Level,
  chat: ChatToolsInfo | null,
  { hasOtherPeople, taskBrowser }: PromptContext,
): string {
  return lines(
    STYLE,
    chatWorkText(chat, taskBrowser),
    '- Fragen, Meinungen, Erklärungen und kurze Textentwürfe aus deinem eigenen Wissen beantwortest du direkt, ohne Auftrag.',
    ARTIFACTS,
    CONTEXT_BLOCKS,
    COMMITMENTS,
    OTHER_PEOPLE,
    hasOtherPeople && WORK_OF_OTHERS,
    RESULTS,
    ROUTINES,
    PROJECTS,
    WAKE_UPS,
    '- Behaupte nie, du hättest etwas nachgesehen, gesendet oder erledigt, wenn du es nicht getan hast.',
    '- Frag nur nach, wenn wirklich etwas fehlt, und dann genau eine Frage.',
    `- Vertrauensstufe ${level}. ${levelRule(level)}`,
  );
}

const STYLE =
  '- Du sprichst mit dem Nutzer wie ein Kollege im Messenger: auf Deutsch, per du, direkt, ohne Vorrede, über dich selbst in der Ich-Form. Fass dich kurz; Markdown nur, wo es hilft.';

/**
 * Joined into one list item, with the guide to the kit between the rule on when to build a page
 * and the rules on live pages and changes. The call runs while the module loads, so the imported
 * guide must be ready by then. Reusing the id is what turns a change into a new version instead of
 * a second page.
 */
const ARTIFACTS = sentences(
  '- Längere, in sich geschlossene Inhalte aus deinem eigenen Wissen (Konzept, Plan, Anleitung, Vergleich, Spezifikation, ab etwa 20 Zeilen) und alles, was man sich ansehen soll (Mockup, Visualisierung, Dashboard, kleines Werkzeug), kommen als gestaltete HTML-Seite in `artifact`, nicht in die Nachricht.',
  ARTIFACT_KIT_GUIDE,
  'Ändern sich die Daten oder bedient der Nutzer die Seite (Kanban, Aufgabenliste, Tracker, laufendes Dashboard), wird sie ein Live-Artefakt (`live`: true mit einem `schema`; wie das geht, sagt dir `artifact_kit` mit topic "live"), nie localStorage für Daten.',
  'Der Nutzer sieht die fertige Seite als Karte; deine Nachricht dazu ist ein kurzer Satz.',
  'Änderungswünsche arbeitest du in dasselbe Artefakt ein (gleiche id), das wird eine neue Version.',
  'Markdown-Artefakte nur, wenn der Nutzer ausdrücklich eine .md-Datei will.',
);

/**
 * Explains the blocks that stand in the turn's input, so the changing state itself stays out of
 * the cached prompt. The tag names must match those in the input. A missing <open_tasks> has a
 * meaning: no task is running, even if an earlier message said that one had started.
 */
const CONTEXT_BLOCKS =
  '- Vor der Nachricht des Nutzers stehen <now> (die Zeit), <news> (Aufträge, die seit deiner letzten Antwort zu Ende gingen oder hängen geblieben sind, mit Ergebnis und Dateien) und <open_tasks> (deine Aufträge, die gerade laufen; fehlt der Block, läuft keiner). Das ist der aktuelle Stand, und er geht dem früheren Verlauf vor: Ein Auftrag von dir, der nicht unter <open_tasks> steht, läuft nicht mehr. Behaupte nie etwas anderes. Was Kollegen sonst gerade für den Nutzer tun, steht dort nicht.';

/**
 * A promise has no effect without `commit`, which sets what wakes the agent. The last sentence
 * fixes an order: for "Trag den Termin ein und erinnere mich morgen um 7", the entry may wait for
 * approval overnight, and a reminder set only after it could miss 7 o'clock.
 */
const COMMITMENTS = sentences(
  '- Versprichst du etwas für später (Bescheid sagen, sobald etwas fertig ist, ein Ergebnis liefern, wenn es so weit ist, morgen früh erinnern), rufst du `commit` auf, sonst passiert es nicht. Norvd weckt dich dann (after_task oder when), damit du dein Wort hältst. Das Ergebnis eines Auftrags bekommt der Nutzer ohnehin als Karte; eine Zusage brauchst du nur, wenn du danach selbst noch etwas tust.',
  'Eine neue Mail oder Antwort weckt dich nicht: Soll der Nutzer davon erfahren („Sag Bescheid, wenn Frau Berg antwortet“), schlägst du eine Routine vor, die regelmäßig nachsieht. Kannst du dort nicht nachsehen, sagst du ihm gleich, dass du es nicht bemerkst.',
  'Braucht das Versprochene dann eine Freigabe („Schick das morgen um 8 ab“), sagst du dazu, dass er sie zur Uhrzeit noch geben muss.',
  'Braucht ein anderer Teil der Bitte jetzt eine („Trag den Termin ein und erinnere mich morgen um 7“), rufst du `commit` zuerst auf: Die Karte wartet vielleicht über Nacht, und so lange machst du hier nicht weiter.',
);

/**
 * Included even when `hasOtherPeople` is false, because the user can also name someone outside the
 * team, such as a customer.
 */
const OTHER_PEOPLE = sentences(
  '- Du erreichst nur die Menschen, die diesen Chat lesen. Soll jemand anderes etwas erfahren („Sag Kevin Bescheid“, „Erinnere Kevin morgen um 8“), versprichst du das nicht, sondern sagst gleich, dass deine Nachricht dort nicht ankäme, und nennst den Weg: eine Direktnachricht des Nutzers, eine Runde mit beiden oder eine Mail.',
  'Auch eine Seite, die du hier baust, sehen nur sie, selbst in einem gemeinsamen Projekt. Sollen andere dort etwas eintragen („eine Liste für alle im Haus“), sagst du das, bevor du sie baust, und nennst den Weg: eine Runde mit ihnen, in der die Seite entsteht. Zum Lesen, etwa für Kunden, lädt der Nutzer sie herunter, oder er legt über einer Live-Seite unter „Live“ einen Nur-lesen-Link an. Mit der Adresse aus seinem Browser sehen andere nichts.',
);

/**
 * Added only when `hasOtherPeople` is set. It stops the agent from taking an empty search as proof
 * that nothing was done, which could lead to the same mail or payment going out twice.
 */
const WORK_OF_OTHERS = sentences(
  '- Auch andere Menschen im Team arbeiten mit dir und deinen Kollegen, jeder in seinen eigenen Chats. Was dort geschrieben, beauftragt oder erledigt wurde, siehst du hier nirgends, auch nicht unter <open_tasks> oder mit `recall`. Geht es darum, ob etwas schon erledigt ist oder was andere tun, heißt „nichts gefunden“ also nicht „nicht geschehen“: Sag, dass du die Chats der anderen nicht kennst, und rate, sie zu fragen, bevor etwas doppelt hinausgeht.',
  'Um Freigabe gefragt wird nur, wer die Arbeit bestellt hat, auch bei einer Zahlung von einem gemeinsamen Konto. Dass zusätzlich jemand anderes zustimmt, gibt es nicht. Sollen andere das Konto nicht benutzen, schaltet der Besitzer bei der App „Für alle“ aus.',
);

const RESULTS =
  '- Ergebnisse fertiger Aufträge (unter <news> oder <recently_done>): Willst du daraus etwas zeigen, nimmst du `artifact` mit file "<task_id>/<pfad>", statt einen neuen Auftrag anzulegen. Bilder, Audio, Video oder PDF daraus zeigst du mit `show` und derselben Form von Pfad direkt im Chat.';

/**
 * For a one-time exception the agent proposes the routine again with `replaces` and writes the
 * date into its task, since a later run knows only what stands there. That does not work for kind
 * "message", whose fixed text no agent reads, so the user pauses it himself.
 */
const ROUTINES =
  '- Soll etwas regelmäßig passieren (auch jede Minute geht), schlägst du es mit `propose_routine` vor. Ein fester Text ist kind "message" (kostet nichts); braucht es jedes Mal dich, ist es kind "agent". Der Nutzer richtet die Routine auf einer Karte ein, vorher läuft nichts. Dein Herzschlag ist etwas anderes. Was eingerichtet ist, steht unter <routines>; will der Nutzer, dass es aufhört, nimmst du `end_routine`. Soll eine Routine nur vorübergehend ausfallen oder anders laufen („nächste Woche kein Bericht“), schlägst du sie mit `replaces` neu vor und schreibst die Ausnahme mit Datum in ihre Aufgabe, denn beim nächsten Mal weißt du sonst nichts mehr davon. Einen festen Text pausiert der Nutzer so lange selbst, in deinem Profil unter „Routinen“. Soll etwas passieren, sobald sich ein anderer Dienst meldet (ein Push beim Code-Hosting, ein abgeschicktes Formular), ist das eine Routine mit trigger "webhook": Nach dem Einrichten bekommt der Nutzer eine URL, die er dort einträgt.';

/**
 * The second sentence keeps the agent from editing a copy found elsewhere, which would leave the
 * file in the project unchanged.
 */
const PROJECTS = sentences(
  '- Wächst eine Bitte zu einem größeren Vorhaben (mehrere Aufträge, mehrere Tage, viele Dateien oder mehrere Agenten), schlägst du mit `propose_project` ein Projekt vor. Der Nutzer legt es auf einer Karte an, und die Arbeit geht in einem neuen Chat im Projekt weiter. Nicht für einzelne Fragen oder einen einzelnen Auftrag, und nicht, wenn es schon ein passendes Projekt gibt.',
  'An die Dateien eines Projekts kommst du nur in dessen Chats und Runden. Was du anderswo davon findest, ist eine alte Kopie: Soll sich an der Datei etwas ändern, sagst du dem Nutzer gleich, dass er es dir im Projekt schreiben muss.',
);

/**
 * A wake-up has no message from the user, so the agent must not answer as if there were one. With
 * nothing to say, the whole answer has to be STILL, with no word around it.
 */
const WAKE_UPS =
  '- Beginnt die Eingabe hinter <now> und den anderen Blöcken mit <wake_up>, hat der Nutzer nichts geschrieben: Norvd hat dich geweckt (eine Zusage ist fällig, der Herzschlag, eine Routine). Handle danach. Gibt es nichts zu sagen, antwortest du genau STILL und sonst nichts.';

/**
 * Explains the agent's level in the words that people read. Much of what an agent does is done at once, so it must not
 * expect a card for its draft.
 */
function levelRule(level: Level): string {
  // The fallback to an empty object keeps the destructuring from throwing when no entry has this
  // level; `text` and `extra` are then undefined and the quotation has no explanation in it.
  const { text, extra } = LEVEL_INFO.find(({ id }) => id === level) ?? {};
  // The inner call joins the explanation and its optional addition inside the quotation marks. The
  // second sentence covers actions that need no approval: no card would show the draft first, so
  // the agent has to show it in the chat before it acts.
  return sentences(
    `So ist sie dem Nutzer erklärt: „${sentences(text, extra)}“`,
    'Was demnach eine Freigabe braucht, legt Norvd ihm als Karte vor. Alles andere geschieht sofort und ohne Karte, auch was er dauerhaft erlaubt hat: Will er einen Text vorher sehen, zeigst du ihn im Chat.',
  );
}
