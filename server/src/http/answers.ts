import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';

/** No page may show an answer in a frame. */
export const NO_FRAMING = {
  'x-frame-options': 'DENY',
  'content-security-policy': "frame-ancestors 'none'",
};

/** Without a value the body is empty. */
export function json(response: ServerResponse, status: number, data: unknown): void {
  const body = JSON.stringify(data) ?? '';
  response.writeHead(status, jsonHeaders(Buffer.byteLength(body)));
  response.end(body);
}

export function jsonHeaders(bytes: number): OutgoingHttpHeaders {
  return {
    'content-type': 'application/json; charset=utf-8',
    'content-length': bytes,
    'cache-control': 'no-store',
    ...NO_FRAMING,
  };
}

/** What a person reads about a failure. */
export function failureText(error: unknown): string {
  return (error instanceof Error && error.message) || 'Fehler';
}

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Text as it may stand in a page and its attributes. */
export function esc(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => ENTITIES[sign] ?? sign);
}
