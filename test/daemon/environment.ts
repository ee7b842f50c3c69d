/** The only variables that a test's processes inherit from the person who runs the tests. */
const INHERITED_VARIABLES = ['PATH', 'TMPDIR', 'LANG', 'LC_ALL', 'TZ'];

/** Port 4 is unassigned and needs root to open. Unlike ports 1 and 9, `fetch` does not block it before connecting. */
export const CLOSED_HOST = '127.0.0.1:4';

/**
 * Every variable that names an outside service, pointed at a closed port. A test that needs the service sets the
 * variable to its stand-in.
 */
export const CLOSED_ADDRESSES = {
  ANTHROPIC_BASE_URL: `http://${CLOSED_HOST}`,
  NORV_LLM_UPSTREAM: `http://${CLOSED_HOST}`,
  NORV_MCP_REGISTRY: `http://${CLOSED_HOST}`,
  NORV_SKILLS_SH: `http://${CLOSED_HOST}`,
  NORV_GOOGLE_API_BASE: `http://${CLOSED_HOST}`,
  NORV_GITHUB_DEVICE_URL: `http://${CLOSED_HOST}`,
  NORV_GITHUB_TOKEN_URL: `http://${CLOSED_HOST}`,
  NORV_GITHUB_USER_URL: `http://${CLOSED_HOST}`,
  NORV_OPENAI_URL: `http://${CLOSED_HOST}`,
  NORV_PUSH_URL: `http://${CLOSED_HOST}/--/api/v2/push/send`,
  NORV_RELAY_URL: `ws://${CLOSED_HOST}`,
  NORV_RENDEZVOUS_RELAYS: `ws://${CLOSED_HOST}`,
  NORV_RELEASES: `http://${CLOSED_HOST}`,
  NORV_OLLAMA_URL: `http://${CLOSED_HOST}`,
  OPENAI_BASE_URL: `http://${CLOSED_HOST}`,
  // The owner's import of skills clones whatever address it is given.
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: `url.http://${CLOSED_HOST}/.insteadOf`,
  GIT_CONFIG_VALUE_0: 'https://',
};

/**
 * The base environment of a test daemon, and of any other program that must not get the keys, logins or settings of
 * the person who runs the tests. `home` is a folder that the test owns.
 */
export function isolatedEnv(home: string): Record<string, string> {
  // `false` replaces Tailscale, because the person's own Tailscale would give the daemon real addresses.
  const env: Record<string, string> = { ...CLOSED_ADDRESSES, NORV_TAILSCALE_BIN: 'false', HOME: home };
  for (const name of INHERITED_VARIABLES) {
    const value = process.env[name];
    if (value !== undefined) env[name] = value;
  }
  return env;
}
