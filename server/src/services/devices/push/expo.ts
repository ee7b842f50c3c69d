import { errorText } from '@norv/shared/errors';
import { fields, listOf } from '@norv/shared/json';
import { truncate } from '@norv/shared/text';
import { jsonAnswer, request, withoutKey } from '#base/http-client/requests.ts';
import type { PushData } from './entries.ts';

/** A message in the form of the Expo push service. */
export interface PushMessage {
  /** The device's push token. */
  to: string;
  title?: string;
  body?: string;
  sound?: 'default' | null;
  badge?: number;
  categoryId?: string;
  interruptionLevel?: 'active' | 'passive' | 'time-sensitive';
  channelId?: 'urgent' | 'default';
  priority?: 'high' | 'normal';
  data: PushData;
  _contentAvailable?: true;
}

/** Expo's answer for one message or receipt. */
export interface ExpoOutcome {
  ok: boolean;
  /** The id under which the receipt can be fetched later. */
  ticketId: string | null;
  /** Null if it went through. */
  hint: string | null;
  /** The app was removed or may no longer notify, so the token is of no more use. */
  isTokenDead: boolean;
  /** Expo was out of reach or overloaded, so the same message may get through later. */
  isTemporary: boolean;
}

/** Expo was out of reach or overloaded. */
export class ExpoUnavailable extends Error {}

const DEFAULT_URL = 'https://exp.host/--/api/v2/push/send';
const TIME_LIMIT_MS = 15_000;
const HINT_MAX = 300;

/** Expo's code for a phone that can no longer be notified. */
export const TOKEN_DEAD = 'DeviceNotRegistered';
/** Expo's code for a phone that gets too many notifications at the moment. */
const TOO_MANY = 'MessageRateExceeded';

const HINTS = new Map<unknown, string>([
  [
    TOKEN_DEAD,
    'Das Gerät ist nicht mehr für Mitteilungen angemeldet (App gelöscht oder Mitteilungen aus). Token entfernt.',
  ],
  [
    'InvalidCredentials',
    'Push-Zugangsdaten fehlen bei Expo — einmal `eas build` (bzw. `eas credentials`) für iOS laufen lassen.',
  ],
  ['MessageTooBig', 'Mitteilung zu groß.'],
  [TOO_MANY, 'Zu viele Mitteilungen an dieses Gerät — kurz warten.'],
]);

/** The requests to the Expo push service. Errors have a German message that holds neither access nor push tokens. */
export class ExpoClient {
  readonly #url: string;
  readonly #accessToken: string | null;

  constructor(url: string | null, accessToken: string | null) {
    this.#url = url || DEFAULT_URL;
    this.#accessToken = accessToken;
  }

  /** Sends at most 100 messages. The outcomes are in their order, and may be fewer. */
  async send(messages: readonly PushMessage[]): Promise<ExpoOutcome[]> {
    const { response, answer } = await this.#post(this.#url, messages);
    const { data, errors } = fields(answer);
    if (!response.ok || !Array.isArray(data)) {
      const [first] = listOf(errors);
      const { status } = response;
      const message = this.#clean(fields(first).message) ?? `Expo antwortet ${status}`;
      throw status === 429 || status >= 500 ? new ExpoUnavailable(message) : new Error(message);
    }
    return data.slice(0, messages.length).map((ticket) => this.#outcome(ticket));
  }

  /** The receipts that exist so far, by ticket id. */
  async receipts(ticketIds: readonly string[]): Promise<Map<string, ExpoOutcome>> {
    const url = this.#url.replace(/\/send$/, '/getReceipts');
    const { answer } = await this.#post(url, { ids: ticketIds });
    const receipts = Object.entries(fields(fields(answer).data));
    return new Map(receipts.map(([ticketId, receipt]) => [ticketId, this.#outcome(receipt)]));
  }

  async #post(url: string, body: unknown): Promise<{ response: Response; answer: unknown }> {
    try {
      const response = await request(url, {
        method: 'POST',
        headers: {
          'content-type': 'application/json',
          accept: 'application/json',
          'accept-encoding': 'gzip, deflate',
          ...(this.#accessToken && { authorization: `Bearer ${this.#accessToken}` }),
        },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(TIME_LIMIT_MS),
      });
      return { response, answer: await jsonAnswer(response) };
    } catch (error) {
      throw new ExpoUnavailable(`Expo nicht erreichbar: ${errorText(error)}`, { cause: error });
    }
  }

  #outcome(answer: unknown): ExpoOutcome {
    const { status, id, message, details } = fields(answer);
    const code = fields(details).error;
    const ok = status === 'ok';
    const hint =
      HINTS.get(code) ?? this.#clean(message) ?? this.#clean(code) ?? 'Unbekannter Fehler bei Expo';
    return {
      ok,
      ticketId: ok && typeof id === 'string' && id ? id : null,
      hint: ok ? null : hint,
      isTokenDead: !ok && code === TOKEN_DEAD,
      isTemporary: !ok && code === TOO_MANY,
    };
  }

  /**
   * Prepares a text from Expo for people and the log, by removing tokens. Expo's messages quote refused push tokens,
   * and anybody who has one can send notifications to that phone.
   */
  #clean(text: unknown): string | null {
    if (typeof text !== 'string' || !text.trim()) return null;
    const withoutTokens = withoutKey(text, this.#accessToken).replace(
      /PushToken\[[^\]]{0,200}\]/g,
      'PushToken[…]',
    );
    return truncate(withoutTokens, HINT_MAX);
  }
}
