import { HttpError } from '#base/http-error.ts';

/** Refuses what was ordered from a service that isn't built yet. `what` is its German name in the plural. */
export function missing(what: string): never {
  throw new HttpError(503, `${what} gibt es in diesem norvd noch nicht.`);
}

/** Refuses to find what can't exist as long as its service doesn't. */
export function notFound(message: string): never {
  throw new HttpError(404, message);
}
