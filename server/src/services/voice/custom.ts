/** Speech providers that the owner adds: a server with OpenAI's interface, or a request template. */

import type { CustomProvider } from '@norv/shared/api/voices';
import { LOCAL_SPEECH_SERVER } from '@norv/shared/team/voice';
import * as z from 'zod';
import { HttpError } from '#base/http-error.ts';
import { parseUrl } from '#base/url.ts';

const INPUT_MAX = 100_000;

const name = z.string('Text').regex(/^[a-z0-9-]{2,32}$/, '2–32 Zeichen, a–z, 0–9 und -');
const price = z.number('Zahl').min(0, 'nicht negativ').max(10, 'höchstens 10').optional();
const rate = z.number('Zahl').int('ganze Zahl');

const FORMAT = z.discriminatedUnion(
  'kind',
  [
    z.object({
      kind: z.literal('pcm'),
      rate: rate.min(8000, 'mindestens 8000').max(48_000, 'höchstens 48000'),
    }),
    z.object({ kind: z.literal('wav') }),
    z.object({ kind: z.literal('auto'), rate: rate.optional() }),
  ],
  'pcm, wav oder auto',
);

/** The error message for an unknown field. Other problems get the message of their field. */
const strict = {
  error: (issue: { code: string; keys?: string[] }) =>
    issue.code === 'unrecognized_keys' ? `unbekanntes Feld „${issue.keys?.[0]}“` : undefined,
};

const CUSTOM_PROVIDER = z.discriminatedUnion(
  'kind',
  [
    z.strictObject(
      {
        kind: z.literal('openai-compatible'),
        name,
        baseUrl: z.string('Text').trim().refine(isWebAddress, `URL, z. B. ${LOCAL_SPEECH_SERVER}`),
        model: z.string('Text').trim().min(1, 'darf nicht leer sein'),
        format: z.enum(['pcm', 'wav', 'mp3'], 'pcm, wav oder mp3'),
        pricePer1kChars: price,
      },
      strict,
    ),
    z.strictObject(
      {
        kind: z.literal('template'),
        name,
        url: z.string('Text').trim().min(8, 'mindestens 8 Zeichen'),
        method: z.enum(['POST', 'PUT'], 'POST oder PUT').optional(),
        header: z.record(z.string(), z.string('Text'), 'Namen mit Texten'),
        body: z.string('Text').min(2, 'mindestens 2 Zeichen'),
        format: FORMAT,
        pricePer1kChars: price,
      },
      strict,
    ),
  ],
  'openai-compatible oder template',
);

/** The provider's id in all other places. */
export function customId({ kind, name }: Pick<CustomProvider, 'kind' | 'name'>): string {
  return `${kind}:${name}`;
}

/** Validates a provider that a client sent. Throws `HttpError` 400 for the first problem. */
export function readCustomProvider(raw: unknown): CustomProvider {
  if ((JSON.stringify(raw)?.length ?? 0) > INPUT_MAX) throw refusal('Eingabe', 'zu lang');
  const result = CUSTOM_PROVIDER.safeParse(raw);
  if (result.success) return result.data;
  const [problem] = result.error.issues;
  throw refusal(problem?.path.join('.') || 'Eingabe', problem?.message ?? 'ungültig');
}

/** The stored providers. Entries that cannot be read are left out. */
export function readStoredProviders(stored: unknown): CustomProvider[] {
  if (!Array.isArray(stored)) return [];
  return stored.flatMap((entry) => CUSTOM_PROVIDER.safeParse(entry).data ?? []);
}

function refusal(field: string, problem: string): HttpError {
  return new HttpError(400, `Eigener Anbieter: ${field} — ${problem}`);
}

/** Whether the text is an HTTP address without a login, which `fetch` would refuse. */
function isWebAddress(text: string): boolean {
  const url = parseUrl(text);
  return url !== null && /^https?:$/.test(url.protocol) && url.username === '' && url.password === '';
}
