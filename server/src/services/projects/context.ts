/** Builds the project block of a system prompt: the briefings of the project and its parents, and its memory. */

import { listed, type MirrorAnswer } from '@norv/shared/mirror-answer';
import type { MirrorStatus, NorvBranch, Project } from '@norv/shared/records/project';
import { OWNER_ID, type Principal } from '@norv/shared/team/people';
import { escapeHtml } from '@norv/shared/text';
import { normalized } from '#base/files/front-matter.ts';
import { machineName } from '#base/machine-name.ts';
import { userName } from '#db/store/user-names.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections, sentences } from '#prompts/text.ts';
import { withoutComments } from '#services/config/templates.ts';
import { branchesFor } from './git/info.ts';
import type { Projects } from './index.ts';
import { activeProject } from './lookup.ts';
import { metaFile } from './meta-files.ts';
import { isOnDevice, MEMORY_MD, PROJECT_MD } from './paths.ts';
import { PROJECT_STATUS_TEXT, truncateBriefing } from './project-file.ts';
import type { GitRun } from './types.ts';
import { briefing, metaText } from './valid-texts.ts';

/** The most characters that one file contributes. */
const CASCADE_FILE_MAX = 8_000;

/** The most characters of all briefings and the memory together. */
const CASCADE_TOTAL_MAX = 16_000;

/** The project's own briefing is never cut below this length, even if the total then exceeds its limit. */
const OWN_BRIEFING_MIN = 2_000;

/** The start of a tag that frames a briefing or the memory. An agent's note could otherwise pose as the briefing. */
const FRAME_TAGS = /<(?=\/?project_(?:briefing|memory)\b)/gi;

/** Agents know much about a person from their own chats, and don't see who can open a file. */
const READERS =
  'Alle Menschen im Team lesen die Dateien dieses Projekts, auch die, die du hier erstellst. Was du nur aus Einzelchats des Nutzers oder den Notizen über ihn weißt, etwa Löhne oder Streit, schreibst du nicht hinein, außer er will es ausdrücklich dort haben. Soll eine Datei nur für ihn sein, nenn ihm den Weg: einen Chat ohne Projekt.';

export function context(
  projects: Projects,
  projectId: string | null | undefined,
  reader: Principal,
  run?: GitRun | null,
): ProjectContext | null {
  const project = projectId ? activeProject(projects, projectId) : null;
  if (!project) return null;
  const chain = projects.chain(project.id);
  const forPrompt = (text: string) => withoutComments(text).replace(FRAME_TAGS, '&lt;');
  const shortened = (text: string) => truncateBriefing(text, CASCADE_FILE_MAX);
  const memory = shortened(forPrompt(normalized(metaText(projects, project, MEMORY_MD))));
  // The cascade reaches up to the nearest project that does not inherit.
  const outermost = chain.findLastIndex(({ inherits }) => !inherits);
  const sources = chain.slice(Math.max(0, outermost));
  const whole = sources.map((source) => forPrompt(briefing(projects, source)));
  const briefings = fitBriefings(whole.map(shortened), CASCADE_TOTAL_MAX - memory.length);

  const text = sections(
    lines(
      `Projekt: ${chain.map(({ name }) => name).join(' / ')}`,
      project.goal && `Ziel: ${project.goal}`,
      project.status !== 'active' && `Status: ${PROJECT_STATUS_TEXT[project.status]}`,
      locationText(projects, project, reader, run),
      projects.engine.store.hasMembers() && READERS,
      project.gitWarning && historyStopped(project.gitWarning),
    ),
    ...sources.map(({ id, name }, i) => {
      const tag = `<project_briefing project="${escapeHtml(name)}"${id === project.id ? '' : ' level="parent"'}>`;
      return briefings[i] && lines(tag, briefings[i], '</project_briefing>');
    }),
    ...sources.map((source, i) => briefings[i] !== whole[i] && restText(projects, source, project)),
    memory && lines('<project_memory>', memory, '</project_memory>'),
  );
  if (run) return { project, chain, text, folder: run.folder, gitNote: run.note };
  return { project, chain, text, folder: projects.folder(project) };
}

/** Reduces the parents' briefings to their headings, outermost first, and then cuts the last one, the project's own. */
function fitBriefings(briefings: readonly string[], max: number): string[] {
  const parents = briefings.slice(0, -1);
  const own = briefings.at(-1) ?? '';
  const roomForOwn = () => parents.reduce((room, text) => room - text.length, max);
  for (const [i, text] of parents.entries()) {
    if (text && own.length > roomForOwn()) parents[i] = truncateBriefing(text, 0, true);
  }
  return [...parents, truncateBriefing(own, Math.max(OWN_BRIEFING_MIN, roomForOwn()))];
}

/**
 * Says where the rest of a shortened briefing is. Agents can reach the file only in the folder of the project in which
 * they work, if that is not on another device.
 */
function restText(projects: Projects, source: Project, project: Project): string {
  const start = `Das Briefing von „${source.name}“ ist hier gekürzt.`;
  return source.id !== project.id || isOnDevice(project)
    ? `${start} Sag dem Nutzer, dass du nicht alles daraus kennst.`
    : `${start} Lies es zuerst ganz: ${metaFile(projects, project, PROJECT_MD).path}`;
}

function locationText(
  projects: Projects,
  project: Project,
  reader: Principal,
  run: GitRun | null | undefined,
): string | null {
  if (project.location === 'norv') return null;
  const { mirror, projectGit, store } = projects.engine;
  // Colleagues and rounds work in the folder, too, and would look for it on their own machine.
  const whose = (person: string) => {
    const name = person === reader ? null : userName(store, person);
    return name ? `von ${name}` : 'des Nutzers';
  };
  if (!isOnDevice(project)) {
    return `Ordner: eigener Ordner vom ${machineName()} ${whose(OWNER_ID)} (${project.path}) — Briefing und Gedächtnis liegen in .norv/.`;
  }
  const device = projects.deviceName(project.deviceId);
  const person = store.deviceUser(project.deviceId);
  const place = `Ordner: ${project.path} auf ${device}${person ? ` (Rechner ${whose(person)})` : ''}`;
  // The note of the run says where it works.
  if (run) return `${place}.`;
  const status = mirror.status(project.id);
  return sentences(
    `${place}, gespiegelt nach ${projects.folder(project)}.`,
    mirrorText(status, mirror.answer(project.id)),
    status?.git && gitText(status.git),
    branchesText(branchesFor(store, projectGit.openBranches(project.id), reader)),
  );
}

/** Only the project's page shows the warning otherwise, and few people look there. */
function historyStopped(warning: string): string {
  return `Hinweis für den Nutzer: ${inertLine(warning)} Solange bleibt von überschriebenen Dateien keine frühere Fassung. Sag ihm das einmal und biete an, es zu beheben; ändere daran nichts ungefragt.`;
}

function mirrorText(status: MirrorStatus | null, answer: MirrorAnswer | null): string {
  if (!status?.syncedAt || !answer) {
    return 'Der Ordner wurde noch nie gespiegelt — du siehst seine Dateien nicht; sag das, statt sie zu erraten.';
  }
  return sentences(
    // A time would change with each sync, and a chat's next message then brings all instructions again.
    answer.isCurrent ? 'Der Spiegel ist abgeglichen.' : answer.state,
    // The person may have changed a file there without a connection. After a mail it is too late to say so.
    !answer.isCurrent &&
      'Sag das dazu, wenn dein Ergebnis davon abhängt. Verschickst du eine Datei von dort, schreib es dem Nutzer vorher.',
    // The chat of the task was told of the conflict, but any agent of the project may send the file.
    status.conflicts.length > 0 &&
      `Daneben liegt mit der Endung .conflict-norv noch die Fassung eines Agenten, die nicht übernommen wurde: ${inertLine(listed(status.conflicts))}. Lies sie, bevor du die Datei benutzt oder verschickst, und sag dem Nutzer vorher, was in der Datei davon fehlt.`,
    status.lacksFolders &&
      'Leere Ordner von dort fehlen im Spiegel, etwa in einer Vorlage für neue Akten: Kopierst du sie, sag das dazu.',
    `Deine Änderungen ${answer.delivery}.`,
    // While a task works, the number of files would change with each sync.
    status.held === null && answer.waiting,
    status.held === null &&
      answer.waiting &&
      status.git &&
      'Es gibt sie nur hier, in Git meist als Commit „Wartet auf das Gerät“: Verwirf sie nicht nebenbei, und push sie nie mit.',
    status.git &&
      'Was Git ignoriert, was in Submodulen oder geklonten Repos liegt und leere Ordner kommen dort nicht an.',
    answer.refused &&
      `${answer.refused}. Was davon im Spiegel fehlt, kommt nicht mit, wenn du Ordner verschiebst, kopierst oder packst: Sag das dazu.`,
  );
}

function gitText({ branch, dirty, ahead, behind }: NonNullable<MirrorStatus['git']>): string {
  const facts = [
    `Branch ${branch || '(detached)'}`,
    dirty && 'offene Änderungen',
    ahead > 0 && `${ahead} eigene Commits`,
    behind > 0 && `origin ist ${behind} Commits weiter`,
  ];
  return `Git am Mac: ${facts.filter(Boolean).join(', ')}.`;
}

function branchesText(branches: readonly NorvBranch[]): string | null {
  if (branches.length === 0) return null;
  const list = branches.map(({ name, title, agent }) => `${name} („${title}“, ${agent})`).join(', ');
  return `Offene Norvd-Branches (noch nicht in der Arbeitskopie des Nutzers): ${list} — darauf kannst du aufbauen, wenn es passt.`;
}
