/** The files that agents write with file tools, for commits that name the agent. */

import { relative, resolve } from 'node:path';
import { fields, textOf } from '@norv/shared/json';
import { isWithin } from '#services/approval/policy/paths.ts';

/** Adds the file that a call of the harness's file tools writes. */
export function noteWritten(written: Set<string>, tool: string, input: unknown): void {
  if (tool === 'Write' || tool === 'Edit') written.add(textOf(fields(input).file_path));
}

/** Returns the written files that lie in the folder, relative to it. Relative paths start there. */
export function filesIn(folder: string, written: Iterable<string>): string[] {
  return [...written]
    .filter((path) => isWithin(folder, path))
    .map((path) => relative(folder, resolve(folder, path)));
}
