/** Function calls in both directions over the IPC channel between a test and its sandbox. */

import type { EventEmitter } from 'node:events';
import { errorText } from '@norv/shared/errors';

type Handlers = Record<string, (argument: never) => unknown>;

/** Calls a handler of the other side. Arguments and results travel as JSON. */
export type Call<Remote extends Handlers> = <Name extends keyof Remote & string>(
  name: Name,
  argument: Parameters<Remote[Name]>[0],
) => Promise<Awaited<ReturnType<Remote[Name]>>>;

type Envelope = { id: number; name: string; argument: never } | { id: number; result: never; error?: string };

/** Serves `handlers` on the channel. Pending calls reject when the channel closes. */
export function connect<Remote extends Handlers>(
  channel: EventEmitter & { connected: boolean; send?(message: object): unknown },
  handlers: Handlers,
): Call<Remote> {
  const pending = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  const send = (message: object) => channel.connected && channel.send?.(message);
  let lastId = 0;

  channel.on('message', async (message: Envelope) => {
    const { id } = message;
    if ('name' in message) {
      try {
        send({ id, result: await handlers[message.name]?.(message.argument) });
      } catch (error) {
        send({ id, error: errorText(error) });
      }
      return;
    }
    if (message.error === undefined) pending.get(id)?.resolve(message.result);
    else pending.get(id)?.reject(new Error(message.error));
    pending.delete(id);
  });
  channel.on('disconnect', () => {
    for (const { reject } of pending.values()) reject(new Error('The sandbox has ended'));
  });

  return (name, argument) =>
    new Promise((resolve, reject) => {
      lastId += 1;
      pending.set(lastId, { resolve, reject });
      send({ id: lastId, name, argument });
    });
}
