/** The variable with the vault's master key. */
export const MASTER_KEY_VARIABLE = 'NORV_SECRETS_MASTER_KEY';

/**
 * The environment that every process started by the daemon begins with: the daemon's own without the master
 * key, with which an agent's shell could open the whole vault. Always pass it, since a process without an `env`
 * of its own inherits everything.
 */
export function childEnv(): NodeJS.ProcessEnv {
  const { [MASTER_KEY_VARIABLE]: _key, ...env } = process.env;
  return env;
}
