import { INSTRUCTIONS_MAX } from '@norv/shared/limits';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { HEADER_MAX } from '#base/files/front-matter.ts';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { agentFiles, writeAgentFile, writeNorvFile } from '#services/config/editing.ts';
import { commitDiff, configHistory, resetToCommit } from '#services/config/history.ts';
import { otherEditors } from '#services/people/authors.ts';
import { ownerOnly } from '../access/index.ts';
import { CHECKED_LATER, text, textOrNull } from '../body.ts';
import type { Route } from '../router.ts';

const AGENT_FILES = ['AGENT.md', 'MEMORY.md'] as const;
const SHARED_FILES = ['NORV.md', 'MEMORY.md'] as const;

const FILE_LIMITS = {
  'AGENT.md': HEADER_MAX + INSTRUCTIONS_MAX,
  'PROJECT.md': HEADER_MAX + INSTRUCTIONS_MAX,
  'NORV.md': INSTRUCTIONS_MAX,
  'MEMORY.md': CHECKED_LATER,
};

/** The files with the agents' instructions and memories, and their history. */
export function register(route: Route, engine: Engine): void {
  registerAgentFiles(route, engine);
  registerSharedFiles(route, engine);
}

function registerAgentFiles(route: Route, engine: Engine): void {
  const { store, config } = engine;

  route('GET', '/api/agents/:id/files', ({ params, user }) => agentFiles(config, params.id, user));

  route('PUT', '/api/agents/:id/files/:file', ({ params, body, user }) => {
    const file = knownFile(AGENT_FILES, params.file);
    if (file === 'MEMORY.md') {
      agentOwnerOnly(engine, params.id, user);
      assertUnchanged(body, config.memory('agent', store.agent(params.id)));
    }
    const { agent, commit } = writeAgentFile(config, params.id, file, givenText(body, file), 'human', {
      person: user,
    });
    return { agent: store.agentFor(agent, user), commit };
  });

  route('GET', '/api/agents/:id/history', ({ params }) => configHistory(config, params.id));

  route('GET', '/api/agents/:id/history/:hash', ({ params }) => commitDiff(config, params.id, params.hash));

  route('GET', '/api/agents/:id/other-editors', ({ params, user }) => otherEditors(store, params.id, user));

  route('POST', '/api/agents/:id/reset', ({ params, body, user }) => {
    agentOwnerOnly(engine, params.id, user);
    return resetToCommit(config, params.id, text(body, 'hash'));
  });
}

/** The files that apply to all agents. Only the owner can change them and read their history. */
function registerSharedFiles(route: Route, engine: Engine): void {
  const { config } = engine;

  route('PUT', '/api/norv/files/:file', ({ params, body, user }) => {
    const file = knownFile(SHARED_FILES, params.file);
    ownerOnly(user);
    if (file === 'MEMORY.md') assertUnchanged(body, config.memory('norv', null));
    return { commit: writeNorvFile(config, file, givenText(body, file), 'human') };
  });

  route('GET', '/api/norv/history', ({ user }) => {
    ownerOnly(user);
    return configHistory(config, null);
  });

  route('GET', '/api/norv/history/:hash', ({ params, user }) => {
    ownerOnly(user);
    return commitDiff(config, null, params.hash);
  });

  route('POST', '/api/norv/reset', ({ body, user }) => {
    ownerOnly(user);
    return resetToCommit(config, null, text(body, 'hash'));
  });
}

/** Throws unless the person may change the agent's memory: the owner, or the person of a private agent. */
function agentOwnerOnly({ store }: Pick<Engine, 'store'>, agentId: string, user: string): void {
  const agent = store.agent(agentId);
  if (!agent || agentOwner(agent) !== user) ownerOnly(user);
}

/**
 * Throws a 412 error if a memory file has changed since the client read it, for example through a card. `read` in the
 * body is the text that the client has edited. The client then repeats its edit on the new text.
 */
export function assertUnchanged(body: unknown, stored: string): void {
  const read = textOrNull(body, 'read', CHECKED_LATER);
  if (read !== null && read !== stored) {
    throw new HttpError(412, 'Das Gedächtnis wurde inzwischen geändert — versuch es noch einmal.');
  }
}

/** Returns the file that the path names. Throws if it is not one of the known files. */
export function knownFile<File extends string>(known: readonly File[], name: string): File {
  const file = known.find((one) => one === name);
  if (!file) throw new HttpError(404, 'Unbekannte Datei');
  return file;
}

/** The new text of a file, which may be empty. Throws if it is missing. */
export function givenText(body: unknown, file: keyof typeof FILE_LIMITS): string {
  const given = textOrNull(body, 'text', FILE_LIMITS[file]);
  if (given === null) throw new HttpError(400, 'text fehlt');
  return given;
}
