/*
 * Builds the engine and turns storage and master key errors into a message and exit code 1. Other
 * errors go on to the caller.
 */
import { toStorageError } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import { Engine } from '#engine/index.ts';
import { ReviewProcess } from '#services/artifacts/review/index.ts';
import { MasterKeyError } from '#services/vault/material.ts';
import { exitUnusable } from './data.ts';
import type { Settings } from './env.ts';
import { createRuntime } from './runtime.ts';

/** Creates the engine. Ends the process if its folders can't be created or the vault can't be opened. */
export function createEngine(store: Store, settings: Settings, workspaceId: string): Engine {
  try {
    const config = { ...settings.engine, pageReviewer: new ReviewProcess(settings.chromiumPath) };
    return new Engine(store, createRuntime(settings), config, workspaceId);
  } catch (error) {
    // Storage errors come first. `exitUnusable` never returns, so the lines below see only other
    // errors.
    const failure = toStorageError(error);
    if (failure) exitUnusable(failure);
    if (!(error instanceof MasterKeyError)) throw error;
    console.error(`[norvd] ${error.message}`);
    // `process.exit` doesn't return, so the database is closed before it.
    store.db.close();
    process.exit(1);
  }
}
