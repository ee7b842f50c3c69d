import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '@norv/shared/errors';
import type { HarnessSignIn } from '@norv/shared/harness';
import type { RuntimeProcess } from '#runtime/adapter.ts';
import { deviceLogin, plainText } from './device-login.ts';
import { waitForExit } from './one-time.ts';

const DEADLINE_MS = 15 * 60_000;
const OUTPUT_KEPT = 8_000;
const STEP_MS = 250;
const STEPS = 40;

/** One device login: the command line shows a code and waits until the owner has confirmed it in the browser. */
export class SignIn {
  #status: HarnessSignIn['status'] = 'running';
  #message: string | null = 'startet…';
  #url: string | null = null;
  #code: string | null = null;
  #output = '';
  #process: RuntimeProcess | null = null;
  /** Resolves when the sign-in is over, with false if the command line could not be started. */
  readonly ended: Promise<boolean>;

  /** `name` is that of the harness, and `start` starts its command line. */
  constructor(name: string, start: () => Promise<RuntimeProcess>) {
    this.ended = this.#run(name, start);
  }

  get state(): HarnessSignIn {
    return { url: this.#url, code: this.#code, status: this.#status, message: this.#message };
  }

  get running(): boolean {
    return this.#status === 'running';
  }

  /** Ends the command line, so that the code can no longer be confirmed. */
  cancel(): void {
    if (!this.running) return;
    this.#end('error', 'Abgebrochen.');
    this.#process?.cancel();
  }

  /** Waits for link and code, at most ten seconds. Clients that ask for the status later get them then. */
  async firstAnswer(): Promise<void> {
    let seen = '';
    for (let step = 0; step < STEPS && this.running; step++) {
      // The output arrives in pieces, so link and code are complete only when it has not changed for one step.
      if (this.#url && this.#code && this.#output === seen) return;
      seen = this.#output;
      await Promise.race([sleep(STEP_MS), this.ended]);
    }
  }

  async #run(name: string, start: () => Promise<RuntimeProcess>): Promise<boolean> {
    let deadline: NodeJS.Timeout | undefined;
    let overdue = false;
    try {
      const process = await start();
      this.#process = process;
      const end = waitForExit(process);
      for (const stream of [process.stdout, process.stderr]) {
        const plain = plainText();
        stream.setEncoding('utf8').on('data', (chunk: string) => this.#read(plain(chunk)));
      }
      deadline = setTimeout(() => {
        overdue = true;
        process.cancel();
      }, DEADLINE_MS).unref();
      // The sign-in was cancelled while the container was starting.
      if (!this.running) process.cancel();

      const code = await end;
      if (code === 0 && !overdue) this.#end('done', `${name} ist angemeldet.`);
      else
        this.#end(
          'error',
          this.#lastLines() || `Anmeldung abgebrochen${code === null ? '' : ` (Code ${code})`}.`,
        );
      return true;
    } catch (error) {
      this.#end('error', `Konnte nicht starten: ${errorText(error)}`);
      return false;
    } finally {
      clearTimeout(deadline);
    }
  }

  #read(text: string): void {
    this.#output = (this.#output + text).slice(-OUTPUT_KEPT);
    const { url, code } = deviceLogin(this.#output);
    this.#url = url ?? this.#url;
    this.#code = code ?? this.#code;
    if (this.running && (this.#url || this.#code)) this.#message = null;
  }

  /** The last two lines that the command line printed. */
  #lastLines(): string {
    const lines = this.#output.split('\n').map((line) => line.trim());
    return lines.filter(Boolean).slice(-2).join(' ');
  }

  #end(status: 'done' | 'error', message: string): void {
    if (!this.running) return;
    this.#status = status;
    this.#message = message;
  }
}
