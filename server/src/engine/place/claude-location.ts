import type { Engine } from '../index.ts';
import type { ClaudeLocation } from '../types.ts';
import { containerLogin, tokenSet } from './login.ts';

/** Why no agent has a computer of its own. */
export const COMPUTERS_OFF = 'Die Computer der Agenten sind abgeschaltet';

const NO_LOGIN =
  'Claude-Login für den Container fehlt — `claude setup-token` ausführen und das Token in Norvd hinterlegen.';

/** Called for every status, snapshot and run, so this only checks whether a login exists. */
export function claudeLocation(
  engine: Pick<Engine, 'runtime' | 'daemonOptions' | 'computer' | 'vault'>,
): ClaudeLocation {
  const { runtime, daemonOptions, computer } = engine;
  if (runtime.name !== 'claude-cli') return { location: 'host', reason: null };
  if (daemonOptions.claudeLocation === 'host') return onHost('NORV_CLAUDE_LOCATION=host');
  if (!computer) return onHost(COMPUTERS_OFF);
  if (!computer.available) return onHost(computer.status().hint || 'Docker nicht verfügbar');
  if (!tokenSet(engine) && !containerLogin(engine, { withToken: false })) {
    return { ...onHost(NO_LOGIN), loginMissing: true };
  }
  return { location: 'container', reason: null };
}

const onHost = (reason: string): ClaudeLocation => ({ location: 'host', reason });
