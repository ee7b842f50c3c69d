/*
 * Reads and rewrites the files that define agents, and the instructions and memory shared by all.
 * Replacing a whole file starts with a sync, then checks the text, writes it and ends in
 * `commitChange`, which updates the database from the files. Voices are patched instead:
 * `voiceChange` works out the complete new text without writing, and its callers write only if it
 * returns one. The functions that change files share this order of check, write, commit, so
 * refused input does not reach the disk.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import { MEMORY_FILE_MAX } from '@norv/shared/team/memory-sections';
import { isOwner } from '@norv/shared/team/people';
import { Slices } from '#base/async/slices.ts';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { assertUtf8, readText, unixLines, withLineEnd, writeText } from '#db/text-files.ts';
import { assertNotOwner } from '#services/people/names.ts';
import { parseAgentMd, patchHeader } from './agent-file.ts';
import { COMPUTER_USE_FIELDS, type VoiceConfig } from './agent-schema.ts';
import { commitChange } from './commits.ts';
import { assertPersonMay } from './fields.ts';
import type { Configuration } from './index.ts';
import {
  agentMd,
  type ChangeOptions,
  mustAgent,
  mustAgentMd,
  mustParseAgentMd,
  rename,
} from './lifecycle.ts';
import { assertMemoryFits, readMemory, watchFacts } from './memory-files.ts';
import { seesSharedMemory } from './prompt-context.ts';
import { configFrom } from './sync.ts';

/** Returns an agent's files, limited to what this person may see. */
export function agentFiles(config: Configuration, agentId: string, userId: string): AgentFiles {
  // Somebody who may not see the shared memory gets an empty string for it, not an error.
  const agent = mustAgent(config, agentId);
  return {
    agentId,
    path: config.agentFolder(agent),
    agentMd: readText(agentMd(config, agent)),
    memory: readMemory(config, { scope: 'agent', agent }),
    norvMd: readText(join(config.root, 'NORV.md')),
    norvMemory: seesSharedMemory(config, userId) ? readMemory(config, { scope: 'norv', agent }) : '',
    personMemory: readMemory(config, { scope: 'person', agent, userId }),
    git: config.git !== null,
  };
}

/** Replaces one of an agent's files. This can also repair a broken file, unless that is not valid UTF-8. */
export function writeAgentFile(
  config: Configuration,
  agentId: string,
  file: 'AGENT.md' | 'MEMORY.md',
  text: string,
  author: string,
  options: ChangeOptions,
): { agent: Agent; commit: string | null } {
  // Commit edits by other programs first, because the new text may overwrite them.
  config.sync();
  // Read after the sync, which may have changed the record. The object keeps the name and slug
  // from before this edit, and the path and commit message below rely on that.
  const agent = mustAgent(config, agentId);
  assertUtf8(join(config.agentFolder(agent), file));
  // Set up while the old text is still on disk. The returned function runs after the commit, and
  // only for MEMORY.md.
  const reportChanges = watchFacts(config, { scope: 'agent', agent });
  if (file === 'AGENT.md') writeAgentMd(config, agent, unixLines(text), options);
  else writeMemory(config, agent, unixLines(text));
  const commit = commitChange(config, author, `${agent.name}: ${file} bearbeitet`, agentId);
  if (file === 'MEMORY.md') reportChanges();
  // Read again, because a new name in AGENT.md changes the name and slug.
  return { agent: mustAgent(config, agentId), commit };
}

/**
 * Replaces one of the shared files. `commitChange` gets no agent id here, so it tells the clients
 * to reload the shared memory instead of announcing an agent.
 */
export function writeNorvFile(
  config: Configuration,
  file: 'NORV.md' | 'MEMORY.md',
  text: string,
  author: string,
  { keepsFacts = false } = {},
): string | null {
  const normalized = unixLines(text);
  // Stands before the sync, so a text that is too long causes no other work. NORV.md has no limit
  // here.
  if (file === 'MEMORY.md' && normalized.length > MEMORY_FILE_MAX)
    throw new HttpError(400, 'Gedächtnis zu lang.');
  config.sync();
  assertUtf8(join(config.root, file));
  const reportChanges = watchFacts(config, { scope: 'norv', agent: null });
  writeText(join(config.root, file), normalized.endsWith('\n') ? normalized : `${normalized}\n`);
  const message =
    file === 'NORV.md' ? 'Anweisungen für alle bearbeitet' : 'Gemeinsames Gedächtnis bearbeitet';
  const commit = commitChange(config, author, message);
  if (file === 'MEMORY.md') reportChanges({ keepsFacts });
  return commit;
}

/** Parses only a file that has changed, because choosing a voice calls this for every agent. */
export function readAgentVoice(config: Configuration, agentId: string): VoiceConfig | null {
  const raw = readText(agentMd(config, mustAgent(config, agentId)));
  // The cache compares the whole text, so an edit by any program is noticed without clearing an
  // entry.
  const known = config.voices.get(agentId);
  if (known?.raw === raw) return known.voice;
  const file = parseAgentMd(raw);
  // A broken file and a header without a voice both give null, which is also cached until the text
  // changes.
  const voice = (file.ok && file.header.voice) || null;
  config.voices.set(agentId, { raw, voice });
  return voice;
}

/**
 * Unchecked values, which are validated when the patched file is parsed. A missing key keeps the
 * stored setting, while a key with undefined, null or an empty string removes it.
 */
export type VoicePatch = Unchecked<VoiceConfig>;

/**
 * Applies the patch to the file's present text, so edits by other programs stay in it without a
 * sync beforehand.
 */
export function setAgentVoice(
  config: Configuration,
  agentId: string,
  patch: VoicePatch,
  author: string,
): { commit: string | null } {
  const change = voiceChange(config, agentId, patch);
  // If nothing differs, there is no write, no commit and no audit entry.
  if (!change) return { commit: null };
  writeText(change.path, change.text);
  return { commit: commitChange(config, author, `${change.name}: Stimme geändert`, agentId) };
}

/**
 * Pauses between files, because each write blocks the event loop until the disk has the data. All files are read before
 * the first is written, so an unreadable one changes none of the others.
 */
export async function setVoices(
  config: Configuration,
  patches: ReadonlyMap<string, VoicePatch>,
  author: string,
): Promise<{ commit: string | null }> {
  const { engine } = config;
  const slices = new Slices();
  const changes: { agentId: string; name: string; path: string; before: string; text: string }[] = [];
  for (const [agentId, patch] of patches) {
    const change = voiceChange(config, agentId, patch);
    if (change) changes.push(change);
    await slices.pause();
  }
  const written: typeof changes = [];
  for (const change of changes) {
    const { agentId, path, before, text } = change;
    // Somebody may have edited the file or archived the agent during a pause.
    const isUnchanged = readText(path) === before;
    // If the file was edited, the patch is applied again to its new text, so that the edit
    // survives. An archived agent gets null and is skipped, as its file must not be written again
    // at the old path.
    const current = isUnchanged || engine.store.archived(agentId) !== null ? null : patches.get(agentId);
    const latest = current && voiceChange(config, agentId, current);
    // Nothing is awaited between reading the file and writing it, so no other code in this process
    // can change it in between. If the edit already set the same voice, `latest` is null and
    // nothing is written.
    if (isUnchanged || latest) {
      writeText(path, latest ? latest.text : text);
      written.push(change);
    }
    await slices.pause();
  }
  if (written.length === 0) return { commit: null };

  // Names at most four agents: with six written, the message has four names and " …".
  const names = written.slice(0, 4).map(({ name }) => name);
  const more = written.length > names.length ? ' …' : '';
  const commit = commitChange(config, author, `Stimmen geändert: ${names.join(', ')}${more}`);
  // Emit no chat events: chats do not show voices, and many agents and people would make thousands of them.
  for (const { agentId } of written) {
    // Read after the commit's sync, so the event carries the current record.
    const agent = engine.store.agent(agentId);
    if (agent) engine.emit({ type: 'agent.updated', agent });
  }
  return { commit };
}

/** Returns the agent's file with the new voice settings; null if nothing differs. */
function voiceChange(config: Configuration, agentId: string, patch: VoicePatch) {
  const agent = mustAgent(config, agentId);
  const file = mustAgentMd(config, agent);
  // With openai and alloy stored, the patch `{ provider: 'eleven', voice: '', tempo: 1.1 }` leaves
  // eleven and 1.1, plus any stored `wish`.
  const merged = Object.entries({ ...file.header.voice, ...patch }).filter(
    ([, value]) => value !== undefined && value !== null && value !== '',
  );
  const text = patchHeader(file.raw, { voice: Object.fromEntries(merged) });
  // Parsing the result checks the new values, so a tempo of 3 throws here, before any write. It
  // also lets the next line compare settings instead of text, so mere formatting does not count as
  // a change.
  const next = mustParseAgentMd(text);
  if (isDeepStrictEqual(next.header.voice ?? {}, file.header.voice ?? {})) return null;
  return { agentId, name: agent.name, path: agentMd(config, agent), before: file.raw, text };
}

function writeAgentMd(config: Configuration, agent: Agent, text: string, { person }: ChangeOptions): void {
  const { header, body } = mustParseAgentMd(text);
  // A missing id is accepted and filled in below. A different one is refused, because the id ties
  // the folder to its agent.
  if (header.id !== undefined && header.id !== agent.id) {
    throw new HttpError(400, 'Die id im Kopf darf nicht geändert werden.');
  }
  // Without a person, or for the owner, these checks are skipped.
  if (person && !isOwner(person)) {
    const next = configFrom(config, agent.slug, header, body, agent);
    // Compared separately from the other fields, because only here the order of a list is ignored.
    if (COMPUTER_USE_FIELDS.some((field) => !isDeepStrictEqual(sorted(next[field]), sorted(agent[field])))) {
      throw new HttpError(
        403,
        'Mein Rechner in der AGENT.md gilt für den Rechner des Besitzers — deine eigenen Werte stellst du im Profil unter „Mein Rechner“ ein.',
      );
    }
    // Covers the other fields one by one. The visibility is not passed, so it counts as unchanged.
    assertPersonMay(person, agent, next);
  }
  if (header.name !== agent.name) assertNotOwner(config.engine.store, header.name, agent.id);
  // The text with the added id is parsed once more, so that only a readable header is written.
  const withId = header.id ? text : mustParseAgentMd(patchHeader(text, { id: agent.id })).raw;
  writeText(agentMd(config, agent), withLineEnd(withId));
  // Has to follow the write, which still uses the path with the old slug. A change from Ada to Eva
  // then moves `agents/ada` to `agents/eva`.
  if (header.name !== agent.name) rename(config, agent, header.name);
}

/**
 * The line end is added after the check, so a text of exactly 8000 characters passes although the
 * file then holds 8001.
 */
function writeMemory(config: Configuration, agent: Agent, text: string): void {
  assertMemoryFits(text);
  writeText(join(config.agentFolder(agent), 'MEMORY.md'), text.endsWith('\n') ? text : `${text}\n`);
}

/** Sorts lists, so that a changed order does not count as a difference. */
function sorted(value: unknown): unknown {
  // Copies the list first, because `sort` works in place and would reorder the agent's own list.
  return Array.isArray(value) ? [...value].sort() : value;
}
