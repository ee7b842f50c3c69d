import type { Card } from '@norv/shared/records/cards';
import type { Device, PushSettings } from '@norv/shared/records/devices';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { testEngine } from '#engine/testing.ts';
import { startExpo } from '../../../../../test/fakes/services/expo.ts';
import { type PushConfig, PushService } from './index.ts';

const HOUR = 3_600_000;
const NOON = new Date('2026-05-04T12:00:00+02:00');

/** The push service on an engine, with a stand-in for Expo. Nothing is sent before `push.idle()`. */
export async function pushScene(config: PushConfig = {}) {
  const expo = await startExpo();
  const { engine } = testEngine();
  const { store, devices } = engine;
  const push = new PushService(engine, {
    url: expo.url,
    batchMs: HOUR,
    badgeMs: HOUR,
    now: () => NOON,
    ...config,
  });
  engine.push = push;
  onTestFinished(() => {
    push.stop();
    expo.close();
  });
  const { agent: ada, chat } = testAgent(store, { name: 'Ada' });
  let phones = 0;
  return {
    engine,
    store,
    push,
    expo,
    ada,
    /** The owner's chat with Ada. */
    chat,
    phone(userId = OWNER_ID, settings: Partial<PushSettings> = {}): { device: Device; token: string } {
      phones += 1;
      const { device, token } = pairPhone(engine, userId, phones);
      return { device: devices.update(device.id, { push: settings }), token };
    },
    /** Stores and announces a message, by default of Ada in the owner's chat. */
    post(values: Partial<Parameters<typeof store.addMessage>[0]> = {}): Message {
      const message = store.addMessage({ chatId: chat.id, author: 'agent', agentId: ada.id, ...values });
      engine.emitMessage(message, true);
      return message;
    },
    /** Stores and announces a change of a message. */
    change(messageId: string, values: Parameters<typeof store.updateMessage>[1]): Message {
      const message = store.updateMessage(messageId, values);
      if (!message) throw new Error('The message is missing');
      engine.emit({ type: 'message.updated', message });
      return message;
    },
    /** The notifications since the last call, as a lock screen shows them. */
    async shown(): Promise<string[]> {
      await push.idle();
      const lines = expo.notifications().map(({ title, body }) => `${title} | ${body}`);
      expo.requests.length = 0;
      return lines;
    },
  };
}

/** Pairs a phone that gets all notifications outside the usual quiet hours. */
export function pairPhone(
  { devices }: Engine,
  userId = OWNER_ID,
  phone = 1,
): { device: Device; token: string } {
  const token = `ExponentPushToken[phone-number-${phone}]`;
  const { secret } = devices.generatePairingCode(userId);
  const wish = { secret, code: null, name: `Handy ${phone}`, platform: 'ios', pubkey: null };
  const paired = devices.pair({ ...wish, pushToken: token });
  if (!('device' in paired)) throw new Error('The phone has to wait');
  return { device: paired.device, token };
}

export function approval(title: string, values: Partial<Card> = {}): Card {
  return {
    type: 'approval',
    approvalId: 'apr_1',
    taskId: null,
    effect: 'communicate',
    title,
    tool: 'send_mail',
    input: {},
    preview: { kind: 'text', text: '' },
    reason: '',
    status: 'open',
    ...values,
  } as Card;
}
