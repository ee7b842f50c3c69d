/**
 * The addresses and ids of the publisher of Norvd. All values under `norvd.example` are placeholders: replace them here
 * before a release.
 */

/** PLACEHOLDER. The public page about the product, which OAuth providers may link on their consent page. */
export const PRODUCT_URL = 'https://norvd.example';

/** PLACEHOLDER. The documentation, without a trailing slash. Each help code has a page below `/help/`. */
export const DOCS_URL = 'https://docs.norvd.example';

/** Explains how to update a server. */
export const UPDATE_GUIDE_URL = `${DOCS_URL}/guides/updating`;

/** Where the desktop app can be downloaded by hand. */
export const DOWNLOAD_URL = `${PRODUCT_URL}/download`;

/** PLACEHOLDER. The server that publishes releases, without a trailing slash. */
export const RELEASES_URL = 'https://releases.norvd.example';

/**
 * The public minisign key for the signatures of releases: the second line of `minisign.pub`. While it is empty,
 * signatures are not checked.
 */
export const RELEASE_KEY = '';

/** PLACEHOLDER. The registry and namespace of the container images `norvd`, `norv-computer` and `norv-relay`. */
export const IMAGE_REGISTRY = 'registry.norvd.example/norvd';

/** PLACEHOLDER. A service that answers a GET request with the caller's public IPv4 address as plain text. */
export const PUBLIC_ADDRESS_URL = 'https://address.norvd.example';

/** PLACEHOLDER. The client id of a GitHub OAuth app with the device flow on and token expiry off. */
export const GITHUB_OAUTH_CLIENT_ID = 'github-client-id.norvd.example';

/** PLACEHOLDER. The archive of the German speech model that confirms the wake word, at its publisher. */
export const MODEL_URL = 'https://models.norvd.example/vosk/models/vosk-model-small-de-0.15.zip';

/**
 * PLACEHOLDER. The SHA-256 of that archive, in lowercase hexadecimal. While it is missing, the model is not downloaded,
 * and the wake word works without it.
 */
export const MODEL_SHA256 = 'sha256.norvd.example';

/** Whether a value is still one of this file's placeholders, which must not be used as if it were real. */
export function isPlaceholder(value: string): boolean {
  return value.includes('norvd.example');
}
