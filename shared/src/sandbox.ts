/**
 * What HTML made by agents may do, in one place for the daemon, the web interface and the desktop shell. The
 * sandbox applies twice, as attribute of the frame and in the policy header, and browsers take what both allow.
 */

/** The public library CDN that sealed pages may load scripts from: curated, nobody can upload to it. */
export const SEALED_SCRIPT_HOST = 'cdnjs.cloudflare.com';

/** No `allow-same-origin` and no `allow-top-navigation`: the page reaches neither the app nor its cookies. */
export const ARTIFACT_SANDBOX =
  'allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads';

/** For pages that hold a person's data: popups and downloads open addresses, which could carry it out. */
export const SEALED_SANDBOX = 'allow-scripts allow-forms allow-modals';

export const ARTIFACT_CSP_DIRECTIVES: readonly string[] = [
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

/** The `content-security-policy` of agent HTML. */
export const ARTIFACT_CSP_HEADER = [`sandbox ${ARTIFACT_SANDBOX}`, ...ARTIFACT_CSP_DIRECTIVES].join('; ');

/** The `content-security-policy` of pages that are fed from a person's connected apps. */
export const SEALED_CSP_HEADER = [`sandbox ${SEALED_SANDBOX}`, ...SEALED_CSP_DIRECTIVES].join('; ');

/** For the app's own page: nobody frames it, and a sealed page in it can't navigate itself elsewhere. */
export const APP_SHELL_HEADERS = {
  'x-frame-options': 'DENY',
  'content-security-policy': "frame-ancestors 'none'; frame-src 'self' blob:",
} as const;

/** The headers of a file that have to travel with it over the relay. */
export const FILE_SECURITY_HEADERS = [
  'content-security-policy',
  'x-dns-prefetch-control',
  'x-content-type-options',
] as const;

/** The flags of a frame that shows agent HTML. */
export function sandboxFor(sealed: boolean): string {
  return sealed ? SEALED_SANDBOX : ARTIFACT_SANDBOX;
}

/** Request headers as Node has them: names in lower case. */
export type RequestHeaders = Readonly<Record<string, string | string[] | undefined>>;

export interface FrameRefusal {
  status: number;
  headers: Record<string, string>;
  body: string;
}

const FRAME_DESTINATIONS: ReadonlySet<unknown> = new Set(['iframe', 'frame', 'embed', 'object']);

/** Agent HTML and the JSON interface, raw files, the computer view and the return of sign-ins. */
export const SANDBOX_FRAME_PATHS = ['/api/', '/file/', '/computer/', '/oauth/'] as const;

/**
 * Whether a page in an opaque sandbox navigated a frame here. The app frames only pages of its own origin, so
 * nobody else loads a frame across sites.
 */
export function sandboxFrameRequest(headers: RequestHeaders): boolean {
  return FRAME_DESTINATIONS.has(headers['sec-fetch-dest']) && headers['sec-fetch-site'] === 'cross-site';
}

/** The answer to a frame that a sandboxed page sent where it has no business; null when the request goes on. */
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
