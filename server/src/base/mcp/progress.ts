import type { ServerResponse } from 'node:http';

/** When a tool call that takes long tells the harness that it still runs. */
export interface ProgressSetting {
  afterMs: number;
  everyMs: number;
  message?: string;
}

/** For tools that wait for people: the Claude CLI gives up a call after five minutes without a sign of life. */
export const WAITS_FOR_PEOPLE: ProgressSetting = {
  afterMs: 10_000,
  everyMs: 30_000,
  message: 'wartet auf deinen Menschen (Freigabe oder Pause)',
};

/** The answer to one tool call, which becomes a stream of events once the call takes long. */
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

  /** The reply has to be the last event. */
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
