/** The tool `project_note`, with which an agent adds a line to a project's memory or corrects one. */

import type { Agent } from '@norv/shared/records/agent';
import { MEMORY_FILE_MAX, MEMORY_MAX } from '@norv/shared/team/memory-sections';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { unixLines } from '#db/text-files.ts';
import { cleanFact, findFact, hasFact } from '#services/config/memory-files.ts';
import { withoutComments } from '#services/config/templates.ts';
import { asText, normalizedName } from '#services/text.ts';
import type { Projects } from './index.ts';
import { activeProject } from './lookup.ts';
import { metaFile, readForRewrite } from './meta-files.ts';
import { MEMORY_MD } from './paths.ts';
import { memoryTemplate } from './templates.ts';
import { keptText, writeMetaText } from './valid-texts.ts';

const PROJECT_NOTE_TOOL = 'project_note';

const NOTE_MAX = 300;

/** A file longer than this counts as full and is not searched, because an agent can fill it with millions of lines. */
const SEARCHED_MAX = 100_000;

const FULL = `Das Projekt-Gedächtnis ist voll (max. ${MEMORY_MAX} Zeichen). Fasse ältere Zeilen mit \`replaces\` zusammen.`;

const INCOGNITO =
  'Du arbeitest inkognito, also kommt nichts ins Projekt-Gedächtnis. Was der Nutzer wissen muss, sagst du nur ihm.';

export function noteTool(
  projects: Projects,
  projectId: string,
  agent: Agent,
  requester: () => string | null = () => null,
): McpToolDef {
  return {
    name: PROJECT_NOTE_TOOL,
    description:
      'Hält eine dauerhafte Erkenntnis im Gedächtnis dieses Projekts fest (MEMORY.md), z. B. „Seite X blockt nach 20 Anfragen“ oder „Preise stehen meist unter /leistungen“. Alle Agenten im Projekt lesen sie vor jedem Lauf, und alle Menschen im Team können sie lesen, also nichts Persönliches. Eine kurze Zeile pro Aufruf; mit `replaces` korrigierst du eine veraltete Zeile.',
    inputSchema: {
      type: 'object',
      properties: {
        note: { type: 'string', description: `Die Erkenntnis in einem Satz, höchstens ${NOTE_MAX} Zeichen.` },
        replaces: {
          type: 'string',
          description: 'Optional: Text einer bestehenden Zeile, die durch die neue ersetzt wird.',
        },
      },
      required: ['note'],
    },
    handler: async (args) => {
      const note = cleanFact(asText(args.note)).trimEnd();
      const replaces = cut(asText(args.replaces), MEMORY_FILE_MAX).trim() || null;
      return saveNote(projects, projectId, agent, requester(), note, replaces);
    },
  };
}

export function addToMemory(projects: Projects, projectId: string, fact: string): void {
  const content = readForRewrite(metaFile(projects, projects.mustProject(projectId), MEMORY_MD));
  if (content.state === 'too-large') throw new HttpError(400, 'Das Projekt-Gedächtnis ist voll.');
  const before = projects.memory(projectId).trimEnd();
  // A line that only contains the fact may say the opposite.
  if (hasFact(before, fact)) return;
  projects.writeFile(projectId, MEMORY_MD, `${before}${before && '\n'}- ${cleanFact(fact)}\n`);
}

/** Returns the answer for the agent. Throws `HttpError` when the file cannot be read or written. */
function saveNote(
  projects: Projects,
  projectId: string,
  agent: Agent,
  requestedBy: string | null,
  note: string,
  replaces: string | null,
): string {
  const project = activeProject(projects, projectId);
  if (!project) return 'Das Projekt gibt es nicht mehr.';
  // The whole team reads this memory, and an agent may have become incognito during its run.
  if (projects.engine.store.agent(agent.id)?.incognito) return INCOGNITO;
  if (!note) return 'Leere Notiz.';
  // A shortened note could end in the middle of an amount.
  if (note.length > NOTE_MAX) {
    return `Zu lang — eine Notiz ist ein kurzer Satz (max. ${NOTE_MAX} Zeichen). Nichts gespeichert.`;
  }

  const file = metaFile(projects, project, MEMORY_MD);
  const content = readForRewrite(file);
  const current = content.state === 'read' ? content.text : keptText(projects, project, MEMORY_MD);
  const before = unixLines(current ?? memoryTemplate(project.name)).trimEnd();
  if (content.state === 'too-large' || before.length > SEARCHED_MAX) return FULL;

  const lines = before ? before.split('\n') : [];
  if (replaces) {
    const [line, ...others] = findFact(before, replaces);
    if (line === undefined || others.length > 0) {
      return `Zeile „${replaces}“ nicht eindeutig gefunden — nichts geändert.`;
    }
    lines[line] = `- ${note}`;
  } else {
    const isKnown = findFact(before, note).some(
      (line) => normalizedName(cleanFact(lines[line] ?? '')) === normalizedName(note),
    );
    if (isKnown) return 'Steht schon im Projekt-Gedächtnis.';
    lines.push(`- ${note}`);
  }
  const text = `${lines.join('\n')}\n`;
  // People may save more than the limit. Such a memory can still be corrected, as long as it does not grow.
  if (withoutComments(text).length > Math.max(MEMORY_MAX, withoutComments(before).length)) return FULL;

  writeMetaText(projects, project, MEMORY_MD, text);
  const message = `${agent.name} · Projekt-Gedächtnis: ${cut(note, 60)}`;
  void projects.commit(projectId, agent.name, message, [MEMORY_MD], { text, requestedBy });
  skipDuringOutage(() =>
    projects.engine.store.audit(agent.id, 'project.note', projectId, { note, replaces }),
  );
  return `Im Gedächtnis von „${project.name}“ gespeichert.`;
}
