/** How a task's run and the tool `public_link` work together. */

import type { Classification } from '#services/approval/policy/record.ts';

export const PUBLIC_LINK_TOOL = 'public_link';

/** The tool's name as the approval check and the timeline know it. */
export const PUBLIC_LINK_CHECK = `mcp__norv__${PUBLIC_LINK_TOOL}`;

export interface PublicLinkRun {
  agentId: string;
  taskId: string;
  /** Only files below this folder are linked. */
  runDir: string;
  /** Why the run may not make a link now, or null. */
  denied(): string | null;
  check(input: unknown, classification: Classification, signal: AbortSignal): Promise<PublicLinkCheck>;
  /** Adds the link to the task's timeline. */
  step(text: string, input: unknown, approved: boolean): void;
}

export type PublicLinkCheck =
  /** `approved`: a person's decision let the call through. */
  { allowed: true; input: unknown; approved: boolean } | { allowed: false; message: string };
