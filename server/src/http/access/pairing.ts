import type { Answer } from '@norv/shared/api/index';
import { loopbackAllowed } from '#base/mode.ts';
import { json } from '../answers.ts';
import { asText, field, readJson, SHORTENED, textOrNull } from '../body.ts';
import type { Exchange, HttpContext } from '../context.ts';
import { answerError } from '../failures.ts';
import { foreignOrigin, forwarded, isLoopback, localHost } from '../request.ts';
import { setDeviceCookie } from './device-cookie.ts';

/** Pairs a device that presents the secret or the code of an invitation. */
export async function pair(exchange: Exchange, { engine }: HttpContext): Promise<void> {
  const { request, response } = exchange;
  // Refuse pages of other origins, including a page whose own host name points to 127.0.0.1. They could otherwise use
  // up the attempts after which a code is locked.
  const rebound = loopbackAllowed() && isLoopback(request) && !forwarded(request) && !localHost(request);
  if (rebound || foreignOrigin(request)) return json(response, 403, { error: 'Fremder Ursprung' });

  const send = (status: number, answer: Answer<'POST /api/devices/pair'>) => json(response, status, answer);
  try {
    const body = await readJson(request);
    const browser = field(body, 'platform') === 'web';
    const paired = engine.devices.pair({
      secret: textOrNull(body, 'secret'),
      code: textOrNull(body, 'code'),
      name: asText(field(body, 'deviceName') ?? (browser ? 'Browser' : 'Handy')),
      platform: asText(field(body, 'platform') ?? 'unknown'),
      pubkey: textOrNull(body, 'pubkey'),
      pushToken: textOrNull(body, 'pushToken', SHORTENED),
    });
    if ('waiting' in paired) return send(202, paired);
    const { device, token } = paired;
    if (!browser) return send(200, { device, token });
    // A browser gets its token only as a cookie that scripts can't read.
    setDeviceCookie(request, response, token);
    send(200, { device });
  } catch (error) {
    answerError(exchange, error);
  }
}
