/**
 * Runs one heavy computation in a fresh child process, so that an endless loop or a full heap ends only that child.
 *
 * This file is the daemon's side. A child's entry imports `serve.ts` instead. The order of events:
 *
 * 1. The child loads, starts its watchdog and sends `{ ready: true }` on the message channel.
 * 2. The daemon sends the input and closes the channel.
 * 3. The child writes one frame to the answer pipe (`frame.ts`) and exits.
 *
 * The answer never uses the message channel, because Node deserialises its messages before anybody can bound them.
 *
 * Every run ends in exactly one `ChildEnd`, and its child is killed then. A child also ends when the daemon dies. The
 * runner itself has no limit: each caller takes one of its own `Slots` for a child. It also checks the shape of each
 * answer with `plainObject` and `flatWithin` before using it.
 *
 * Keep in mind:
 * - An answer may hold only plain objects, lists, byte arrays and primitive values (`payload-cost.ts`).
 * - `services/office/index.ts` is an example of a caller.
 * - A new kind of child needs an entry named `*worker.ts` that calls `serveChild`, a row of `ANSWER_MAX`, a row of
 *   `CHILD_ENTRIES` in both `tools/build-daemon.mjs` and `start/listening.ts`, and a step in `start/shutdown.ts`.
 * - An entry imports nothing that leads to the engine or the store.
 * - From source a child needs seconds to load, so tests of limits and queues pass `test/fakes/child.mjs` as the option
 *   `child`.
 */

export type { ChildEnd } from './classify.ts';
export { childEntry, missingChildEntries } from './entries.ts';
export type { ChildRun, ChildTarget } from './run.ts';
export { childCount, runChild, stopChildren } from './run.ts';
export { flatWithin, plainObject } from './shape.ts';
export { runOnSlot, Slots } from './slots.ts';
