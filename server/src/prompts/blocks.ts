/** The blocks that the prompts of chats and tasks share, and the list of open tasks for a chat turn. */

import type { Agent } from '@norv/shared/records/agent';
import type { MissionStep } from '@norv/shared/records/mission';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { goesOnByItself, isUnfinished, waitsForPerson } from '@norv/shared/tasks';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { truncate } from '@norv/shared/text';
import { roughDuration } from '#base/time/age.ts';
import { berlinDay, shortTimeText } from '#base/time/berlin-time.ts';
import type { ProjectContext } from './project-context.ts';
import { inertLine } from './result-block.ts';
import { lines, sections, sentences } from './text.ts';

/** A call of the shell lasts until its command has ended. */
const ENDLESS_COMMANDS =
  'Was nicht von selbst endet, etwa einen Webserver, startest du mit `BEFEHL > server.log 2>&1 &`. Es läuft höchstens bis zum Ende deines Auftrags, im Chat bis zehn Minuten nach deiner letzten Antwort. Sieh nach, ob es noch läuft, bevor du sagst, dass es erreichbar ist.';

/** In archives from Windows, `unzip` turns "Maße" into a name that is invalid UTF-8. */
const UNREADABLE_NAMES =
  'Macht unzip aus Umlauten in Namen unlesbare Zeichen, wie bei ZIPs aus Windows, löschst du das Entpackte und nimmst `python3 -m zipfile -e`. Dateien mit solchen Namen kommen beim Nutzer nicht an.';

/** The agent's computer may be on the server or on a person's machine. */
const COMMITS_ELSEWHERE =
  'Arbeitest du mal auf dem Server und mal auf einem Mac, kommen die Dateien deiner Git-Klone mit, neue Commits aber oft erst nach einem Push. Änderungen, die nicht committet aussehen, verwirfst du darum nicht.';

/** For prompts that offer a shell in the agent's computer. */
export const SHELL_RULES = sentences(ENDLESS_COMMANDS, UNREADABLE_NAMES, COMMITS_ELSEWHERE);

/** For prompts whose answer is stored and read on other days than the messages that it is written from. */
export const DATES_FOR_DAYS = 'Aus „morgen“ oder „nächsten Freitag“ machst du das Datum.';

/** Words that are read later than this after they were written are late. */
const LATE_MS = 5 * 60_000;

/**
 * Tells the agent the age of a message that waited for a restart, the cost limit or other work. Empty if it is new. A
 * message from before midnight is never new, because its "morgen" means today, and neither is one that `isOvertaken` by
 * words that were written after it.
 */
export function lateNote(written: Timestamp, now: Date, isOvertaken = false): string {
  const writtenAt = new Date(written);
  const ageMs = now.getTime() - writtenAt.getTime();
  const isLate = isOvertaken || ageMs > LATE_MS || (ageMs > 0 && berlinDay(writtenAt) !== berlinDay(now));
  if (!isLate) return '';
  return `Diese Nachricht ist vom ${shortTimeText(writtenAt)}, also ${roughDuration(ageMs)} alt. Ist sie überholt, frag nach, statt sie auszuführen.`;
}

export const TASK_STATUS_TEXT: Readonly<Record<TaskStatus, string>> = {
  new: 'neu',
  running: 'läuft',
  waiting: 'wartet auf den Nutzer',
  paused: 'angehalten',
  blocked: 'blockiert',
  done: 'fertig',
  cancelled: 'abgebrochen',
};

/**
 * The status of a finished task on whose result the next step of a mission builds. Without this hint, the agent would
 * correct the result in the chat, where no step learns of it.
 */
const AWAITED =
  'fertig, aber der nächste Schritt seines Vorhabens baut auf dem Ergebnis auf. Will der Nutzer es ändern, dann nur im Auftrag selbst, denn von einer Fassung im Chat erfährt der Schritt nichts';

const ALSO_THERE =
  'Ändert der Nutzer es jetzt, sag ihm, dass dort noch die Fassung davor steckt und er dort auch Bescheid geben muss';

type MadeFromIt = readonly Pick<MissionStep, 'title' | 'agentName'>[];

/**
 * Tells an agent to warn people who correct a finished result from which later steps of a mission were already made. They
 * do so in its chat or in the task itself. Empty without such steps.
 */
export function madeFromText(steps: MadeFromIt, state = 'Dein Auftrag war schon fertig'): string {
  const names = steps.map(({ title, agentName }) => `„${inertLine(title)}“ (${inertLine(agentName)})`);
  return names.length > 0
    ? `${state}. Aus diesem Ergebnis entstand schon ${names.join(', ')}: ${ALSO_THERE}`
    : '';
}

function doneText(taskId: string, waiting?: WaitingInfo): string {
  const state = waiting?.takesSupplement?.(taskId) ? AWAITED : 'fertig';
  return madeFromText(waiting?.stepsMadeFrom?.(taskId) ?? [], state) || AWAITED;
}

function statusText(task: ListedTask, waiting?: WaitingInfo): string {
  if (task.status === 'done') return doneText(task.id, waiting);
  return goesOnByItself(task) ? 'wartet und geht von selbst weiter' : TASK_STATUS_TEXT[task.status];
}

/** The maximum length of each text that another agent has written in the line of a delegated task. */
const OTHERS_MAX = 80;

type ListedTask = Pick<Task, 'id' | 'title' | 'status' | 'waitsFor' | 'step' | 'hint' | 'chatId'>;

/** Whether tasks can take the person's words. If given, such tasks are listed with the id for `continue_task`. */
export interface WaitingInfo {
  /** The id of the turn's chat. */
  chatId: string;
  /** The open card that a message of the person would replace; null if the task waits for none. */
  waitingOn(taskId: string): { kind: string; text: string } | null;
  /** Whether the task can take the person's words as a supplement. */
  takesSupplement?(taskId: string): boolean;
  /** The steps of running missions that were made from a finished task's result. */
  stepsMadeFrom?(taskId: string): MadeFromIt;
  /** The name of the person who alone can decide a waiting task; null if that is certainly the person of the chat. */
  decider?(taskId: string): string | null;
}

/** A running mission, as its chats and the CEO's overview tell of it. */
export interface ListedMission {
  goal: string;
  /** The id of the chat with its plan. */
  chatId: string;
  done: number;
  total: number;
  /** The subjects of the open cards on which the mission or one of its steps waits for the person. */
  questions: readonly string[];
}

export interface DelegatedTask {
  task: ListedTask;
  /** The name of the agent that works on the task; empty if the agent no longer exists. */
  agentName: string;
}

/** The `<open_tasks>` block of a turn's input; empty if there are no open tasks. */
export function tasksSnapshot(
  tasks: readonly ListedTask[],
  waiting?: WaitingInfo,
  delegated: readonly DelegatedTask[] = [],
  missions: readonly ListedMission[] = [],
): string {
  const own = tasks.map((task) => ownLine(task, waiting));
  const others = delegated
    .filter(({ task }) => isUnfinished(task))
    .map((entry) => delegatedLine(entry, waiting));
  if (own.length + others.length + missions.length === 0) return '';
  return lines(
    '<open_tasks>',
    ...own,
    others.length > 0 && DELEGATED_HEADING,
    ...others,
    ...missions.map(
      (mission) => missionLine(mission) + (mission.chatId === waiting?.chatId ? '' : OTHER_PLAN),
    ),
    missions.length > 0 && MISSION_CHANGES,
    missions.some(({ questions }) => questions.length > 0) && MISSION_BUTTONS,
    '</open_tasks>',
  );
}

export function missionLine({ goal, done, total, questions }: ListedMission): string {
  const cards = questions.map((question) => `„${inertLine(question)}“`).join(', ');
  const asks = cards && `, wartet auf die Entscheidung des Nutzers: ${cards}`;
  return `- Vorhaben „${inertLine(goal)}“ — ${done} von ${total} Schritten${asks}`;
}

const OTHER_PLAN = ' (Plan in einem anderen Gespräch)';
/** Tells the CEO how changes reach a mission. It would otherwise promise one that no step learns of. */
const MISSION_CHANGES =
  'Ändert der Nutzer etwas an einem Vorhaben, lesen es dessen weitere Schritte von selbst, auch wenn der Plan in einem anderen Gespräch steht. Sag ihm, dass fertige Schritte bleiben, wie sie sind, und vergib keine selbst. Soll es erst weitergehen, wenn er Bescheid sagt, fragt ihn der nächste Schritt. Auf einen Tag oder eine Uhrzeit wartet keiner: Soll etwas davon erst später geschehen („schick ihm das erst morgen“), gib auch diese Bitte sofort mit hand_off dem Kollegen, der es in seinem Chat für dann zusagt.';
const MISSION_BUTTONS =
  'Wartet ein Vorhaben auf eine Entscheidung, geht es nur mit der Karte dazu weiter. Entscheidet der Nutzer hier, schick ihn zu ihr (unter „Wartet auf dich“).';

const DELEGATED_HEADING =
  'Von dir vergeben — ergänzt der Nutzer einen davon, gib seine Worte mit continue_task weiter, statt neu zu vergeben:';

function ownLine(task: ListedTask, waiting: WaitingInfo | undefined): string {
  const decider = waitsForPerson(task) ? inertLine(waiting?.decider?.(task.id) ?? '') : '';
  if (decider) return `- „${inertLine(task.title)}“ — ${waitsFor(decider)}${ownWait(task, waiting)}`;
  const step = task.step ? ` (gerade: ${inertLine(task.step)})` : '';
  const hint = task.hint ? ` — ${inertLine(task.hint)}` : '';
  const isElsewhere = waiting !== undefined && task.chatId !== waiting.chatId;
  const wait = isElsewhere ? ELSEWHERE : ownWait(task, waiting);
  return `- „${inertLine(task.title)}“ — ${statusText(task, waiting)}${step}${hint}${wait}`;
}

/**
 * Ends the line of a task that belongs to another chat. Without it, an agent answers "Halt!" with a promise that it
 * can't keep, and the order goes out.
 */
const ELSEWHERE =
  ' — aus einem anderen Chat oder einer Runde, von hier aus kannst du ihn weder ändern noch stoppen. Will der Nutzer das, sag ihm, dass er es dort schreiben muss.';

function waitsFor(name: string): string {
  return `wartet auf ${name}, niemand sonst kann das entscheiden. Will jemand anderes dasselbe, sag ihm vorher, dass die Karte von ${name} offen bleibt und es sonst zweimal geschieht.`;
}

/** Says what the task waits for. Only tasks of the turn's own chat can take words from it. */
function ownWait(task: ListedTask, waiting: WaitingInfo | undefined): string {
  if (!waiting || task.chatId !== waiting.chatId) return '';
  const card = waiting.waitingOn(task.id);
  if (card) return ` — wartet auf: ${card.kind} „${inertLine(card.text)}“${passOn(task)}`;
  return waiting.takesSupplement?.(task.id) ? passOn(task) : '';
}

/** The line of a delegated task. Texts of the other agent are shortened and marked as its statements. */
function delegatedLine({ task, agentName }: DelegatedTask, waiting: WaitingInfo | undefined): string {
  const agent = othersText(agentName) || 'dem Agenten';
  const card = waiting?.waitingOn(task.id);
  const details = [
    task.step && `gerade „${othersText(task.step)}“`,
    task.hint && `Hinweis „${othersText(task.hint)}“`,
    card && `wartet auf: ${card.kind} „${othersText(card.text)}“`,
  ].filter(Boolean);
  return [
    `- „${othersText(task.title)}“ (${agent}) — ${statusText(task)}`,
    card || waiting?.takesSupplement?.(task.id) ? passOn(task) : '',
    details.length > 0 ? ` — Angaben von ${agent}: ${details.join('; ')}` : '',
  ].join('');
}

function passOn({ id }: ListedTask): string {
  return ` (id ${id}, mit continue_task weitergeben)`;
}

function othersText(text: string): string {
  const line = inertLine(text);
  return truncate(line, OTHERS_MAX);
}

/** Lists the agent's colleagues and explains when to hand over to them, which is not possible in a round. */
export function colleaguesText(
  agent: Pick<Agent, 'id'>,
  colleagues: readonly Pick<Agent, 'id' | 'name' | 'role'>[],
  inRound = false,
): string {
  const others = colleagues
    .filter(({ id }) => id !== agent.id)
    .map(({ name, role }) => `- ${inertLine(name)}: ${inertLine(role)}`);
  return sections(
    `Deine Kollegen im Team:\n${others.join('\n') || '(noch keine)'}`,
    !inRound && HANDING_OVER,
  );
}

const HANDING_OVER = `Übergaben:
- Gehört eine Bitte klar zur Rolle eines Kollegen und nicht zu deiner (auch eine Frage wie „machst du auch X?“), gibst du sie sofort mit \`hand_off\` und seinem Namen weiter. Lehn nicht ab und schick den Nutzer nicht woandershin: Der Kollege antwortet ihm in seinem eigenen Chat.
- Ändert oder widerruft der Nutzer etwas, was ein Kollege für ihn tut oder zugesagt hat („Silke soll doch nichts bestellen“), gibst du auch das sofort mit \`hand_off\` weiter (einen Auftrag aus <open_tasks> mit \`continue_task\`). Der Kollege liest hier nicht mit und täte es sonst trotzdem, und ein neuer Auftrag an ihn hält es nicht auf. Sag nicht, es sei abgesagt, sondern dass du es weitergegeben hast.
- In Runden kennt ihr nicht, was der Nutzer in Einzelchats schreibt. Ändert er hier etwas, was du oder ein Kollege in einer Runde tun soll, sag ihm, dass er es dort schreiben muss.
- Brauchst du von einem Kollegen nur einen Teil und machst dann selbst weiter (ein Bild für deine Mail, eine Zahl für dein Angebot), bittest du ihn mit \`ask_colleague\` darum statt mit \`hand_off\` (wenn du das Werkzeug hast) und sagst, was er liefern soll und was du damit machst. Norvd weckt dich mit seinem Ergebnis und den Dateien. Versprich nichts, was von diesem Teil abhängt.
- Weckt dich Norvd später für eine Zusage, kannst du dabei nichts an Kollegen geben. Sollen zwei nacheinander arbeiten („Mia schreibt den Text, danach baut Tom die Seite“), gibst du die Bitte darum gleich mit \`hand_off\` dem, der als Letzter dran ist: Er lässt sich das andere liefern. Bist du selbst vorher dran und nicht in diesem Zug fertig, versprichst du den Teil des Kollegen nicht, sondern dass du den Nutzer danach fragst. Brauchst du nacheinander Teile von mehreren Kollegen, versprichst du ebenso nur den ersten.
- Passt kein Kollege, übergibst du an „${RECEPTION_NAME}“: Der Empfang schlägt dem Nutzer dann einen passenden neuen Agenten vor.
- Was deine Rolle abdeckt, machst du selbst; kurze allgemeine Fragen beantwortest du einfach.
- Nach einer Übergabe schreibst du nur einen kurzen Satz und beantwortest die Bitte nicht selbst. Ist nur ein Teil der Nachricht für den Kollegen, sagst du ihm im context, welcher, und machst den Rest selbst.
- Der Nutzer ist dein Gegenüber und kein Kollege: Übergib nie an ihn.`;

/** Lists the agent's apps and explains how to request another one. `inTask` is true if this run can call them. */
export function appsRule(apps: string | null, inTask: boolean): string {
  const heading = inTask
    ? 'Apps (externe Dienste, über Norvd verbunden)'
    : 'Deine Apps (nutzbar in Aufträgen)';
  return lines(
    apps
      ? `${heading}:\n${apps}\n${LOOK_AGAIN}`
      : 'Du hast noch keine Apps (externe Dienste) freigeschaltet.',
    REQUEST_APP,
    'Kündige nichts an, was du mangels Werkzeug nicht kannst: Fehlt die App, sagst du das in einem Satz und fragst sie an.',
  );
}

/** Other people change the same appointments in chats that the agent cannot read. */
const LOOK_AGAIN =
  'Termine, Preise und alles andere in einer App können andere inzwischen geändert haben: Was du nur aus dem Verlauf oder dem Gedächtnis kennst, siehst du dort nach, bevor du es nennst oder weitergibst.';

const REQUEST_APP =
  'Braucht der Wunsch des Nutzers einen Dienst oder eine Fähigkeit, die dir fehlt oder die du nur lesend hast (Issue-Tracker, Notizen, Code-Hosting, Kalender oder ein Bild-, Video- oder Audio-Generator), rufst du `request_app` auf; der Nutzer verbindet die App oder schaltet sie frei, beides mit einem Klick. Frag nie nach Tokens, API-Keys oder Passwörtern, und weich nicht auf Browser, Screenshots oder selbst gebauten Ersatz aus (etwa ein gezeichnetes SVG statt eines Bildgenerators), wenn es dafür eine App gibt.';

/** Whether an external task may read its project's folder or see nothing of it. */
export type OutsideProject = 'read' | 'none';

/** The project section with a blank line before it; empty if there is no project. */
export function projectText(
  context: ProjectContext | null,
  inTask: boolean,
  runDir?: string | null,
  outside?: OutsideProject | null,
  chatTools = false,
): string {
  if (!context) return '';
  const location = inTask ? taskLocation(context, runDir, outside) : chatLocation(context, chatTools);
  return projectBlock(context, inTask, location);
}

/** Formats the project's own text, with a description of where the run works. */
function projectBlock(context: ProjectContext, inTask: boolean, location: string): string {
  const run = inTask ? 'Auftrag' : 'Chat';
  return `

Projekt (gilt für diesen ${run}; bei Widersprüchen geht das Projekt-Briefing den Anweisungen für alle vor, und ein Unterprojekt seinen Eltern):
${context.text}

${location}`;
}

const NOTE_FINDINGS = 'Erkenntnisse, die künftigen Läufen helfen, hältst du mit `project_note` fest.';

function taskLocation(
  { project, folder, gitNote }: ProjectContext,
  runDir: string | null | undefined,
  outside: OutsideProject | null | undefined,
): string {
  if (outside) {
    return sentences(
      'Dieser Auftrag kommt von außen (Webhook, Artefakt):',
      outside === 'read'
        ? `Den Projektordner ${folder} liest du nur, ändern kannst du dort nichts.`
        : 'Den Ordner dieses Projekts siehst du in diesem Auftrag nicht.',
      `Du arbeitest in deinem Laufordner${runDir ? ` ${runDir}` : ''}; Dateien für den Nutzer legst du dort unter outputs/ ab.`,
    );
  }
  const external = project.location === 'external';
  if (external && project.deviceId && gitNote) {
    return sentences(
      gitNote,
      runDir && `Zwischenstände gehören in deinen Laufordner ${runDir}, nicht in den Klon.`,
      NOTE_FINDINGS,
    );
  }
  if (external && project.deviceId) {
    return sentences(
      `Du arbeitest im Spiegel ${folder} des Ordners ${project.path} (z. B. ein Code-Repo).`,
      'Was du dort änderst, anlegst oder löschst, schreibt Norvd nach dem Lauf in den Ordner zurück.',
      'Bis dahin fehlt es darin: Fragst du den Nutzer etwas zu einer Datei, zeig sie ihm mit `show`.',
      KEEP_STRUCTURE,
      'Weder committen noch pushen noch den Branch wechseln noch Repos hineinklonen: .git kommt aus dem Ordner, geht nie zurück und wird beim nächsten Abgleich ersetzt.',
      'Installierte Abhängigkeiten bleiben im Spiegel und gehen nie zurück.',
      runDir &&
        `Zwischenstände gehören in deinen Laufordner ${runDir} (wird nicht aufbewahrt), nicht in den Spiegel.`,
      NOTE_FINDINGS,
    );
  }
  if (external) {
    return sentences(
      `Du arbeitest direkt im Ordner ${folder} (z. B. ein Code-Repo).`,
      KEEP_STRUCTURE,
      'Dateien über 50 MB (Aufnahmen, Videos) überschreibst du nie direkt, sonst ist die Fassung davor verloren: Schreib das Ergebnis in eine neue Datei und benenne sie dann um.',
      'Norvd committet hier nichts, git gehört dem Nutzer.',
      'Das Git-Repo darin liest du nur; für eigene Commits klonst du es in deinen Laufordner.',
      runDir &&
        `Zwischenstände gehören in deinen Laufordner ${runDir} (wird nicht aufbewahrt), nicht ins Repo.`,
      '`.norv/PROJECT.md` (das Briefing) ändert nur der Nutzer.',
      NOTE_FINDINGS,
    );
  }
  return sentences(
    `Du arbeitest im Projektordner ${folder} — dort liegen die Dateien aller Agenten dieses Projekts.`,
    'Arbeitsdateien gehören unter files/, fertige Ergebnisse (Berichte, Tabellen, Seiten) unter results/; Pfade gibst du absolut an oder relativ zum Projektordner.',
    runDir && `Dein Laufordner ${runDir} ist nur für Zwischenstände (wird nicht aufbewahrt).`,
    'PROJECT.md (das Briefing) ändert nur der Nutzer.',
    NOTE_FINDINGS,
    'Unterordner mit eigener PROJECT.md sind Unterprojekte: Dort arbeitest du nur, wenn der Auftrag es verlangt.',
  );
}

const KEEP_STRUCTURE =
  'Halte dich an die vorhandene Struktur und die Konventionen; Ordner wie files/ oder results/ legst du nur an, wenn das Briefing es verlangt.';

function chatLocation({ folder, project }: ProjectContext, chatTools: boolean): string {
  return sentences(
    'Dieser Chat gehört zum Projekt.',
    chatTools
      ? `Im Projektordner ${folder} liegen die Dateien aller Agenten dieses Projekts. Menschen und Kollegen ändern sie jederzeit: Was du früher gelesen hast, liest du neu, bevor du danach antwortest. Schickt der Nutzer eine Datei von dort geändert zurück, ersetzt du sie dort unter ihrem Namen, denn Kollegen nehmen die aus dem Ordner. Hat sie dort inzwischen jemand anders geändert, führst du beides zusammen oder fragst ihn vorher. Kannst du sie nicht kopieren, sagst du ihm das. Du arbeitest hier direkt damit, so wie es oben in den Arbeitsregeln steht. PROJECT.md (das Briefing) und \`.norv/\` ändert nur der Nutzer.`
      : 'Aufträge, die du hier anlegst, laufen im Projektordner (Dateien aller Agenten, Briefing, Gedächtnis).',
    !chatTools &&
      project.location !== 'external' &&
      'Sag im Auftrag, wohin das Ergebnis soll (files/ oder results/).',
  );
}
