/** The `PROJECT.md` of a new project, from the values that a person or a card gave. */

import { HttpError } from '#base/http-error.ts';
import { unixLines } from '#db/text-files.ts';
import type { Projects } from '../index.ts';
import { mustAgent, roleCandidates } from '../lookup.ts';
import {
  cleanGoal,
  cleanProjectName,
  PROJECT_NAME_MAX,
  type ProjectHeader,
  parseProjectMd,
  serializeProjectMd,
} from '../project-file.ts';
import type { NewProject } from '../types.ts';

export const NAME_TOO_LONG = `Name: höchstens ${PROJECT_NAME_MAX} Zeichen`;

export interface NewFile {
  header: ProjectHeader;
  text: string;
}

/**
 * Returns the header and the text of the file. `briefingTemplate` creates the briefing if the values have none. Throws
 * `HttpError` for an unknown agent.
 */
export function newProjectFile(
  projects: Projects,
  id: string,
  name: string,
  values: NewProject,
  briefingTemplate: (goal: string) => string,
): NewFile {
  const goal = cleanGoal(values.goal ?? '');
  const briefing = unixLines(values.briefing ?? '');
  const text = serializeProjectMd(
    {
      id,
      name,
      goal: goal || null,
      status: 'active',
      ...rolesOf(projects, values),
      department: values.departmentId || null,
      inherits: true,
    },
    briefing.trim() ? briefing : briefingTemplate(goal),
  );
  const file = parseProjectMd(text);
  // Refuse an invalid file, because it would make every later attempt with this folder fail.
  if (!file.ok) throw new HttpError(409, file.error);
  return { header: file.header, text };
}

/** The name for a project on an existing folder: the given one, or the folder's if that is empty. */
export function nameFor(given: string | undefined, folderName: string): string {
  const name = cleanProjectName(given ?? '').trim() || cleanProjectName(folderName).trim();
  if (!name) throw new HttpError(400, 'Name fehlt');
  if (name.length > PROJECT_NAME_MAX) throw new HttpError(400, NAME_TOO_LONG);
  return name;
}

/** The slugs of the lead and of the other members. */
function rolesOf(
  projects: Projects,
  { lead, members = [] }: NewProject,
): Pick<ProjectHeader, 'lead' | 'members'> {
  if (!lead && !members.some(Boolean)) return { lead: null, members: [] };
  const candidates = roleCandidates(projects);
  const leadSlug = lead ? mustAgent(lead, candidates).slug : null;
  const slugs = members.filter(Boolean).map((member) => mustAgent(member, candidates).slug);
  return { lead: leadSlug, members: [...new Set(slugs)].filter((slug) => slug !== leadSlug) };
}
