import type { RuntimeStatus } from '@norv/shared/records/state';
import type { HelpCode } from '#services/installation/help-codes.ts';
import { domainOf, type Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';

export type Severity = 'ok' | 'warning' | 'error';

export interface Finding {
  code: HelpCode;
  level: Severity;
  text: string;
}

/** The answer of `GET /api/health`. */
export interface Health {
  version?: string;
  runtime?: Pick<RuntimeStatus, 'name' | 'ready' | 'hint'>;
}

/** The facts that all checks share, and those that earlier checks find out for later ones. */
export interface Examination {
  readonly installation: Installation;
  readonly api: Api;
  readonly isServer: boolean;
  readonly visibility: string;
  /** Null without one, and when the server is reached through Tailscale. */
  readonly domain: string | null;
  readonly relayWaitMs: number;
  dockerAnswers: boolean;
  /** Null while the daemon has not answered. */
  health: Health | null;
}

/** A check returns its findings, none when it does not apply. */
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

/** The findings of a check that has just one. */
export function finding(code: HelpCode, level: Severity, text: string): Finding[] {
  return [{ code, level, text }];
}
