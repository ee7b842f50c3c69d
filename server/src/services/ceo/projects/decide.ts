/**
 * A person accepts a card on which the CEO proposed to change, move or merge projects.
 *
 * Everything that the card showed is first compared with the present state. If something has changed, the card becomes
 * outdated and nothing else happens. No `await` lies between the last check and the change itself. The project's
 * history names the person as the author, as for every other card.
 */

import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { tellPerson } from '#services/announce.ts';
import { userLabel } from '#services/people/profile.ts';
import { PROJECT_MD } from '#services/projects/paths.ts';
import type { MergeResult, ProjectMergePlan } from '#services/projects/types.ts';
import { assertKeepsSecrets, isUnchanged } from '#services/settings/masked-rows.ts';
import { currentValue, isProjectField, parseValue } from './fields.ts';
import type { ProjectsHost, SettingCard } from './index.ts';
import { fieldScope, isRefusal, mayMerge, onlyOwnerMerges } from './tools.ts';

export interface Decision {
  message: Message;
  card: SettingCard;
  /** The values that the person edited, by field. */
  edited: Readonly<Record<string, string>>;
  userId: string;
  /** Stores the card's new state. */
  set: (patch: Partial<SettingCard>) => Message;
}

export async function decide(host: ProjectsHost, decision: Decision): Promise<Message> {
  const { card, set } = decision;
  const project = visibleProject(host, decision, card.projectId);
  if (!project) return set({ status: 'outdated', hint: 'Das Projekt gibt es nicht mehr.' });
  try {
    switch (card.kind) {
      case 'change':
        return await applyChange(host, decision, project);
      case 'move':
        return await applyMove(host, decision, project);
      case 'merge':
        return await applyMerge(host, decision, project);
      default:
        throw new HttpError(404, 'Kein Einstellungsvorschlag gefunden');
    }
  } catch (error) {
    if (error instanceof Outdated) return set({ status: 'outdated', hint: error.message });
    throw error;
  }
}

/** Thrown when something has changed since the card was posted. The message is shown on the card. */
class Outdated extends Error {}

/** The project; null if it is deleted, archived or not visible to the people in the card's chat. */
function visibleProject(
  { store }: ProjectsHost,
  { message }: Decision,
  projectId: string | undefined,
): Project | null {
  if (!projectId || store.projectArchived(projectId)) return null;
  return store.seesProject(projectId, store.principalOf(message.chatId)) ? store.project(projectId) : null;
}

async function applyChange(host: ProjectsHost, decision: Decision, project: Project): Promise<Message> {
  const { store, projects } = host;
  const { message, card, edited, userId, set } = decision;
  const scope = fieldScope(host, message.chatId, project);
  const rows = (card.changes ?? []).flatMap((row) => {
    return isProjectField(row.field) ? [{ ...row, field: row.field }] : [];
  });
  const stale = rows.filter(
    ({ field, old }) => !isUnchanged(store, message, old, currentValue(field, scope)),
  );
  if (stale.length > 0) {
    throw new Outdated(`Inzwischen geändert: ${labels(stale)}. Bitte den CEO um einen neuen Vorschlag.`);
  }

  const values = rows.map((row) => {
    const value = (edited[row.field] ?? row.new).trim();
    assertKeepsSecrets(store, message, { label: row.label, new: value }, currentValue(row.field, scope));
    const { patch, shown } = parseValue(row.field, value, scope);
    return { patch, row: { ...row, new: shown }, isEdited: shown.trim() !== row.new.trim() };
  });
  const patch = Object.assign({}, ...values.map((value) => value.patch));
  projects.change(project.id, patch, userId, { commit: false });
  store.audit(userId, 'project.changed', project.id, {
    fields: rows.map(({ field }) => field),
    card: message.id,
    via: 'ceo',
  });
  const applied: Partial<SettingCard> = {
    status: 'applied',
    changes: values.map(({ row }) => row),
    ...(values.some(({ isEdited }) => isEdited) && { changed: true }),
  };
  // Store the card before the commit, so that a crash in between leaves no open card for a change that was made.
  const changed = set(applied);
  const text = `${store.projectName(project.id)}: ${labels(rows)} geändert (Vorschlag, Karte ${message.id})`;
  const commit = await projects.commit(project.id, userId, text, [PROJECT_MD]);
  return commit ? set({ ...applied, commit }) : changed;
}

async function applyMove(host: ProjectsHost, decision: Decision, project: Project): Promise<Message> {
  const { store, projects } = host;
  const { message, card, userId, set } = decision;
  const { move } = card;
  const task = move && store.task(move.taskId);
  const ownerOf = (chatId: string | null) => store.chatOwner(chatId) ?? OWNER_ID;
  if (!task || ownerOf(task.chatId) !== ownerOf(message.chatId)) {
    throw new Outdated('Die Hintergrundarbeit gibt es nicht mehr.');
  }
  if (task.projectId !== project.id) {
    throw new Outdated('Die Hintergrundarbeit liegt inzwischen in einem anderen Projekt.');
  }
  if (!store.seesProject(move.toProjectId, store.principalOf(message.chatId))) {
    throw new Outdated('Das Zielprojekt gibt es nicht mehr.');
  }

  const { files } = move;
  const moved = files.length === 1 ? 'eine Datei' : `${files.length} Dateien`;
  const applied: Partial<SettingCard> = {
    status: 'applied',
    hint: `Liegt jetzt in „${store.projectName(move.toProjectId)}“${files.length > 0 ? ` — ${moved} dort` : ''}.`,
  };
  let commit: string | null;
  try {
    const plan = projects.movePlan(task.id, move.toProjectId);
    if (JSON.stringify(plan.files) !== JSON.stringify(files)) {
      throw new Outdated(
        'Inzwischen geändert: die Dateien aus den Ergebnissen. Bitte den CEO um einen neuen Vorschlag.',
      );
    }
    // Store the card together with the move, so that a crash during the commit leaves no open card.
    ({ commit } = await projects.moveTask(plan, userId, () => {
      const data = { from: project.id, to: move.toProjectId, files, card: message.id, via: 'ceo' };
      store.audit(userId, 'task.moved', task.id, data);
      set(applied);
    }));
  } catch (error) {
    throw asOutdated(error);
  }
  return set({ ...applied, ...(commit && { commit }) });
}

async function applyMerge(host: ProjectsHost, decision: Decision, project: Project): Promise<Message> {
  const { store, projects } = host;
  const { message, card, userId, set } = decision;
  const { merge } = card;
  const target = visibleProject(host, decision, merge?.toProjectId);
  if (!merge || !target) throw new Outdated('Das Zielprojekt gibt es nicht mehr.');

  let plan: ProjectMergePlan;
  try {
    plan = await projects.mergePlan(project.id, target.id);
  } catch (error) {
    throw asOutdated(error);
  }
  if (!mayMerge(plan.people, userId)) throw new HttpError(403, onlyOwnerMerges(project.name));
  if (projects.mergePreview(plan).check !== merge.check) {
    throw new Outdated(
      `Inzwischen geändert: was aus „${project.name}“ umzieht. Bitte den CEO um einen neuen Vorschlag.`,
    );
  }
  const done = `„${project.name}“ ist jetzt Teil von „${target.name}“ — die Dateien liegen dort unter ${plan.folder}/, „${project.name}“ im Archiv.`;
  let result: MergeResult;
  try {
    result = await projects.merge(plan, userId, () => {
      set({ status: 'applied', hint: done });
      const others = plan.people.filter((person) => person !== userId);
      const text = `${userLabel(store, userId)} hat zwei Projekte zusammengeführt: ${done}`;
      for (const person of others) tellPerson(host, person, text);
    });
  } catch (error) {
    throw asOutdated(error);
  }
  store.audit(userId, 'project.merged', project.id, {
    to: target.id,
    folder: plan.folder,
    tasks: plan.tasks.length,
    chats: plan.chats.length,
    subprojects: plan.subprojects.map(({ id }) => id),
    archive: result.archive,
    card: message.id,
    via: 'ceo',
  });
  return set({
    status: 'applied',
    hint: [done, ...result.hints].join(' '),
    ...(result.commit && { commit: result.commit }),
  });
}

/** A refusal of the project service makes the card outdated. Failures, such as a full disk, leave it open. */
function asOutdated(error: unknown): unknown {
  return isRefusal(error) ? new Outdated(error.message) : error;
}

function labels(rows: readonly { label: string }[]): string {
  return rows.map(({ label }) => label).join(', ');
}
