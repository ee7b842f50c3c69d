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
 */
export type { ChildEnd } from './classify.ts';
export { childEntry, missingChildEntries } from './entries.ts';
export type { ChildLabel } from './frame.ts';
export type { ChildRun, ChildTarget, RunningChild } from './run.ts';
export { childCount, runChild, stopChildren } from './run.ts';
export { flatWithin, plainObject } from './shape.ts';
export { runOnSlot, Slots } from './slots.ts';
