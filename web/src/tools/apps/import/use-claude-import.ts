/*
 * Holds the state of an import from Claude Desktop, from reading the configuration to the result
 * for each server. The effect loads the entries through the desktop bridge and the API, then ticks
 * those that are ready and new. `run` goes through the ticked entries in order, creates and checks
 * a connection for each, and publishes every result as soon as it is known. Afterwards it clears
 * the ticks and sets `created`, which tells the views that a run has ended.
 */
import { errorText } from '@norv/shared/errors';
import type { ClaudeMcpConfig } from '@norv/shared/installation/desktop-bridge';
import type { McpImportEntry } from '@norv/shared/records/apps';
import { counted } from '@norv/shared/text';
import { useEffect, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { bridgeErrorText } from '../../../client/desktop.ts';
import { desktopBridge } from '../../../client/desktop-bridge.ts';
import { importEntryState } from './entries.ts';

/**
 * `ok` is false also when the connection was created but its check failed.
 */
export interface ImportResult {
  ok: boolean;
  text: string;
}

export interface ClaudeImport {
  config: ClaudeMcpConfig | null;
  /** Null until the entries have loaded. */
  entries: readonly McpImportEntry[] | null;
  ticked: ReadonlySet<string>;
  toggle: (key: string) => void;
  results: ReadonlyMap<string, ImportResult>;
  /** The ids of the connections created by the last import. Null before the first. */
  created: readonly string[] | null;
  isRunning: boolean;
  error: string | null;
  /** Imports the selected servers one after the other. */
  run: () => Promise<{ created: string[]; failures: number }>;
  retry: () => void;
}

/**
 * Imports the servers of the desktop assistant. Their configuration is read from the Mac when `isActive` first
 * becomes true.
 */
export function useClaudeImport(isActive: boolean): ClaudeImport {
  const [config, setConfig] = useState<ClaudeMcpConfig | null>(null);
  const [entries, setEntries] = useState<readonly McpImportEntry[] | null>(null);
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [results, setResults] = useState<ReadonlyMap<string, ImportResult>>(new Map());
  const [created, setCreated] = useState<readonly string[] | null>(null);
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [attempt, setAttempt] = useState(0);
  // Turns false once entries are there, so becoming active again doesn't reload them. After a
  // failure `entries` stays null and this value doesn't change, which is why `attempt` is needed
  // to start the effect again.
  const isWanted = isActive && entries === null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads the same again
  useEffect(() => {
    if (!isWanted) return;
    // Cleanup clears this flag, so an answer from a superseded load can't overwrite newer state.
    let isCurrent = true;
    setError(null);
    loadEntries((found) => {
      if (isCurrent) setConfig(found);
    }).then(
      (found) => {
        if (!isCurrent) return;
        setEntries(found);
        const wanted = found.filter((entry) => importEntryState(entry) === 'ready' && !entry.exists);
        setTicked(new Set(wanted.map(({ key }) => key)));
      },
      (failure: unknown) => {
        if (isCurrent) setError(bridgeErrorText(failure));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isWanted, attempt]);

  async function run(): Promise<{ created: string[]; failures: number }> {
    setRunning(true);
    const ids: string[] = [];
    const outcomes = new Map<string, ImportResult>();
    for (const entry of entries ?? []) {
      if (!ticked.has(entry.key) || importEntryState(entry) !== 'ready') continue;
      // One server at a time: the next starts only after this one has been created and checked.
      // takeOver turns failed requests into results, so one failure doesn't stop the rest.
      outcomes.set(entry.key, await takeOver(entry, (id) => ids.push(id)));
      // A fresh copy each time, because React ignores a state update with the same Map object.
      setResults(new Map(outcomes));
    }
    setRunning(false);
    setTicked(new Set());
    setCreated(ids);
    // The two values can overlap. If one server works, one is created but fails its check and one
    // can't be created, `created` has two ids and `failures` is 2.
    return { created: ids, failures: [...outcomes.values()].filter(({ ok }) => !ok).length };
  }

  return {
    config,
    entries,
    ticked,
    toggle: (key) => setTicked((before) => toggled(before, key)),
    results,
    created,
    isRunning,
    error,
    run,
    retry: () => setAttempt((number) => number + 1),
  };
}

async function loadEntries(onConfig: (config: ClaudeMcpConfig) => void): Promise<McpImportEntry[]> {
  const config = await desktopBridge()?.claudeMcpConfig?.();
  if (!config) throw new Error('„Aus Claude“ geht nur in der Norvd-App, wenn Norvd auf diesem Mac läuft.');
  // Reported before the error check, so the path is known even if reading the file failed.
  onConfig(config);
  if (config.error) throw new Error(config.error);
  if (config.text === null) return [];
  return (await api.claudeConnections(config.text, config.resolved)).entries;
}

async function takeOver(
  { template }: McpImportEntry,
  onCreated: (connectionId: string) => void,
): Promise<ImportResult> {
  if (!template?.command) return { ok: false, text: 'Nicht übernehmbar.' };
  const { command, args, env } = template.command;
  try {
    const { id } = await api.connect({
      name: template.name,
      command: {
        command,
        args,
        env: env.map(({ name, value, secret, required }) => ({
          name,
          value,
          secretId: null,
          secret,
          required,
        })),
      },
    });
    // Reported before the check, so the connection counts as created even if the check fails or
    // throws.
    onCreated(id);
    const { connection } = await api.checkConnection(id);
    if (connection.health === 'ok') {
      return { ok: true, text: `Übernommen — ${counted(connection.toolCount, 'Werkzeug', 'Werkzeuge')}` };
    }
    // Drops one final full stop, since the sentence below adds its own: "Timeout." becomes
    // "Timeout".
    const reason = (connection.healthMessage ?? connection.health).replace(/\.$/, '');
    return {
      ok: false,
      text: `Übernommen, aber der Test ist fehlgeschlagen: ${reason}. Im Detail erneut testen.`,
    };
  } catch (error) {
    return { ok: false, text: errorText(error) };
  }
}

/**
 * Returns a copy and leaves the given set alone, so React sees a change. `delete` returns false
 * for a key that wasn't there, and only then is it added.
 */
function toggled(keys: ReadonlySet<string>, key: string): Set<string> {
  const next = new Set(keys);
  if (!next.delete(key)) next.add(key);
  return next;
}
