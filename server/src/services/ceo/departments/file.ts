/** The format of `departments.yaml`: a reader that never throws, and a writer that keeps what the reader set aside. */

import { fields, isRecord } from '@norv/shared/json';
import type { Department } from '@norv/shared/records/project';
import { stringify } from 'yaml';
import * as z from 'zod';
import { BAD_YAML_ALIAS, HEADER_MAX, parseYaml, yamlFaultText } from '#base/files/front-matter.ts';

export const DEPARTMENTS_FILE = 'departments.yaml';

/** The longest file that is read, in UTF-16 code units. This is enough for about 200 departments. */
export const DEPARTMENTS_FILE_MAX = HEADER_MAX;

export const DEPARTMENT_ID = /^[a-z0-9][a-z0-9-]{0,39}$/;
export const DEPARTMENT_NAME_MAX = 40;
export const DEFAULT_SYMBOL = 'folder';

/** The result of reading the file. */
export interface DepartmentsFile {
  departments: Department[];
  warnings: string[];
  /** The unknown keys of each department with their values, by department id. */
  extras: Map<string, [key: string, value: unknown][]>;
  /** Items that were refused or repeat an id, as plain values. */
  refused: unknown[];
  /** Why the file as a whole cannot be read. The list is empty then, and the file must not be rewritten. */
  error: string | null;
}

export function emptyFile(): DepartmentsFile {
  return { departments: [], warnings: [], extras: new Map(), refused: [], error: null };
}

export function brokenFile(error: string, warning = `${DEPARTMENTS_FILE}: ${error}`): DepartmentsFile {
  return { ...emptyFile(), warnings: [warning], error };
}

export function parseDepartmentsYaml(text: string): DepartmentsFile {
  if (!text.trim()) return emptyFile();
  if (text.length > DEPARTMENTS_FILE_MAX) {
    return brokenFile(`Die Datei ist zu lang (max. ${DEPARTMENTS_FILE_MAX} Zeichen).`);
  }
  let items: unknown;
  try {
    const document = parseYaml(text, { prettyErrors: false });
    const [fault] = document.errors;
    if (fault?.code === 'MULTIPLE_DOCS') return brokenFile('Nach „---“ darf keine zweite Liste folgen.');
    if (fault) return brokenFile(yamlFaultText(text, fault));
    // Unknown aliases and too many nested ones are reported only by this call.
    items = document.toJS() ?? [];
  } catch (error) {
    return brokenFile(error instanceof RangeError ? 'Die Datei ist zu tief verschachtelt.' : BAD_YAML_ALIAS);
  }
  if (!Array.isArray(items)) return brokenFile(NOT_A_LIST, `${DEPARTMENTS_FILE} ${NOT_A_LIST}`);

  const file = emptyFile();
  for (const [index, item] of items.entries()) readItem(file, item, index + 1);
  return { ...file, departments: withValidParents(file) };
}

/** Writes the whole file. Unknown keys follow the known ones, and refused items follow the departments. */
export function serializeDepartmentsYaml(
  departments: readonly Department[],
  { extras, refused }: Pick<DepartmentsFile, 'extras' | 'refused'> = emptyFile(),
): string {
  const items = departments.map(({ id, name, symbol, parentId, leadId }) => {
    const known = {
      id,
      name,
      symbol,
      ...(parentId && { parent: parentId }),
      ...(leadId && { lead: leadId }),
    };
    // A map keeps its order, whereas an object would move a numeric key to the front.
    return new Map<string, unknown>([...Object.entries(known), ...(extras.get(id) ?? [])]);
  });
  return HEADING + stringify([...items, ...refused], { lineWidth: 0 });
}

const HEADING = `# Abteilungen für Agenten und Projekte — Reihenfolge = Reihenfolge in Norvd.
# Zuordnung: \`department: <id>\` in AGENT.md bzw. PROJECT.md. \`lead: <Agent-ID>\` = Leitung (Organigramm).
`;

const NOT_A_LIST = 'muss eine Liste sein („- id: …“)';

const textValue = () =>
  z.string({ error: ({ input }) => (input === undefined ? 'fehlt' : 'muss Text sein') });

const ITEM = z.object(
  {
    id: textValue().regex(DEPARTMENT_ID, 'Kleinbuchstaben, Ziffern und -, höchstens 40 Zeichen'),
    name: textValue()
      .trim()
      .min(1, 'darf nicht leer sein')
      .max(DEPARTMENT_NAME_MAX, `höchstens ${DEPARTMENT_NAME_MAX} Zeichen`),
    symbol: textValue()
      .trim()
      .regex(/^[a-z0-9-]+$/, 'Kleinbuchstaben, Ziffern und -')
      .default(DEFAULT_SYMBOL),
    parent: textValue().trim().nullish(),
    lead: textValue().trim().nullish(),
  },
  'muss aus „feld: wert“-Zeilen bestehen',
);

/** Adds one item to the departments or to the refused items. `number` counts from 1. */
function readItem(file: DepartmentsFile, item: unknown, number: number): void {
  const { data, error } = ITEM.safeParse(item);
  if (!data) {
    const [issue] = error.issues;
    const key = isRecord(item) ? `${issue?.path.join()} ` : '';
    file.warnings.push(`${DEPARTMENTS_FILE}, Eintrag ${number}: ${key}${issue?.message}`);
    file.refused.push(item);
    return;
  }
  const { id, name, symbol, parent, lead } = data;
  if (file.departments.some((earlier) => earlier.id === id)) {
    file.warnings.push(`${DEPARTMENTS_FILE}: id „${id}“ doppelt — zweiter Eintrag ignoriert`);
    file.refused.push(item);
    return;
  }
  file.departments.push({ id, name, symbol, parentId: parent || null, ...(lead && { leadId: lead }) });

  const unknown = Object.entries(fields(item)).filter(([key]) => !Object.hasOwn(ITEM.shape, key));
  if (unknown.length === 0) return;
  file.extras.set(id, unknown);
  const keys = unknown.map(([key]) => key).join(', ');
  file.warnings.push(
    `${DEPARTMENTS_FILE}: „${id}“ — unbekannte Felder (bleiben erhalten, werden nicht benutzt): ${keys}`,
  );
}

/** Turns each department whose parent is unknown or names a parent itself into a root department, with a warning. */
function withValidParents({ departments, warnings }: DepartmentsFile): Department[] {
  return departments.map((department) => {
    const { id, parentId } = department;
    const parent = departments.find((candidate) => candidate.id === parentId);
    if (!parentId || (parent && !parent.parentId)) return department;
    const reason = parent ? 'ist selbst eine Unterabteilung' : 'unbekannt';
    warnings.push(
      `${DEPARTMENTS_FILE}: „${id}“ — Elternabteilung „${parentId}“ ${reason}, als Wurzelabteilung geführt`,
    );
    return { ...department, parentId: null };
  });
}
