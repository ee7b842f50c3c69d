/**
 * The visual review of pages that agents save. Each page is rendered in a real browser, wide and narrow, light and
 * dark. The agent gets the findings and one picture.
 *
 * This happens in a child process (`child.ts`), because the browser driver loads everything that a page writes to its
 * console into memory, so a hostile page can crash the process. The child starts with the first review and ends some
 * time after the last one. In the child, one browser serves all reviews (`reviewer.ts`). A review renders the page in
 * four passes (`pass.ts`) and answers every request of the page itself (`net.ts`).
 *
 * Keep in mind:
 * - The browser's driver runs in a child process, because a single console message of a hostile page can end the
 *   process that reads it, so never load `playwright-core` in the daemon.
 * - The switches in `launch.ts` keep the browser itself from the network, since some requests never reach `net.ts`.
 * - Whatever a page returns is limited in the child before it reaches the daemon (`readMeasurement`).
 */

import { ReviewChild } from './child.ts';
import { LaunchFailure, NO_BROWSER } from './launch.ts';
import { type PageReview, type PageReviewer, REVIEW_IDLE_MS } from './types.ts';

/** The daemon's side of the review. The constructor starts no process. */
export class ReviewProcess implements PageReviewer {
  readonly #executablePath: string;
  readonly #loggedFailures = new Set<string>();
  #child: ReviewChild | null = null;
  #activeCount = 0;
  #idle: NodeJS.Timeout | undefined;

  /** `executablePath` is used instead of an installed Chrome or Edge, unless it is empty. */
  constructor(executablePath = '') {
    this.#executablePath = executablePath;
  }

  async review(html: string): Promise<PageReview> {
    clearTimeout(this.#idle);
    if (!this.#child?.takesReviews) this.#child = new ReviewChild(this.#executablePath);
    const child = this.#child;
    this.#activeCount++;
    try {
      return await child.review(html);
    } catch (error) {
      if (error instanceof LaunchFailure) this.#logOnce(error.message);
      // Use a new child for the next review. This one may still be busy with data from the page.
      else child.retire();
      throw error;
    } finally {
      this.#activeCount--;
      if (this.#activeCount === 0) this.#idle = setTimeout(() => this.close(), REVIEW_IDLE_MS).unref();
    }
  }

  /** Ends the child with its browser. Running reviews fail, and the next one starts a new child. */
  close(): void {
    clearTimeout(this.#idle);
    this.#child?.stop();
    this.#child = null;
  }

  #logOnce(failure: string): void {
    if (this.#loggedFailures.has(failure)) return;
    this.#loggedFailures.add(failure);
    console.log(
      failure === NO_BROWSER
        ? '[norvd] Sehprüfung: kein Browser (Chrome oder Edge) gefunden — Artefakte werden ohne Sehprüfung gespeichert. Eigener Browser: NORV_CHROMIUM_PATH'
        : `[norvd] Sehprüfung: Browser startet nicht — ${failure}. Artefakte werden ohne Sehprüfung gespeichert.`,
    );
  }
}
