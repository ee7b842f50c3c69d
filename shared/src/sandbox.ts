/**
 * The permissions of HTML pages made by agents, shared by the daemon, the web interface and the desktop shell. The
 * sandbox is set twice, as an attribute of the frame and in the policy header, and browsers allow only what both
 * permit.
 */

/**
 * The public CDN from which sealed pages may load scripts. Its libraries are curated, so nobody can upload their own
 * code.
 */
export const SEALED_SCRIPT_HOST = 'cdnjs.cloudflare.com';

/**
 * The sandbox of ordinary pages. `allow-same-origin` and `allow-top-navigation` are missing, so a page can access
 * neither the app nor its cookies.
 */
export const ARTIFACT_SANDBOX =
  'allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads';

/**
 * The sandbox of pages with a person's data. Popups and downloads are forbidden too, because they open addresses that
 * could contain that data.
 */
export const SEALED_SANDBOX = 'allow-scripts allow-forms allow-modals';

const ARTIFACT_CSP_DIRECTIVES: readonly string[] = [
  "default-src 'none'",
  "script-src 'unsafe-inline' 'unsafe-eval' https: blob:",
  "style-src 'unsafe-inline' https:",
  'img-src data: blob: https:',
  'font-src data: https:',
  'media-src data: blob: https:',
  "connect-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
];

export const SEALED_CSP_DIRECTIVES: readonly string[] = [
  "default-src 'none'",
  `script-src 'unsafe-inline' 'unsafe-eval' blob: https://${SEALED_SCRIPT_HOST}/ajax/libs/`,
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'font-src data:',
  'media-src data: blob:',
  "connect-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
];

/** The `content-security-policy` header of pages made by agents. */
export const ARTIFACT_CSP_HEADER = [`sandbox ${ARTIFACT_SANDBOX}`, ...ARTIFACT_CSP_DIRECTIVES].join('; ');

/** The `content-security-policy` header of pages that show data of a person's connected apps. */
export const SEALED_CSP_HEADER = [`sandbox ${SEALED_SANDBOX}`, ...SEALED_CSP_DIRECTIVES].join('; ');

/**
 * The headers of the app's own page. No other page may embed it in a frame, and a sealed page inside it can't navigate
 * to another site.
 */
export const APP_SHELL_HEADERS = {
  'x-frame-options': 'DENY',
  'content-security-policy': "frame-ancestors 'none'; frame-src 'self' blob:",
} as const;

/** The headers of a file that have to be kept when it is sent over the relay. */
export const FILE_SECURITY_HEADERS = [
  'content-security-policy',
  'x-dns-prefetch-control',
  'x-content-type-options',
] as const;

/** The flags of a frame that shows agent HTML. */
export function sandboxFor(sealed: boolean): string {
  return sealed ? SEALED_SANDBOX : ARTIFACT_SANDBOX;
}

/** Request headers as Node provides them, with names in lower case. */
export type RequestHeaders = Readonly<Record<string, string | string[] | undefined>>;

export interface FrameRefusal {
  status: number;
  headers: Record<string, string>;
  body: string;
}

const FRAME_DESTINATIONS: ReadonlySet<unknown> = new Set(['iframe', 'frame', 'embed', 'object']);

/**
 * The paths that a sandboxed page must not open in a frame: JSON interface, raw files, computer view and OAuth
 * redirects.
 */
const SANDBOX_FRAME_PATHS = ['/api/', '/file/', '/computer/', '/oauth/'] as const;

/**
 * Whether the request comes from a frame that a sandboxed page has navigated. The app itself only embeds pages of its
 * own origin, so no other frame loads across sites.
 */
function sandboxFrameRequest(headers: RequestHeaders): boolean {
  return FRAME_DESTINATIONS.has(headers['sec-fetch-dest']) && headers['sec-fetch-site'] === 'cross-site';
}

/**
 * Returns the refusal for a frame that a sandboxed page has navigated to a forbidden path, or null if the request is
 * allowed.
 */
export function refuseSandboxFrame(headers: RequestHeaders, path: string): FrameRefusal | null {
  if (!sandboxFrameRequest(headers)) return null;
  if (!SANDBOX_FRAME_PATHS.some((prefix) => path.startsWith(prefix))) return null;
  return {
    status: 403,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      'content-security-policy': "default-src 'none'",
      'x-content-type-options': 'nosniff',
    },
    body: '<!doctype html><meta charset="utf-8"><title>Gesperrt</title>',
  };
}
