/*
 * Splits the files of a finished part into those the agent can take by path and those it can only
 * point the person to. Each group yields one prompt line and an empty group none, so a result
 * without files adds nothing to the prompt.
 */
import type { Task } from '@norv/shared/records/task';
import { ofAgent } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import type { Engine } from '../index.ts';

/** Prompt lines that tell the agent how to use the files of a colleague's result. */
export function handBackFiles(
  { tasks }: Pick<Engine, 'tasks'>,
  task: Task,
  files: { name: string; path: string }[],
  colleague: string,
): string[] {
  // The name ends up inside prompt text, so both lines use the form that inertLine returns.
  const by = inertLine(colleague);
  const { usable, others } = tasks.sharedFiles(task, files);
  return [
    ...(usable.length > 0
      ? [
          `Dateien von ${by} mit vollem Pfad — so nimmst du sie selbst, z. B. als Anhang einer Mail (hast du hier im Chat keine Werkzeuge dafür, leg mit create_task einen Auftrag an und nenn den Pfad im Briefing): ${usable.join(', ')}`,
        ]
      : []),
    ...(others.length > 0
      ? [
          `Nicht als Anhang nutzbar (versteckte Dateien oder Sonderzeichen im Namen): ${others.join(', ')} — sag dem Nutzer, wo er sie im Chat ${ofAgent(by)} findet.`,
        ]
      : []),
  ];
}
