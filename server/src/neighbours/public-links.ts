import type { Timestamp } from '@norv/shared/records/timestamp';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { missing } from './missing.ts';

/** Links under which a service on the internet can fetch one file for a few minutes. */
export interface PublicLinks {
  start(): void;
  stop(): void;
  /** Whether the daemon made the link with this signature. */
  issued(signature: string): boolean;
  /** Deletes the links of tasks that go away, in the background. */
  forgetTasks(match: (taskId: string) => boolean): void;
  /** The tool `public_link` of a task's run. */
  tool(run: PublicLinkRun): McpToolDef[];

  /** Members see neither key nor secret. */
  status(forOwner?: boolean): PublicLinksStatus;
  /** The values come as they were sent. */
  update(settings: object): Promise<PublicLinksStatus>;
  setEnabled(enabled: unknown): Promise<PublicLinksStatus>;
  test(): Promise<PublicLinksTestResult>;
  purge(): Promise<PublicLinksStatus>;
  discardStale(): PublicLinksStatus;
}

/** The tool's name as the approval check and the timeline know it. */
export const PUBLIC_LINK_CHECK = 'mcp__norv__public_link';

/** The hooks of a task's run for the tool. */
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

export interface PublicLinksConfig {
  endpoint: string;
  region: string;
  bucket: string;
  prefix: string;
  pathStyle: boolean;
  accessKeyId: string;
  minutes: number;
}

export interface PublicLinksStatus {
  enabled: boolean;
  configured: boolean;
  config: PublicLinksConfig;
  secretHint: string | null;
  tested: boolean;
  lastTest: { ok: boolean; message: string; at: Timestamp } | null;
  warnings: string[];
  /** Open links. */
  active: number;
  deleteErrors: number;
  lastDeleteError: string | null;
  /** Expired ones of an earlier configuration. */
  stale: number;
}

export interface PublicLinksTestResult {
  ok: boolean;
  message: string;
  warnings: string[];
  status: PublicLinksStatus;
}

const OFF: PublicLinksStatus = {
  enabled: false,
  configured: false,
  config: {
    endpoint: '',
    region: 'us-east-1',
    bucket: '',
    prefix: '',
    pathStyle: false,
    accessKeyId: '',
    minutes: 15,
  },
  secretHint: null,
  tested: false,
  lastTest: null,
  warnings: [],
  active: 0,
  deleteErrors: 0,
  lastDeleteError: null,
  stale: 0,
};

export const noPublicLinks = (): PublicLinks => ({
  start: () => {},
  stop: () => {},
  issued: () => false,
  forgetTasks: () => {},
  tool: () => [],

  status: () => OFF,
  update: async () => missing('Öffentliche Links'),
  setEnabled: async () => missing('Öffentliche Links'),
  test: async () => missing('Öffentliche Links'),
  purge: async () => OFF,
  discardStale: () => OFF,
});
