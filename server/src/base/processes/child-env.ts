/** The name of the variable that contains the vault's master key. */
export const MASTER_KEY_VARIABLE = 'NORV_SECRETS_MASTER_KEY';

/**
 * The environment for every process that the daemon starts: the daemon's own without the master key, with which an
 * agent's shell could open the whole vault. Always pass it explicitly, because a process that is started without `env`
 * inherits everything.
 */
export function childEnv(): NodeJS.ProcessEnv {
  const { [MASTER_KEY_VARIABLE]: _key, ...env } = process.env;
  return env;
}
