/**
 * The list of departments. `departments.yaml` in the data folder is the source of truth, and this service holds its
 * last reading. The pure rules over the list are in `@norv/shared/team/departments`.
 *
 * A change first picks up hand edits, then checks its input, writes the whole file, reads it again and commits it.
 * These steps are synchronous. A refused change writes nothing, and a file that cannot be read is never overwritten.
 */

import { isUtf8 } from 'node:buffer';
import { join } from 'node:path';
import type { DepartmentChanges, NewDepartment, RemovedDepartment } from '@norv/shared/api/departments';
import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import type { Department } from '@norv/shared/records/project';
import { DEPARTMENT_SYMBOLS } from '@norv/shared/team/departments';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { singleLine, trimTrailing, truncate } from '@norv/shared/text';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { NOT_UTF8, readBytes, writeText } from '#db/text-files.ts';
import type { Engine } from '#engine/index.ts';
import { slugOf } from '#services/config/slug.ts';
import {
  brokenFile,
  DEFAULT_SYMBOL,
  DEPARTMENT_ID,
  DEPARTMENT_NAME_MAX,
  DEPARTMENTS_FILE,
  DEPARTMENTS_FILE_MAX,
  type DepartmentsFile,
  emptyFile,
  parseDepartmentsYaml,
  serializeDepartmentsYaml,
} from './file.ts';

type Host = Pick<Engine, 'daemonOptions' | 'store' | 'emit' | 'config' | 'projects'>;

/** Leaves room for a hyphen and three digits within the 40 characters of an id. */
const ID_BASE_MAX = 36;

export class Departments {
  /** The absolute path of `departments.yaml`. */
  readonly file: string;
  readonly #engine: Host;
  #reading = emptyFile();
  /** The text that `#reading` was parsed from; null if there was none to parse. */
  #text: string | null = null;
  /** The list as JSON. Empty at first, so that the first load counts as a change. */
  #signature = '';
  /** The places and ids that `resolve` has warned about since the list last changed. */
  readonly #warned = new Set<string>();

  constructor(engine: Host) {
    this.#engine = engine;
    this.file = join(engine.daemonOptions.dataDir, DEPARTMENTS_FILE);
  }

  /** Reads the file again, and returns whether the list changed. Called by every `config.sync`; never writes. */
  load(): boolean {
    const previousError = this.#reading.error;
    this.#reading = this.#read();
    const { departments, warnings, error } = this.#reading;
    const signature = JSON.stringify(departments);
    const changed = signature !== this.#signature;
    if (changed || (error !== null && error !== previousError)) {
      for (const warning of warnings) console.warn(`[norvd] ${warning}`);
    }
    if (!changed) return false;
    this.#signature = signature;
    this.#warned.clear();
    this.#engine.emit({ type: 'departments.updated', departments: this.all() });
    return true;
  }

  /** Copies of all departments, in the order of the file. */
  all(): Department[] {
    return this.#reading.departments.map((department) => ({ ...department }));
  }

  has(id: string | null | undefined): boolean {
    return this.#reading.departments.some((department) => department.id === id);
  }

  /** Returns a copy of the department, or throws 404. */
  get(id: string): Department {
    const department = this.#reading.departments.find((candidate) => candidate.id === id);
    if (!department) throw new HttpError(404, 'Abteilung nicht gefunden');
    return { ...department };
  }

  /** Returns the id if the department exists. Otherwise returns null, and warns once for the file `where`. */
  resolve(id: string | null | undefined, where: string): string | null {
    if (!id) return null;
    if (this.has(id)) return id;
    const key = `${where}|${id}`;
    if (!this.#warned.has(key)) {
      this.#warned.add(key);
      console.warn(`[norvd] ${where}: Abteilung „${id}“ gibt es nicht — steht unter „Ohne Abteilung“`);
    }
    return null;
  }

  create(values: Unchecked<NewDepartment>, author = 'human'): Department {
    this.#beginChange();
    const name = validName(values.name);
    const id = this.#freeId(name);
    const symbol = validSymbol(values.symbol);
    const parentId = this.#validParent(values.parentId, id);
    const text = this.#serialize([...this.all(), { id, name, symbol, parentId }]);
    this.#save(text, author, `Abteilung „${name}“ angelegt`);
    return this.get(id);
  }

  /** Changes the fields that the patch contains. A `leadId` or `parentId` of null removes the lead or the parent. */
  update(id: string, patch: Unchecked<DepartmentChanges>, author = 'human'): Department {
    this.#beginChange();
    const before = this.get(id);
    const next = { ...before };
    if (patch.leadId !== undefined) next.leadId = this.#validLead(patch.leadId, id);
    if (patch.name !== undefined) next.name = validName(patch.name);
    if (patch.symbol !== undefined) next.symbol = validSymbol(patch.symbol);
    if (patch.parentId !== undefined) next.parentId = this.#validParent(patch.parentId, id);
    const list = this.all();
    if (next.parentId && list.some(({ parentId }) => parentId === id)) {
      throw new HttpError(
        400,
        `„${before.name}“ hat Unterabteilungen und kann deshalb selbst keine Unterabteilung werden`,
      );
    }
    const text = this.#serialize(list.map((department) => (department.id === id ? next : department)));
    this.#save(text, author, `Abteilung „${next.name}“ geändert`);
    return this.get(id);
  }

  /** Sorts the departments by `ids`. Those that are not named follow in their old order. */
  reorder(ids: unknown, author = 'human'): Department[] {
    this.#beginChange();
    if (!Array.isArray(ids) || !ids.every((id) => typeof id === 'string')) {
      throw new HttpError(400, 'ids muss eine Liste sein');
    }
    const ranks = new Map(ids.map((id, index) => [id, index]));
    const rank = ({ id }: Department) => ranks.get(id) ?? ids.length;
    const text = this.#serialize(this.all().sort((a, b) => rank(a) - rank(b)));
    this.#save(text, author, 'Reihenfolge der Abteilungen geändert');
    return this.all();
  }

  /**
   * Moves the department's agents and projects to its parent. Its sub-departments become root departments. The result
   * is for the person `userId`, so it neither counts nor names other people's private agents.
   */
  remove(id: string, author = 'human', userId = OWNER_ID): RemovedDepartment {
    this.#beginChange();
    const { store, config, projects } = this.#engine;
    const { name, parentId: departmentId } = this.get(id);
    const remaining = this.all()
      .filter((department) => department.id !== id)
      .map((department) => (department.parentId === id ? { ...department, parentId: null } : department));
    // Also remove refused items with this id: a duplicate would otherwise become the department.
    const refused = this.#reading.refused.filter((item) => fields(item).id !== id);
    const text = this.#serialize(remaining, refused);
    const message = `Abteilung „${name}“ gelöscht`;

    const skipped: string[] = [];
    const moveAll = <Item extends { name: string; departmentId?: string | null }>(
      items: Item[],
      move: (item: Item) => unknown,
      isReported: (item: Item) => boolean = () => true,
    ): number => {
      let moved = 0;
      for (const item of items.filter((candidate) => candidate.departmentId === id)) {
        try {
          move(item);
          if (isReported(item)) moved++;
        } catch (error) {
          if (isReported(item)) skipped.push(`${item.name}: ${errorText(error)}`);
        }
      }
      return moved;
    };
    const counts = {
      agents: moveAll(
        store.agents(),
        (agent) => config.change(agent.id, { departmentId }, author, `${agent.name}: ${message}`),
        (agent) => store.seesAgent(agent.id, userId),
      ),
      projects: moveAll(store.projects(), (project) => projects.change(project.id, { departmentId }, author)),
    };
    this.#save(text, author, message);
    return { ok: true, ...counts, skipped };
  }

  #read(): DepartmentsFile {
    const parsedText = this.#text;
    this.#text = null;
    let bytes: Buffer;
    try {
      bytes = readBytes(this.file);
    } catch (error) {
      return brokenFile(errorText(error));
    }
    if (!isUtf8(bytes)) return brokenFile(NOT_UTF8);
    this.#text = bytes.toString();
    return this.#text === parsedText ? this.#reading : parseDepartmentsYaml(this.#text);
  }

  /** Reads and commits a hand edit that the watcher has not seen yet. Throws 409 while the file is broken. */
  #beginChange(): void {
    this.#engine.config.sync();
    const { error } = this.#reading;
    if (error !== null) {
      throw new HttpError(409, `${DEPARTMENTS_FILE} ist fehlerhaft — erst reparieren (${error})`);
    }
  }

  /** Returns the new text of the file. Refuses one that would be too long to be read again. */
  #serialize(list: readonly Department[], refused = this.#reading.refused): string {
    const text = serializeDepartmentsYaml(list, { extras: this.#reading.extras, refused });
    if (text.length <= DEPARTMENTS_FILE_MAX) return text;
    throw new HttpError(
      400,
      `Zu viele Abteilungen: ${DEPARTMENTS_FILE} darf höchstens ${DEPARTMENTS_FILE_MAX} Zeichen haben.`,
    );
  }

  #save(text: string, author: string, message: string): void {
    const { store, config } = this.#engine;
    // The transaction takes the database's lock, so a locked database refuses the change before the file has it.
    store.transaction(() => writeText(this.file, text));
    // The sync calls `load`, and then resolves the departments of agents and projects against the new list.
    config.sync({ commitAs: null });
    const commit = config.commitFile(DEPARTMENTS_FILE, author, message);
    store.audit(author, 'departments.changed', null, { message, commit });
  }

  #freeId(name: string): string {
    const base = trimTrailing(slugOf(name).slice(0, ID_BASE_MAX), '-') || 'department';
    const id = firstFree(base, (id) => this.has(id));
    if (!DEPARTMENT_ID.test(id)) throw new HttpError(400, 'Aus diesem Namen lässt sich keine id bilden');
    return id;
  }

  #validParent(value: unknown, ownId: string): string | null {
    const id = assertText(value, 'parentId');
    if (!id) return null;
    if (id === ownId) throw new HttpError(400, 'Eine Abteilung kann nicht ihre eigene Elternabteilung sein');
    const parent = this.get(id);
    if (parent.parentId) {
      throw new HttpError(400, `„${parent.name}“ ist selbst eine Unterabteilung — höchstens zwei Ebenen`);
    }
    return id;
  }

  #validLead(value: unknown, departmentId: string): string | null {
    const { store } = this.#engine;
    const id = assertText(value, 'leadId');
    if (!id) return null;
    const agent = store.archived(id) ? null : store.agent(id);
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    if (isCeo(id)) {
      throw new HttpError(400, 'Der CEO steht über allen Abteilungen — er leitet keine einzelne.');
    }
    if (agent.visibility === 'private') {
      throw new HttpError(
        400,
        `${agent.name} ist privat — eine Abteilung leiten nur Agenten des ganzen Teams.`,
      );
    }
    if (agent.departmentId !== departmentId) {
      throw new HttpError(400, `${agent.name} ist nicht in dieser Abteilung — die Leitung muss dazugehören`);
    }
    return id;
  }
}

function validName(value: unknown): string {
  const name = singleLine(assertText(value, 'name'));
  if (!name || name.length > DEPARTMENT_NAME_MAX) throw new HttpError(400, 'Name: 1–40 Zeichen');
  return name;
}

function validSymbol(value: unknown): string {
  const symbol = assertText(value ?? DEFAULT_SYMBOL, 'symbol').trim();
  if (DEPARTMENT_SYMBOLS.some((known) => known === symbol)) return symbol;
  throw new HttpError(400, `Unbekanntes Symbol „${truncate(symbol, 80)}“`);
}

/** Converts a scalar to text, and a missing value to the empty text. Lists and objects are refused. */
function assertText(value: unknown, field: string): string {
  if (typeof value === 'object' && value !== null) throw new HttpError(400, `${field} muss Text sein`);
  return String(value ?? '');
}
