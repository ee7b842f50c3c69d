/** The CEO's four tools for projects. A refusal is returned as the tool's answer, and then nothing has changed. */

import type { Agent, SettingChange } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { isOwner } from '@norv/shared/team/people';
import { counted, cut, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections, sentences } from '#prompts/text.ts';
import { emitMessage } from '#services/announce.ts';
import { PROJECT_STATUS_TEXT } from '#services/projects/project-file.ts';
import { settingLabel } from '#services/settings/fields.ts';
import { sanitize, sanitizeAll } from '#services/settings/sanitize.ts';
import { asText, normalizedName } from '#services/text.ts';
import { taskNames } from '../task-name.ts';
import { personOf } from '../tools/known-agents.ts';
import {
  agentName,
  currentValue,
  DIRECT_FIELDS,
  type FieldScope,
  type FieldValue,
  PROJECT_FIELDS,
  type ProjectField,
  parseValue,
} from './fields.ts';
import { findProject, pathName, subtree, visibleProjects } from './find.ts';
import type { ProjectsHost, SettingCard, ToolOptions } from './index.ts';

/**
 * Upper limit handed to the store for the tasks in one project's details. It covers the project
 * and its subprojects together, not each of them separately.
 */
const TASKS_MAX = 100;
/**
 * Limit for the reason on a card, applied in postCard. A longer rationale is shortened, so its
 * length alone is no ground for a refusal.
 */
const RATIONALE_MAX = 300;
const SAY_IT = 'Sag in einem Satz, was du vorschlägst.';
/**
 * Added to the answer whenever a call sets a status other than active, whether that change took
 * effect at once or went onto a card.
 */
const STATUS_STOPS_NOTHING =
  'Der Status hält nichts an: Aufträge und Routinen im Projekt laufen weiter. Sag das dazu, und dass der Nutzer Routinen beim jeweiligen Agenten pausiert.';

const PROJECT = text('Das Projekt: Name, Pfad (Eltern- und Unterprojekt mit „ / “ verbunden) oder id.');
const RATIONALE = text('Warum, in einem halben Satz.');

/** `readBriefings` takes the projects whose whole briefing the CEO has read in this run. */
export function projectsTool(host: ProjectsHost, chat: Chat, readBriefings: Set<string>): McpToolDef {
  // One tool with two modes: without a project it answers with the short list, with one it answers
  // with the details. Only the details mode marks a briefing as read, because the list doesn't
  // contain the briefing text.
  return {
    name: 'projects',
    description:
      'Listet alle Projekte mit Pfad, Status, Leitung, der Zahl der Aufträge des Nutzers und wo der Ordner liegt. Mit project kommen Kopf und vollständiges Briefing sowie die Aufträge und Chats des Nutzers darin, mit ihren ids. Das musst du gelesen haben, bevor du ein Briefing änderst oder einen Auftrag verschiebst.',
    inputSchema: schema({ project: PROJECT }, []),
    handler: async (given) => {
      const args = sanitizeAll(given);
      // The candidates are limited to what this chat may see, and the same list is later used to
      // build paths and the subtree.
      const projects = visibleProjects(host.store, chat.id);
      if (!asText(args.project)) return projectList(host, chat, projects);
      const project = findProject(args.project, projects);
      // findProject answers with either a project or a ready sentence for the CEO. The string
      // check must come before any use of the project, and a failed lookup leaves readBriefings
      // untouched.
      if (typeof project === 'string') return project;
      // This is the precondition that change_project checks before it accepts a new briefing. Both
      // tools must therefore be given the same set, and the entry is the id, so it still holds
      // after a rename.
      readBriefings.add(project.id);
      return projectDetails(host, chat, project, projects);
    },
  };
}

function projectList(host: ProjectsHost, chat: Chat, projects: readonly Project[]): string {
  const { store } = host;
  if (projects.length === 0) return 'Noch keine Projekte.';
  // The counts are fetched once for all projects and belong to the person behind the chat. A
  // project without an entry in the map counts as 0 in its row.
  const taskCounts = store.taskCountsByProject(personOf(chat));
  const agents = store.agentsFor(store.principalOf(chat.id));
  return projects
    .map((project) => {
      const { id, status, lead, configError } = project;
      // Each project becomes one line with its parts joined by a dot. A missing lead is shown as a
      // dash, while a lead whose name can't be resolved is shown as a question mark, so the two
      // cases stay distinct. The note about PROJECT.md is added only if the project has a
      // configError.
      return [
        `- ${pathName(project, projects)} (id ${id})`,
        PROJECT_STATUS_TEXT[status],
        `Leitung ${lead ? (agentName(store, agents, lead) ?? '?') : '—'}`,
        counted(taskCounts.get(id) ?? 0, 'Auftrag', 'Aufträge'),
        placeOf(host, project),
        ...(configError ? ['PROJECT.md fehlerhaft'] : []),
      ].join(' · ');
    })
    .join('\n');
}

/**
 * Builds the text that the CEO must have read before rewriting a briefing. The field values come
 * from currentValue with a fieldScope, as the old values in change_project do, so both tools
 * describe a project in the same terms.
 */
function projectDetails(
  host: ProjectsHost,
  chat: Chat,
  project: Project,
  projects: readonly Project[],
): string {
  const { store } = host;
  const person = personOf(chat);
  const scope = fieldScope(host, chat.id, project);
  const value = (field: ProjectField) => currentValue(field, scope);
  const names = taskNames(host, scope.agents);
  // The subtree is used for tasks only; chats are listed for the project itself. With project A
  // and its subproject B, a task in B appears in the details of A, but a chat in B doesn't.
  const tree = subtree(project, projects);
  const tasks = store
    .tasksInProject(
      tree.map(({ id }) => id),
      person,
      TASKS_MAX,
    )
    .map((task) => {
      const where = tree.find(({ id }) => id === task.projectId)?.name ?? '?';
      // Marks tasks that come from a subproject. In the details of A, a task of A has no suffix
      // and a task of its subproject B ends in " (in B)".
      const below = task.projectId === project.id ? '' : ` (in ${where})`;
      return `- ${task.id}: ${names.title(task)} · ${task.status}${below}`;
    });
  const chats = store
    .chatsInProject([project.id], person)
    .map(({ id, title }) => `- ${id}: ${inertLine(title)}`);
  // The fallbacks use || rather than ??, so that an empty goal, member list or briefing also gets
  // a visible placeholder instead of a blank.
  return sections(
    `${pathName(project, projects)} (id ${project.id}) · ${placeOf(host, project)}`,
    lines(
      `Ziel: ${value('goal') || '—'}`,
      `Status: ${value('status')}`,
      `Leitung: ${value('lead')}`,
      `Mitglieder: ${value('members') || '—'}`,
      `Abteilung: ${value('department')}`,
      `Briefing der Eltern mitlesen (inherits): ${value('inherits')}`,
    ),
    `Briefing (vollständig):\n${value('briefing') || '(leer)'}`,
    `Aufträge des Nutzers darin:\n${tasks.join('\n') || '(keine)'}`,
    `Chats des Nutzers im Projekt:\n${chats.join('\n') || '(keine)'}`,
  );
}

/**
 * The order of the checks matters: a project in the Norvd folder is recognised by its location
 * before deviceId is looked at. Of the others, one with a deviceId is described by the device's
 * name, and one without by its path.
 */
function placeOf({ projects }: ProjectsHost, { location, deviceId, path }: Project): string {
  if (location === 'norv') return 'Norvd-Ordner';
  return deviceId ? `Ordner auf ${projects.deviceName(deviceId)}` : `Mac-Ordner ${path}`;
}

/**
 * Gathers what currentValue and parseValue need to turn fields into text and back. The agents are
 * those for the principal of this chat, so the scope belongs to one chat and one project and is
 * built anew for each call.
 */
export function fieldScope(host: ProjectsHost, chatId: string, project: Project): FieldScope {
  const { store, projects, departments } = host;
  const agents = store.agentsFor(store.principalOf(chatId));
  return { project, store, projects, departments: departments.all(), agents };
}

/**
 * Handles a call in stages: find the project, pick the given fields, parse them all, then split
 * them into immediate changes and a card. Refusals come before the first write, so a refused call
 * leaves neither a half-applied change nor a card behind.
 */
export function changeProjectTool(
  host: ProjectsHost,
  ceo: Agent,
  chat: Chat,
  { direct }: ToolOptions,
  readBriefings: ReadonlySet<string>,
): McpToolDef {
  return {
    name: 'change_project',
    description:
      'Ändert ein Projekt, nur mit den Feldern, die sich ändern. Name und Status wirken sofort, wenn der Nutzer es will; als Beobachter (L0) und aus einem Weckruf werden auch sie eine Karte. Alle anderen Felder werden eine Karte „Projekt ändern“, die mit dem Klick des Nutzers wirkt. briefing ist der KOMPLETTE neue Text und geht erst, nachdem du das Projekt mit projects gelesen hast. Archivieren und Anheften macht der Nutzer selbst.',
    inputSchema: schema(
      {
        project: PROJECT,
        name: text('Neuer Name, höchstens 60 Zeichen. Der Ordner behält seinen.'),
        goal: text('Das Ziel in einem Satz.'),
        status: { type: 'string', enum: ['active', 'paused', 'done'], description: 'Der neue Status.' },
        briefing: text('Das vollständige neue Briefing als Markdown.'),
        lead: text('Name des Agenten, der das Projekt leitet; „keine“ entfernt die Leitung.'),
        members: {
          type: 'array',
          items: { type: 'string' },
          description: 'Die vollständige neue Liste der Mitglieder, mit Namen.',
        },
        department: text(
          'Eine bestehende Abteilung mit Name oder Pfad; „keine“ lässt das Projekt wieder erben.',
        ),
        inherits: { type: 'boolean', description: 'Ob das Projekt die Briefings seiner Eltern mitliest.' },
        rationale: RATIONALE,
      },
      ['project'],
    ),
    handler: async (given) => {
      // Check this first: if the turn of the call is unknown, it throws, and nothing may have changed before.
      const mayActDirectly = direct();
      const args = sanitizeAll(given);
      const project = findProject(args.project, visibleProjects(host.store, chat.id));
      if (typeof project === 'string') return project;
      // Only null and undefined count as not given. The values false, an empty text and an empty
      // list pass, which is needed to turn inherits off or to empty the members. The result
      // follows the order of PROJECT_FIELDS, not that of the arguments.
      const wanted = PROJECT_FIELDS.filter((field) => (args[field] ?? null) !== null);
      if (wanted.length === 0) return 'Nichts zu ändern — gib die Felder an, die sich ändern.';
      // The briefing is replaced as a whole, so text the CEO hasn't seen would be lost. The
      // refusal covers the entire call: a new name sent along with an unread briefing isn't
      // applied either.
      if (wanted.includes('briefing') && !readBriefings.has(project.id)) {
        return `Lies zuerst das Briefing mit projects (project: „${project.name}“) — dann den kompletten neuen Text.`;
      }

      const scope = fieldScope(host, chat.id, project);
      let changes: Change[];
      try {
        // All fields are parsed before any is applied, so one invalid value refuses the call as a
        // whole. Values are compared in their readable form, and those equal to the current one
        // are dropped: for the name "Alpha", a shown value of "Alpha " is no change.
        changes = wanted
          .map((field) => ({
            field,
            old: currentValue(field, scope),
            ...parseValue(field, args[field], scope),
          }))
          .filter(({ old, shown }) => shown.trim() !== old);
      } catch (error) {
        // An HttpError carries a message that can be given to the CEO. Other errors are real
        // failures and are passed on.
        if (error instanceof HttpError) return error.message;
        throw error;
      }
      if (changes.length === 0) return 'Das ist schon so eingestellt — nichts zu ändern.';

      // A change is immediate only if both the turn and the field allow it. If mayActDirectly is
      // false, every change goes onto the card, including name and status.
      const isDirect = ({ field }: Change) => mayActDirectly && DIRECT_FIELDS.includes(field);
      // The two filters are exact opposites, so each change lands in one group. A call with status
      // and goal in a turn that may act directly sets the status now and puts the goal on a card.
      const atOnce = changes.filter(isDirect);
      const proposed = changes.filter((change) => !isDirect(change));
      let answer = '';
      // The immediate changes run before the card is posted. If they are refused, the handler
      // returns here and no card for the remaining fields exists yet.
      if (atOnce.length > 0) {
        try {
          answer = changeNow(host, ceo, chat, project, atOnce);
        } catch (error) {
          if (error instanceof HttpError) return `Nicht geändert: ${error.message}`;
          throw error;
        }
      }
      // The card is posted while these arguments are evaluated, which is after changeNow. Moving
      // proposeChange further up would give the card the old project name and could leave a card
      // behind after a refusal.
      return sentences(
        answer,
        proposed.length > 0 && proposeChange(host, ceo, chat, project, proposed, args),
        changes.some(({ patch: { status } }) => status && status !== 'active') && STATUS_STOPS_NOTHING,
      );
    },
  };
}

/**
 * A change in two forms: patch is what changeNow writes to the project, while old and shown are
 * the texts for people. A card receives only the texts.
 */
interface Change extends FieldValue {
  field: ProjectField;
  old: string;
}

function changeNow(
  { store, projects }: ProjectsHost,
  ceo: Agent,
  chat: Chat,
  project: Project,
  changes: readonly Change[],
): string {
  // The patches are merged so that all immediate fields go through a single call of
  // projects.change, rather than one call per field.
  const patch = Object.assign({}, ...changes.map((change) => change.patch));
  const person = personOf(chat);
  // The name is read from the store first, and the passed agent's name is the fallback. If this
  // call throws, the audit entry below isn't written, and the handler turns an HttpError into a
  // refusal.
  projects.change(project.id, patch, store.agent(ceo.id)?.name ?? ceo.name, { requestedBy: person });
  store.audit(ceo.id, 'project.changed', project.id, {
    fields: changes.map(({ field }) => field),
    via: 'ceo',
    human: person,
  });
  const done = changes.map(({ field, shown }) => {
    // For a status, the shown value is the stored word, such as done, so it is replaced here by
    // its display text. Other fields are quoted as they are.
    const value = field === 'status' ? statusWord(shown) : shown;
    return `${settingLabel(field)} ist jetzt „${value}“`;
  });
  return `${done.join(', ')} — sofort wirksam.`;
}

/**
 * Looks only at the own entries of PROJECT_STATUS_TEXT and accepts any string. An unknown status
 * comes back unchanged instead of as undefined.
 */
function statusWord(status: string): string {
  return new Map<string, string>(Object.entries(PROJECT_STATUS_TEXT)).get(status) ?? status;
}

/**
 * Puts all remaining changes on one card, so the person decides on them together. The project
 * itself isn't touched here.
 */
function proposeChange(
  host: ProjectsHost,
  ceo: Agent,
  chat: Chat,
  { id, name }: Project,
  changes: readonly Change[],
  { rationale }: Record<string, unknown>,
): string {
  const labels = changes.map(({ field }) => settingLabel(field)).join(', ');
  // The same call may have renamed the project.
  const title = `Projekt „${host.store.projectName(id) ?? name}“: ${labels} ändern`;
  postCard(host, ceo, chat, rationale, {
    kind: 'change',
    projectId: id,
    title,
    changes: changes.map(({ field, old, shown }) => ({ field, label: settingLabel(field), old, new: shown })),
  });
  return `${labels}: liegt dem Nutzer als Karte „Projekt ändern“ vor — wirksam erst mit seinem Klick. ${SAY_IT}`;
}

/**
 * Ends in a card at most; the task isn't moved here. The order is: find the task, find the target,
 * make the plan, look for an open card, post.
 */
export function moveTaskTool(host: ProjectsHost, ceo: Agent, chat: Chat): McpToolDef {
  return {
    name: 'move_task',
    description:
      'Schlägt vor, einen Auftrag in ein anderes Projekt zu verschieben, als Karte „Auftrag verschieben“. Kosten, Artefakte, Laufordner und Ergebnisdateien ziehen mit und werden für alle im Ziel sichtbar; der Chat bleibt, wo er ist. Das geht nur zwischen Projekten im Norvd-Ordner, nicht für laufende Aufträge und nicht für Aufträge aus Runden.',
    inputSchema: schema(
      { task: text('id oder Titel des Auftrags.'), project: PROJECT, rationale: RATIONALE },
      ['task', 'project'],
    ),
    handler: async (given) => {
      const { store, projects } = host;
      const args = sanitizeAll(given);
      // The task is looked up before the project, so if both references are wrong, the CEO hears
      // about the task first.
      const task = findTask(host, chat, asText(args.task).trim());
      if (typeof task === 'string') return task;
      const all = visibleProjects(store, chat.id);
      const target = findProject(args.project, all);
      if (typeof target === 'string') return target;

      let plan: ReturnType<typeof projects.movePlan>;
      try {
        // The plan is made before the card, so that a move that isn't possible is refused now
        // instead of being offered to the person. It also supplies the source project and the
        // files to announce.
        plan = projects.movePlan(task.id, target.id);
      } catch (error) {
        // Narrower than the check in change_project: an HttpError with status 500 or above is
        // thrown on and not given as an answer.
        if (isRefusal(error)) return error.message;
        throw error;
      }
      // Compares the task alone, not the target. While a card for moving a task to A is open, a
      // proposal to move it to B is refused too.
      const isOpen = openCards(host, chat, 'move').some(({ move }) => move?.taskId === task.id);
      if (isOpen) return 'Das Verschieben dieses Auftrags liegt dem Nutzer schon als Karte vor.';

      const names = taskNames(host, store.agentsFor(store.principalOf(chat.id)));
      const isHidden = names.isHidden(task);
      // A hidden task appears under the substitute title from taskNames, both in the card's title
      // and in its move data.
      const taskTitle = isHidden ? names.title(task) : task.title;
      // The source may be missing from the visible projects. It then stays undefined, and
      // projectRow shows a question mark for it.
      const source = all.find(({ id }) => id === plan.fromId);
      postCard(host, ceo, chat, args.rationale, {
        kind: 'move',
        projectId: plan.fromId,
        title: `Hintergrundarbeit „${taskTitle}“ nach „${target.name}“ verschieben`,
        changes: [projectRow(source, target, all)],
        move: { taskId: task.id, taskTitle, toProjectId: target.id, files: plan.files },
      });
      // For an incognito agent, file names are shown only on the card and not to the CEO.
      const files = isHidden
        ? counted(plan.files.length, 'Datei', 'Dateien')
        : plan.files.map(({ to }) => to).join(', ');
      return sentences(
        'Vorschlag liegt dem Nutzer als Karte „Auftrag verschieben“ vor — verschoben wird erst mit seinem Klick.',
        plan.files.length > 0 && `Sichtbar werden dadurch im Ziel für alle: ${files}.`,
        SAY_IT,
      );
    },
  };
}

/** The person's task with this id or title, or a German sentence that says why there is none. */
function findTask(host: ProjectsHost, chat: Chat, reference: string): Task | string {
  // An id takes precedence over a title. An id whose chat the person can't see is treated like any
  // other text and searched as a title, so the answer doesn't reveal that such a task exists.
  const { store } = host;
  const person = personOf(chat);
  const byId = store.task(reference);
  const names = taskNames(host, store.agentsFor(store.principalOf(chat.id)));
  // The title search leaves out hidden tasks, so their real titles can't be confirmed by guessing.
  // By id they can still be found.
  const hits =
    byId && store.canSee(byId.chatId, person)
      ? [byId]
      : store
          .tasks(person)
          .filter(
            (task) => normalizedName(task.title) === normalizedName(reference) && !names.isHidden(task),
          );
  const [hit, ...others] = hits;
  // The reference is repeated in the answers below, so it is shortened to 200 and passed through
  // inertLine first.
  const shown = inertLine(truncate(reference, 200));
  // With several hits, none is chosen. The list gives id, project and status, so that the CEO can
  // tell them apart and call again with an id.
  if (others.length > 0) {
    const list = hits.map(({ id, projectId, status }) => {
      const place = projectId ? (store.projectName(projectId) ?? '?') : 'ohne Projekt';
      return `${id} (${place}, ${status})`;
    });
    return `Mehrere Aufträge heißen „${shown}“: ${list.join(', ')}. Ruf erneut mit der id auf.`;
  }
  // True without a hit as well, which is why the next line also tests hit. A task without a
  // project passes; one in a project that this chat's principal can't see gets the same answer as
  // an unknown task.
  const isVisible = !hit?.projectId || store.seesProject(hit.projectId, store.principalOf(chat.id));
  if (hit && isVisible) return hit;
  return `Keinen Auftrag „${shown}“ gefunden. projects mit project=<Name> zeigt die Aufträge eines Projekts mit id.`;
}

/**
 * Follows the same pattern as move_task, with one more step: the plan names the people involved,
 * and these decide whether this person may merge at all.
 */
export function mergeProjectsTool(host: ProjectsHost, ceo: Agent, chat: Chat): McpToolDef {
  return {
    name: 'merge_projects',
    description:
      'Schlägt vor, zwei Projekte zusammenzuführen, als Karte „Projekte zusammenführen“ mit Vorschau. In target ziehen Aufträge, Projekt-Chats, Kosten, Artefakte und Projekt-Gedächtnis, die Dateien von source (in einen Unterordner, dort für alle sichtbar) und die Unterprojekte; die Mitglieder werden vereint. source kommt ins Archiv. Das geht nur zwischen Projekten im Norvd-Ordner, solange dort nichts läuft, und lässt sich nicht rückgängig machen.',
    inputSchema: schema(
      {
        source: text('Das Projekt, das aufgeht und danach im Archiv liegt: Name, Pfad oder id.'),
        target: text('Das Projekt, das bleibt und alles aufnimmt: Name, Pfad oder id.'),
        rationale: RATIONALE,
      },
      ['source', 'target'],
    ),
    handler: async (given) => {
      const { store, projects } = host;
      const args = sanitizeAll(given);
      const all = visibleProjects(store, chat.id);
      const source = findProject(args.source, all);
      if (typeof source === 'string') return source;
      const target = findProject(args.target, all);
      if (typeof target === 'string') return target;

      let plan: Awaited<ReturnType<typeof projects.mergePlan>>;
      try {
        // The await must stay inside the try block; otherwise a rejected plan would bypass the
        // refusal check below.
        plan = await projects.mergePlan(source.id, target.id);
      } catch (error) {
        if (isRefusal(error)) return error.message;
        throw error;
      }
      const person = personOf(chat);
      // Comes after the plan, which supplies the people, and before the card, so that nobody is
      // shown a merge that they may not approve.
      if (!mayMerge(plan.people, person)) return onlyOwnerMerges(source.name);
      // Matches source and target in this direction. An open card for A into B blocks a second one
      // for the same pair, but not one for B into A.
      const isOpen = openCards(host, chat, 'merge').some(
        ({ projectId, merge }) => projectId === source.id && merge?.toProjectId === target.id,
      );
      if (isOpen) return 'Das Zusammenführen dieser beiden Projekte liegt dem Nutzer schon als Karte vor.';

      // The same preview goes onto the card and into the answer, so the CEO quotes the numbers
      // that the person sees.
      const preview = projects.mergePreview(plan);
      postCard(host, ceo, chat, args.rationale, {
        kind: 'merge',
        projectId: source.id,
        title: `„${source.name}“ mit „${target.name}“ zusammenführen`,
        changes: [projectRow(source, target, all)],
        merge: preview,
      });
      const { tasks, chats, subprojects, files, folder, members, ignored } = preview;
      // Subprojects are named only if there are any, while tasks and chats are listed even at
      // zero. With 3 tasks, 1 chat and no subprojects, the list has two parts.
      const moved = [
        counted(tasks, 'Auftrag', 'Aufträge'),
        counted(chats, 'Chat', 'Chats'),
        ...(subprojects.length > 0 ? [counted(subprojects.length, 'Unterprojekt', 'Unterprojekte')] : []),
      ].join(', ');
      // Written out in two forms because the verbs change with the number as well as the noun. The
      // text for 0 is built but not used, since the answer requires ignored > 0.
      const excluded =
        ignored === 1
          ? '1 Eintrag, den die .gitignore ausschließt, bleibt im Archiv.'
          : `${ignored} Einträge, die die .gitignore ausschließt, bleiben im Archiv.`;
      return sentences(
        'Vorschlag liegt dem Nutzer als Karte „Projekte zusammenführen“ vor — zusammengeführt wird erst mit seinem Klick.',
        `Nach „${target.name}“ gehen ${moved} und ${counted(files, 'Datei', 'Dateien')} (unter ${folder}/, dort für alle sichtbar); „${source.name}“ kommt ins Archiv.`,
        members.length > 0 && `Mitglieder von „${target.name}“ werden: ${members.join(', ')}.`,
        ignored > 0 && excluded,
        SAY_IT,
      );
    },
  };
}

/** Whether a person may merge a project in which these people have chats or tasks. */
export function mayMerge(people: readonly string[], person: string): boolean {
  // For an empty list, every() is true, so anyone may merge a project without chats or tasks. With
  // the people a and b, a is refused unless a is the owner.
  return isOwner(person) || people.every((other) => other === person);
}

export function onlyOwnerMerges(projectName: string): string {
  return `In „${projectName}“ liegen Chats oder Aufträge anderer Menschen — zusammenführen kann das nur der Besitzer.`;
}

/** Whether the error is a refusal with a message for people, and not a failure such as a full disk. */
export function isRefusal(error: unknown): error is HttpError {
  // The limit is 500: a 404 or 409 is told to the CEO, a 500 isn't. As a type guard, it also lets
  // callers read the message without a cast.
  return error instanceof HttpError && error.status < 500;
}

/**
 * Narrows the person's open setting cards to one kind, so that change cards don't count as
 * duplicates of a move or merge. Returning a list of one or none from flatMap filters and narrows
 * the type in one step.
 */
function openCards({ store }: ProjectsHost, chat: Chat, kind: 'move' | 'merge'): SettingCard[] {
  return store.openCards(personOf(chat), 'setting').flatMap(({ card }) => {
    return card?.type === 'setting' && card.kind === kind && card.status === 'open' ? [card] : [];
  });
}

/**
 * The row that move and merge cards share. Full paths are used because projects under different
 * parents can have similar names.
 */
function projectRow(source: Project | undefined, target: Project, all: readonly Project[]): SettingChange {
  return {
    field: 'project',
    label: settingLabel('project'),
    old: source ? pathName(source, all) : '?',
    new: pathName(target, all),
  };
}

/** Posts an open card as a message of the CEO. */
function postCard(
  host: ProjectsHost,
  ceo: Agent,
  chat: Chat,
  rationale: unknown,
  proposal: Pick<SettingCard, 'kind' | 'title' | 'changes' | 'move' | 'merge'> & { projectId: string },
): void {
  const { store } = host;
  // The proposal is spread last, so its fields complete the defaults. taskId stays null even for a
  // move, where the task is named in move.taskId. A missing rationale becomes an empty text.
  const card: SettingCard = {
    type: 'setting',
    scope: 'project',
    agentId: '',
    taskId: null,
    status: 'open',
    rationale: cut(sanitize(rationale) ?? '', RATIONALE_MAX),
    ...proposal,
  };
  // The message is saved first, because announcing it and writing the audit entry both need the
  // stored message. The audit entry refers to the message's id, not to the project's.
  const message = store.addMessage({ chatId: chat.id, author: 'agent', agentId: ceo.id, card });
  emitMessage(host, message, true);
  const { kind, title, projectId } = proposal;
  store.audit(ceo.id, 'setting.proposed', message.id, { kind, title, projectId, human: personOf(chat) });
}
