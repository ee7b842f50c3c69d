import type { Health } from '@norv/shared/api/system';
import type { HelpCode } from '#services/installation/help-codes.ts';
import { domainOf, type Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';

export type Severity = 'ok' | 'warning' | 'error';

export interface Finding {
  code: HelpCode;
  level: Severity;
  text: string;
}

/** Data that all checks share, including results that earlier checks store for later ones. */
export interface Examination {
  readonly installation: Installation;
  readonly api: Api;
  readonly isServer: boolean;
  readonly visibility: string;
  /** Null if the server has no domain or is reached through Tailscale. */
  readonly domain: string | null;
  readonly relayWaitMs: number;
  dockerAnswers: boolean;
  /** The daemon's answer, in which older daemons lack some fields. Null if it has not answered yet. */
  health: Partial<Health> | null;
}

/** A check returns its findings. If it doesn't apply, the list is empty. */
export type Check = (examination: Examination) => Promise<Finding[]> | Finding[];

export function newExamination(installation: Installation, relayWaitMs: number): Examination {
  const { kind, env } = installation;
  const isServer = kind === 'server';
  return {
    installation,
    api: new Api(installation),
    isServer,
    visibility: env.NORV_VISIBILITY || (isServer ? 'hidden' : 'open'),
    domain: domainOf(env),
    relayWaitMs,
    dockerAnswers: false,
    health: null,
  };
}

/** Returns the result of a check that has a single finding. */
export function finding(code: HelpCode, level: Severity, text: string): Finding[] {
  return [{ code, level, text }];
}
