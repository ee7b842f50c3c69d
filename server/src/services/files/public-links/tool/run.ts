/** The interface between a task's run and the tool `public_link`. */

import type { Classification } from '#services/approval/policy/record.ts';

export const PUBLIC_LINK_TOOL = 'public_link';

/** The tool's name in the approval check and in the timeline. */
export const PUBLIC_LINK_CHECK = `mcp__norv__${PUBLIC_LINK_TOOL}`;

export interface PublicLinkRun {
  agentId: string;
  taskId: string;
  /** Only files in this folder can be linked. */
  runDir: string;
  /** The reason why the run may not create a link now, or null. */
  denied(): string | null;
  check(input: unknown, classification: Classification, signal: AbortSignal): Promise<PublicLinkCheck>;
  /** Adds the link to the task's timeline. */
  step(text: string, input: unknown, approved: boolean): void;
}

type PublicLinkCheck =
  /** `approved` says whether a person allowed the call on a card. */
  { allowed: true; input: unknown; approved: boolean } | { allowed: false; message: string };
