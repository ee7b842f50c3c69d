import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';

/** Headers that prevent other pages from showing the answer in a frame. */
export const NO_FRAMING = {
  'x-frame-options': 'DENY',
  'content-security-policy': "frame-ancestors 'none'",
};

/** Sends data as JSON. The body is empty if `data` is undefined. */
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

/** The message about a failure for people. */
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

/** Escapes a text for use in HTML and in attribute values. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => ENTITIES[sign] ?? sign);
}
