/**
 * The addresses and ids that belong to whoever publishes Norvd. All values under `norvd.example` are placeholders:
 * replace them here before a release.
 */

/** PLACEHOLDER. The public page about the product, which OAuth providers may link on their consent page. */
export const PRODUCT_URL = 'https://norvd.example';

/** PLACEHOLDER. The client id of a GitHub OAuth app with the device flow on and token expiry off. */
export const GITHUB_OAUTH_CLIENT_ID = 'github-client-id.norvd.example';

/** Whether a value is still one of this file's placeholders, which must not be used as if it were real. */
export function isPlaceholder(value: string): boolean {
  return value.includes('norvd.example');
}
