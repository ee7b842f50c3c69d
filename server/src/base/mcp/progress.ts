import type { ServerResponse } from 'node:http';

/** When a long tool call sends progress notifications to the harness. */
export interface ProgressSetting {
  afterMs: number;
  everyMs: number;
  message?: string;
}

/** For tools that wait for people. The Claude CLI aborts a call after five minutes without a notification. */
export const WAITS_FOR_PEOPLE: ProgressSetting = {
  afterMs: 10_000,
  everyMs: 30_000,
  message: 'wartet auf deinen Menschen (Freigabe oder Pause)',
};

/** The answer to a tool call. It becomes an event stream with progress notifications if the call takes long. */
export class ProgressStream {
  readonly #response: ServerResponse;
  readonly #token: string | number;
  readonly #setting: ProgressSetting;
  #timer: NodeJS.Timeout;
  #count = 0;

  constructor(response: ServerResponse, token: string | number, setting: ProgressSetting) {
    this.#response = response;
    this.#token = token;
    this.#setting = setting;
    this.#timer = setTimeout(() => this.#tick(), setting.afterMs);
  }

  /** Whether the event stream has begun. If so, the reply must be sent as its last event. */
  get begun(): boolean {
    return this.#count > 0;
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #tick(): void {
    if (this.#response.destroyed) return;
    if (this.#count === 0) {
      this.#response.writeHead(200, {
        'content-type': 'text/event-stream',
        'cache-control': 'no-cache',
        connection: 'keep-alive',
      });
    }
    this.#count += 1;
    const { message } = this.#setting;
    const params = { progressToken: this.#token, progress: this.#count, ...(message && { message }) };
    this.#response.write(event(JSON.stringify({ jsonrpc: '2.0', method: 'notifications/progress', params })));
    this.#timer = setTimeout(() => this.#tick(), this.#setting.everyMs);
  }
}

export function event(json: string): string {
  return `event: message\ndata: ${json}\n\n`;
}
