import type { Page, Request } from 'playwright-core';

/** A request that is held back until the test releases it. */
export interface HeldRequest {
  /** Resolves when the page has sent the request. */
  arrived: Promise<void>;
  release(): void;
}

/** Keeps the page's next request to a matching address from the daemon. */
export async function holdRequest(page: Page, address: RegExp): Promise<HeldRequest> {
  const { held, arrive, released } = newHold();
  await page.route(
    address,
    async (route) => {
      arrive();
      await released;
      await route.continue();
    },
    { times: 1 },
  );
  return held;
}

/** Lets the daemon answer the page's next request to a matching address, and keeps the answer from the page. */
export async function holdAnswer(page: Page, address: RegExp): Promise<HeldRequest> {
  const { held, arrive, released } = newHold();
  await page.route(
    address,
    async (route) => {
      const response = await route.fetch();
      arrive();
      await released;
      await route.fulfill({ response });
    },
    { times: 1 },
  );
  return held;
}

/** Records the page's requests to matching addresses from now on. */
export function recordRequests(page: Page, address: RegExp): Request[] {
  const requests: Request[] = [];
  page.on('request', (request) => {
    if (address.test(request.url())) requests.push(request);
  });
  return requests;
}

function newHold() {
  let arrive = () => {};
  let release = () => {};
  const arrived = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { held: { arrived, release } satisfies HeldRequest, arrive, released };
}
