import { fields } from '@norv/shared/json';
import { type ApprovalOptions, requestUntilApproved } from './approval.ts';
import { NostrError, refusal } from './client.ts';
import { RelayConnection } from './connection.ts';
import { codeKey, pairingKey, randomId } from './keys.ts';
import { isResponse, type NostrResponse, type Paired, type PairMessage } from './messages.ts';

export interface PairingOptions extends ApprovalOptions {
  /** The relay's WebSocket address. */
  relay: string;
  /** The daemon's public key. */
  norvd: string;
  /** The secret of an invitation link, or else a typed code. */
  secret?: string | null;
  code?: string | null;
  /** `pubkey` is the key with which the device will talk to the daemon from then on. */
  device: { name: string; platform: string; pushToken: string | null; pubkey: string };
  /** How long to wait for each answer. */
  timeoutMs?: number;
}

const ANSWER_MS = 15_000;
const REPEAT_MS = 5_000;

/**
 * Redeems an invitation over the relay and returns the device's token. Repeats an unanswered message, to which the
 * daemon gives the same answer. The daemon's refusals and a missing answer become a `NostrError`; a relay that can't be
 * reached fails with the connection's own error.
 */
export async function pairViaRelay(options: PairingOptions): Promise<Paired> {
  const { relay, norvd, secret, code, device, timeoutMs = ANSWER_MS } = options;
  if (!secret && !code) throw new NostrError(0, 'Geheimnis oder Code fehlt');
  const oneTimeKey = secret ? pairingKey(secret) : codeKey(code ?? '');
  const waiting = new Map<string, (answer: NostrResponse) => void>();
  const connection = new RelayConnection({
    url: relay,
    sk: oneTimeKey.secret,
    kinds: ['response'],
    authors: [norvd],
    reconnect: false,
    onMessage: (_kind, _sender, payload) => {
      if (isResponse(payload)) waiting.get(payload.id)?.(payload);
    },
  });

  async function ask(): Promise<NostrResponse> {
    const message: PairMessage = {
      id: randomId(),
      secret: secret || '',
      ...(code && { code }),
      deviceName: device.name,
      platform: device.platform,
      pushToken: device.pushToken,
      pubkey: device.pubkey,
    };
    let limit: NodeJS.Timeout | undefined;
    let repeat: NodeJS.Timeout | undefined;
    try {
      return await new Promise<NostrResponse>((resolve, reject) => {
        const send = () => {
          connection.send('pair', norvd, message).catch((error: unknown) => {
            // The next attempt renews a lost connection. Otherwise the relay has refused the message.
            if (connection.status === 'connected') reject(error);
          });
        };
        waiting.set(message.id, resolve);
        limit = setTimeout(() => reject(new NostrError(0, 'norvd antwortet nicht (Relay)')), timeoutMs);
        repeat = setInterval(send, REPEAT_MS);
        send();
      });
    } finally {
      clearTimeout(limit);
      clearInterval(repeat);
      waiting.delete(message.id);
    }
  }

  try {
    await connection.start();
    const answer = await requestUntilApproved(async () => {
      const reply = await ask();
      if (reply.status >= 400) throw refusal(reply, `Kopplung abgelehnt (${reply.status})`);
      return reply;
    }, options);
    return paired(answer);
  } finally {
    connection.stop();
  }
}

function paired({ body, status }: NostrResponse): Paired {
  if (isPaired(body)) return body;
  throw new NostrError(status, 'norvd antwortet unverständlich (Relay)', body);
}

function isPaired(body: unknown): body is Paired {
  const { token, device } = fields(body);
  return typeof token === 'string' && typeof fields(device).id === 'string';
}
