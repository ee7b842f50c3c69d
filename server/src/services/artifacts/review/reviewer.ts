/**
 * Runs reviews in one shared browser, which starts with the first review and closes after some idle time. This code
 * runs in the review process (`review-worker.ts`).
 */

import { setTimeout as sleep } from 'node:timers/promises';
import { errorLine } from '@norv/shared/errors';
import type { Browser, BrowserContext } from 'playwright-core';
import { Slots } from '#base/child-run/slots.ts';
import { systemResolver } from '#base/net-guard/lookup.ts';
import { compose } from './compose.ts';
import { BROWSER_CHANNELS, type LaunchBrowser, LaunchFailure, systemBrowser } from './launch.ts';
import { FETCH_TIMEOUT_MS, REVIEW_BUDGET_BYTES, type ReviewNet } from './net.ts';
import { pass } from './pass.ts';
import {
  type PageReview,
  type PageReviewer,
  REVIEW_IDLE_MS,
  REVIEW_PASSES,
  REVIEW_TIMEOUT_MS,
} from './types.ts';

/** The longest time that closing the contexts may delay the end of a session. */
const CLOSE_MS = 2000;
const IMAGE_PASSES = ['1280-light', '390-dark'];

export interface ReviewerOptions {
  /** The browser to start instead of an installed one, unless this is empty. */
  executablePath?: string;
  channels?: readonly string[];
  idleMs?: number;
  /** The limit for one review, including the wait for a slot and the start of the browser. */
  timeoutMs?: number;
  maxConcurrent?: number;
  fetchTimeoutMs?: number;
  launch?: LaunchBrowser;
}

/** Registers a context that is being created, so that it is closed when the session ends. */
export type TrackContext = (pending: Promise<BrowserContext>) => Promise<BrowserContext>;

type SessionWork<T> = (browser: Browser, track: TrackContext, signal: AbortSignal) => Promise<T>;

export class BrowserReviewer implements PageReviewer {
  readonly #launch: LaunchBrowser;
  readonly #idleMs: number;
  readonly #timeoutMs: number;
  readonly #fetchTimeoutMs: number;
  readonly #slots: Slots;
  /** The browser, which may still be starting. */
  #browser: Promise<Browser> | null = null;
  /** The number of running and waiting sessions. */
  #active = 0;
  #idle: NodeJS.Timeout | undefined;

  constructor(options: ReviewerOptions = {}) {
    this.#launch =
      options.launch ?? systemBrowser(options.executablePath, options.channels ?? BROWSER_CHANNELS);
    this.#idleMs = options.idleMs ?? REVIEW_IDLE_MS;
    this.#timeoutMs = options.timeoutMs ?? REVIEW_TIMEOUT_MS;
    this.#fetchTimeoutMs = options.fetchTimeoutMs ?? FETCH_TIMEOUT_MS;
    this.#slots = new Slots(options.maxConcurrent ?? 2);
  }

  review(html: string): Promise<PageReview> {
    return this.session(this.#timeoutMs, async (browser, track, signal) => {
      const net: ReviewNet = {
        resolver: systemResolver,
        dns: new Map(),
        budget: REVIEW_BUDGET_BYTES,
        cache: new Map(),
        signal,
        fetchTimeoutMs: this.#fetchTimeoutMs,
      };
      const passes = await Promise.all(REVIEW_PASSES.map((spec) => pass(browser, track, html, spec, net)));
      const shots = passes.filter((result) => IMAGE_PASSES.includes(result.pass.slug));
      return { passes, image: await compose(browser, track, shots) };
    });
  }

  /** Closes the browser. Running reviews fail, and the next one starts a new browser. Never rejects. */
  async close(): Promise<void> {
    clearTimeout(this.#idle);
    const browser = this.#browser;
    this.#browser = null;
    await browser?.then((started) => started.close()).catch(() => {});
  }

  /** Waits for a slot, runs `work` within the time limit, and then closes all its contexts in any case. */
  async session<T>(timeoutMs: number, work: SessionWork<T>): Promise<T> {
    const deadline = performance.now() + timeoutMs;
    this.#active++;
    clearTimeout(this.#idle);
    try {
      const hasSlot = this.#slots.tryTake() || (await this.#slots.wait(timeoutMs)) === 'taken';
      if (!hasSlot) throw new Error('beschäftigt');
      try {
        return await this.#withinLimit(timeoutMs, deadline, work);
      } finally {
        this.#slots.release();
      }
    } finally {
      this.#active--;
      if (this.#active === 0 && this.#browser) {
        this.#idle = setTimeout(() => void this.close(), this.#idleMs).unref();
      }
    }
  }

  async #withinLimit<T>(timeoutMs: number, deadline: number, work: SessionWork<T>): Promise<T> {
    const end = new AbortController();
    const contexts: BrowserContext[] = [];
    const track: TrackContext = async (pending) => {
      const context = await pending;
      if (end.signal.aborted) {
        await closeQuietly(context);
        throw new Error('abgebrochen');
      }
      contexts.push(context);
      return context;
    };
    const running = this.#open().then((browser) => {
      if (end.signal.aborted) throw new Error('abgebrochen');
      return work(browser, track, end.signal);
    });
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<never>((_resolve, reject) => {
      const overdue = () => reject(new Error(`Zeitlimit ${Math.round(timeoutMs / 1000)} s überschritten`));
      timer = setTimeout(overdue, deadline - performance.now());
    });
    try {
      // `Promise.race` also handles a later rejection of the abandoned work.
      return await Promise.race([running, limit]);
    } finally {
      end.abort();
      clearTimeout(timer);
      await Promise.race([Promise.all(contexts.map(closeQuietly)), sleep(CLOSE_MS, null, { ref: false })]);
    }
  }

  async #open(): Promise<Browser> {
    const starting = this.#browser ?? this.#start();
    try {
      return await starting;
    } catch (error) {
      throw new LaunchFailure(errorLine(error));
    }
  }

  /**
   * Starts the browser. Sessions that arrive meanwhile share it. After a failed start or the browser's end, the next
   * call starts again.
   */
  #start(): Promise<Browser> {
    const starting = this.#launch();
    const forget = () => {
      if (this.#browser === starting) this.#browser = null;
    };
    this.#browser = starting;
    starting.then((browser) => browser.on('disconnected', forget), forget);
    return starting;
  }
}

async function closeQuietly(context: BrowserContext): Promise<void> {
  await context.close().catch(() => {});
}
