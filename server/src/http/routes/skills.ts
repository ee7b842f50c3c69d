/*
 * Connects the HTTP paths for the skill library, for skill imports and for the tools of an agent
 * to the services that do the work. A handler takes what it needs from the path, query or body,
 * passes the caller on where the service asks for one, and returns the result as the answer.
 * Nothing is stored between requests in these functions; the state lives in the engine that they
 * share. Both routes that change an agent's tools end with the same answer as the route that reads
 * them, so a client sees the new state without a second request.
 */
import { ACCESS_SCOPES, type AgentTools } from '@norv/shared/records/apps';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { withLoginChanges } from '#services/announce.ts';
import { agentConnections, setAgentConnection } from '#services/apps/gateway/enablements.ts';
import { syncAppRequests } from '#services/apps/requests/decide.ts';
import { agentSkills, assignAllowed, type Permission, setAgentSkill } from '#services/skills/assign.ts';
import {
  createSkill,
  deleteSkill,
  restoreSkill,
  saveSkill,
  setSkillShared,
  skillDetails,
  skillLibrary,
  skillVersion,
} from '#services/skills/library.ts';
import { installSkill, skillCatalog } from '#services/skills/sources/catalog.ts';
import { ownerOnly } from '../access/index.ts';
import { field, isTrue, picked, text, textList, textOrNull } from '../body.ts';
import type { Route } from '../router.ts';

/**
 * The limit comes to 10,485,760. It applies where the whole text of a new skill is read from the
 * body, and carries its own status and message for that case.
 */
const SKILL_FILE = { max: 10 * 1024 * 1024, status: 413, message: 'Skill ist zu groß (max. 10 MB).' };

/** The answers when a person may not give a skill to an agent. */
const REFUSALS: Record<Exclude<Permission, 'ok'>, [status: number, message: string]> = {
  hidden: [404, 'Skill nicht gefunden'],
  team: [403, 'Teamweite Skills ordnet der Besitzer zu.'],
  shell: [
    403,
    'Damit bekäme der Agent erstmals eine Shell in seinem Computer — das gibt vorerst nur der Besitzer frei.',
  ],
  private: [
    403,
    'Damit bekäme der Agent erstmals eine Shell in seinem Computer. Das gibt nur der Besitzer frei, und private Agenten sieht er nicht. Dafür müsstest du im Profil „Privat“ ausschalten, und das kannst du nicht zurücknehmen.',
  ],
};

/** The library of skills, and the skills of each agent. The router checks who may see and change a skill. */
export function register(route: Route, engine: Engine): void {
  // The fixed path /api/skills/search also fits the pattern /api/skills/:id. It is registered
  // first, so a router that takes the first match reaches the search and does not look for a skill
  // called "search".
  registerLibrary(route, engine);
  registerImports(route, engine);
  registerSkill(route, engine);
  registerAgentTools(route, engine);
}

function registerLibrary(route: Route, engine: Engine): void {
  const { skills, skillsSh } = engine;

  route('GET', '/api/skills', ({ user }) => ({
    library: skillLibrary(skills, user),
    catalog: skillCatalog(skills, user),
  }));

  route('POST', '/api/skills', ({ body, user }) =>
    createSkill(skills, { skillMd: text(body, 'skillMd', SKILL_FILE), ...picked(body, 'slug') }, user),
  );

  // A request without q searches for an empty text. The person's own library goes along with the
  // query, so the search can relate its finds to the skills that this person already has.
  route('GET', '/api/skills/search', ({ query, user }) =>
    skillsSh.search(query.get('q') ?? '', skillLibrary(skills, user)),
  );

  route('POST', '/api/skills/catalog/:slug', ({ params, user }) => installSkill(skills, params.slug, user));
}

function registerImports(route: Route, engine: Engine): void {
  const { skills } = engine;
  // A body without a list of paths counts as an empty selection, so both imports below get an
  // array and need no check for a missing value.
  const paths = (body: unknown) => textList(body, 'paths') ?? [];

  // These skills are in the home folder of the daemon's user.
  route('GET', '/api/skills/import/claude', ({ user }) => {
    ownerOnly(user);
    return skills.claudeFinds();
  });

  route('POST', '/api/skills/import/claude', ({ body, user }) => {
    ownerOnly(user);
    return skills.claudeImport(paths(body), user);
  });

  // The check takes the URL and an optional ref, while the import below takes only a token and the
  // chosen paths. The import request therefore does not name the repository again.
  route('POST', '/api/skills/import/git/check', ({ body, user }) =>
    skills.checkGit(text(body, 'url'), textOrNull(body, 'ref'), user),
  );

  route('POST', '/api/skills/import/git', ({ body, user }) =>
    skills.gitImport(text(body, 'token'), paths(body), user),
  );

  route('POST', '/api/skills/import/skills-sh', ({ body, user }) =>
    skills.skillsShImport(text(body, 'id'), user),
  );
}

function registerSkill(route: Route, engine: Engine): void {
  const { skills } = engine;

  route('GET', '/api/skills/:id', ({ params }) => skillDetails(skills, params.id));

  route('GET', '/api/skills/:id/versions/:vid', ({ params }) => skillVersion(skills, params.id, params.vid));

  // Only these four fields reach saveSkill. Anything else in the body is dropped here, so a new
  // field that can be saved must be added to this list.
  route('PUT', '/api/skills/:id', ({ params, body }) =>
    saveSkill(skills, params.id, picked(body, 'skillMd', 'files', 'note', 'revision')),
  );

  // Sharing needs the owner, which is stricter than saving the content: that handler has no check
  // of its own and relies on the router.
  route('PUT', '/api/skills/:id/shared', ({ params, body, user }) => {
    ownerOnly(user);
    return setSkillShared(skills, params.id, isTrue(body, 'shared'), user);
  });

  route('POST', '/api/skills/:id/restore', ({ params, body }) =>
    restoreSkill(skills, params.id, text(body, 'versionId')),
  );

  route('POST', '/api/skills/:id/check-update', ({ params }) => skills.checkUpdate(params.id));

  route('POST', '/api/skills/:id/update', ({ params }) => skills.update(params.id));

  route('DELETE', '/api/skills/:id', ({ params }) => {
    deleteSkill(skills, params.id);
    return { ok: true };
  });
}

function registerAgentTools(route: Route, engine: Engine): void {
  const { apps, skills } = engine;

  route('GET', '/api/agents/:id/tools', ({ params, user }) => agentTools(engine, params.id, user));

  // Both checks come before the change, so a person who may not manage the connection, or an
  // unknown agent, leaves everything as it was.
  route('PUT', '/api/agents/:id/apps/:vid', ({ params, body, user }) => {
    apps.mustManage(params.vid, user);
    mustExist(engine, params.id);
    // Only a value from ACCESS_SCOPES is taken over. A missing or unknown scope becomes null.
    const scope = ACCESS_SCOPES.find((known) => known === field(body, 'scope')) ?? null;
    withLoginChanges(engine, () => setAgentConnection(apps, params.id, params.vid, scope));
    // Runs after the new scope is set, so the requests for this connection are compared with the
    // new state and not with the old one.
    syncAppRequests(engine, params.vid);
    return agentTools(engine, params.id, user);
  });

  route('PUT', '/api/agents/:id/skills/:sid', ({ params, body, user }) => {
    mustExist(engine, params.id);
    const active = isTrue(body, 'active');
    // The agent is named only when the skill is switched on, because the refusals about a first
    // shell concern what an agent would gain. When it is switched off, the check gets undefined in
    // its place.
    const allowed = assignAllowed(skills, params.sid, user, active ? params.id : undefined);
    // The type of REFUSALS demands an entry for each permission except 'ok', so the lookup cannot
    // miss after this comparison. For example, 'hidden' gives a 404 and 'team' a 403.
    if (allowed !== 'ok') throw new HttpError(...REFUSALS[allowed]);
    setAgentSkill(skills, params.id, params.sid, active, textOrNull(body, 'versionId'));
    return agentTools(engine, params.id, user);
  });
}

/** The connections and skills that the agent may use for this person. */
function agentTools(engine: Engine, agentId: string, user: string): AgentTools {
  mustExist(engine, agentId);
  // Maps the id of a connection to its name, from the connections of this person. A connection
  // that is not among them gets an undefined name in the answer below.
  const names = new Map(engine.apps.connections(user).map(({ id, name }) => [id, name]));
  return {
    connections: agentConnections(engine.apps, { agentId, principal: user }).map((access) => ({
      ...access,
      name: names.get(access.connectionId),
    })),
    skills: agentSkills(engine.skills, agentId, user),
  };
}

/**
 * Throws a 404 instead of returning a result, so callers can put it before their first change and
 * go on without a condition.
 */
function mustExist({ store }: Engine, agentId: string): void {
  if (!store.agent(agentId)) throw new HttpError(404, 'Agent nicht gefunden');
}
