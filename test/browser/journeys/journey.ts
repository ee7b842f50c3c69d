import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { StartOptions, TestDaemon } from '../../daemon/start.ts';
import { blankPage, type PageOptions, startWithPage } from '../support/page.ts';
import { chosenSetups, contextFor, enlargeText, type PageSetup, type SetupName } from './page-setups.ts';
import { TestPerson } from './test-person.ts';

/** The environment of a newly installed daemon. Other tests turn these services off. */
const NEW_INSTALLATION = { NORV_COMPUTER: '', NORV_NOSTR: '', NORV_PUSH: '', NORV_HEARTBEAT: '' };

/** Console errors of Chromium while the daemon doesn't run. */
const UNREACHABLE_DAEMON = [
  /^(Failed to load resource|WebSocket connection).*net::ERR_(CONNECTION_|EMPTY_RESPONSE|SOCKET_NOT_CONNECTED)/,
  /^Failed to load resource: net::ERR_(CONTENT_LENGTH_MISMATCH|INCOMPLETE_CHUNKED_ENCODING)/,
  /^WebSocket connection .* closed before receiving a handshake response/,
];

/**
 * A test that uses the whole product as a person does. Besides its own checks it fails on every answer from 500 up,
 * every error in a page's console and every warning or error of the daemon.
 *
 * The test runs in its `usual` setup. To run it in all of them:
 * `ROAD_LOOKS=all ROAD_PICTURES=/tmp/pictures npx vitest run test/browser/journeys`
 */
export function journey(name: string, usual: SetupName, steps: (journey: Journey) => Promise<void>): void {
  for (const setup of chosenSetups(usual)) {
    test(`${name} (${setup.name})`, async () => {
      const journey = new Journey(name, setup);
      try {
        await steps(journey);
      } finally {
        // Report the faults also after a failure, because they are often its cause.
        expect.soft(journey.faults()).toEqual([]);
      }
      await journey.end();
    });
  }
}

export class Journey {
  readonly setup: PageSetup;
  readonly #name: string;
  readonly #daemons: TestDaemon[] = [];
  readonly #pages: Page[] = [];
  readonly #faults: string[] = [];
  readonly #expected: RegExp[] = [];
  #options: StartOptions = {};
  #pictures = 0;

  constructor(name: string, setup: PageSetup) {
    this.#name = name;
    this.setup = setup;
  }

  /** The daemon that was started last. */
  get daemon(): TestDaemon {
    const daemon = this.#daemons.at(-1);
    if (!daemon) throw new Error('The journey has not been started');
    return daemon;
  }

  /** Starts a daemon as a new person gets it who has no agent command line. */
  async start(options: StartOptions = {}): Promise<TestDaemon> {
    const NORV_ROOT = inject('installationWithWarnings');
    this.#options = { ...options, env: { ...NEW_INSTALLATION, NORV_ROOT, ...options.env } };
    this.#daemons.push(await startWithPage(this.#options));
    return this.daemon;
  }

  /** Ends the daemon while pages are open. */
  async stop(signal: NodeJS.Signals): Promise<void> {
    this.#expected.push(...UNREACHABLE_DAEMON);
    await this.daemon.kill(signal);
  }

  /** Starts the daemon again after `stop`, at the same address and with the same data folder. */
  async startAgain(env: Record<string, string> = {}): Promise<TestDaemon> {
    const { url, dataDir } = this.daemon;
    const NORV_PORT = new URL(url).port;
    return this.start({ ...this.#options, dataDir, env: { ...this.#options.env, ...env, NORV_PORT } });
  }

  /** Opens the page, a path in it or another server's address as a person with their own browser. */
  async open(path = '/', options: PageOptions = {}): Promise<TestPerson> {
    const page = await blankPage({ ...contextFor(this.setup), ...options });
    this.#pages.push(page);
    if (this.setup.largeText) await enlargeText(page);
    page.on('response', (response) => {
      const line = `status of ${response.status()} (${response.url()})`;
      if (response.status() >= 500 && !this.#isExpected(line)) this.#faults.push(line);
    });
    page.on('console', (message) => {
      const line = `${message.text()} (${message.location().url})`;
      if (message.type() === 'error' && !this.#isExpected(line)) this.#faults.push(`console: ${line}`);
    });
    await page.goto(URL.canParse(path) ? path : this.daemon.url + path);
    return new TestPerson(page, this.setup, (screen) => {
      const number = String(++this.#pictures).padStart(2, '0');
      return `${fileName(this.#name)}/${this.setup.name}-${number}-${fileName(screen)}`;
    });
  }

  /**
   * Ignores matching lines from now on, because the test causes them on purpose. A line of the console ends with its
   * address in brackets: `/status of 404 .*\/api\/chats\/cht_1\/messages/`.
   */
  expectFailure(line: RegExp): void {
    this.#expected.push(line);
  }

  faults(): string[] {
    // A log entry includes the indented lines of its stack.
    const entries = this.#daemons.flatMap((daemon) => daemon.complaints().split(/\n(?![\s}])/));
    const complaints = entries.filter((entry) => entry.trim() && !this.#isExpected(entry));
    return [...this.#faults, ...complaints.map((entry) => `daemon: ${entry}`)];
  }

  /** Closes the pages and ends the daemon, so that they don't slow down the next test. */
  async end(): Promise<void> {
    for (const page of this.#pages) await page.close();
    await this.#daemons.at(-1)?.kill();
  }

  #isExpected(line: string): boolean {
    return this.#expected.some((pattern) => pattern.test(line));
  }
}

function fileName(words: string): string {
  return words.replace(/[^\p{L}\d]+/gu, '-').slice(0, 40);
}
