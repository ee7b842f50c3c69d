/*
 * Turns HTTP requests about projects into calls of the engine's services. A handler typically
 * reads its fields from the body, checks whether the person may do this, and only then calls the
 * service; a failed check throws an HttpError and ends the request. Answers with history, chats,
 * tasks or branches are cut to what the asking person may see, so the user is passed along to the
 * functions that build them. The groups share no state of their own and work on the same engine,
 * and register adds all of them to the router.
 */
import { INSTRUCTIONS_MAX, MESSAGE_MAX } from '@norv/shared/limits';
import { HISTORY_SHOWN, type ProjectGitInfo } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import { isRelayOnly } from '#base/mode.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { unixLines } from '#db/text-files.ts';
import { archiveProject } from '#engine/chats/archive-project.ts';
import { readMessageId } from '#engine/chats/intake.ts';
import { lossesFor, partingFromProjects } from '#engine/chats/losses.ts';
import { startProject } from '#engine/chats/project-chats.ts';
import type { Engine } from '#engine/index.ts';
import { ownsDevice } from '#engine/place/ownership.ts';
import { assertMemoryFits } from '#services/config/memory-files.ts';
import { writeProjectFile } from '#services/projects/change.ts';
import { createProjectOnDevice, listDeviceFolder } from '#services/projects/create/device-folder.ts';
import { branchesFor } from '#services/projects/git/info.ts';
import { descendants } from '#services/projects/lookup.ts';
import { historyFor, projectDetails, projectHistory } from '#services/projects/page.ts';
import { META_FILES } from '#services/projects/paths.ts';
import type { NewProject, ProjectPatch } from '#services/projects/types.ts';
import { withLiveCost } from '#services/tasks/status.ts';
import { ownerOnly } from '../access/index.ts';
import {
  assertTextFits,
  asText,
  choice,
  field,
  flag,
  isTrue,
  nullableText,
  optionalText,
  picked,
  SHORTENED,
  text,
  textList,
  textOrNull,
} from '../body.ts';
import type { HttpContext } from '../context.ts';
import { macFolderDialog } from '../mac-dialog.ts';
import type { Route } from '../router.ts';
import { wishAge } from '../wishes.ts';
import { assertUnchanged, givenText, knownFile } from './agent-files.ts';

const BRANCH_ACTIONS = ['checkout', 'done', 'push'] as const;
/**
 * Also the answer for a device that belongs to somebody else, so it reveals no more than a missing
 * connection would.
 */
const DEVICE_AWAY = 'Das Gerät ist gerade nicht verbunden.';
const GIT_ACCESS = ['deploy-key', 'auto'] as const;

/** The maximum number of tasks on a project's page. */
const TASKS_MAX = 100;
/** The most changes that one answer lists. */
const HISTORY_MAX = 10_000;

/** Projects with their folders, git access and chats. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  registerProjects(route, engine);
  registerFolders(route, engine, http);
  registerProject(route, engine);
  registerProjectGit(route, engine);
  registerChats(route, engine);
}

function registerProjects(route: Route, engine: Engine): void {
  const { store, projects } = engine;

  route('GET', '/api/projects', () => store.projects());

  route('POST', '/api/projects', ({ body, user }) => {
    const deviceId = optionalText(body, 'deviceId');
    // The trimmed text only decides whether there is a folder at all: blanks count as none. The
    // path itself is passed on as it was read.
    const macFolder = text(body, 'macFolder').trim() ? text(body, 'macFolder') : undefined;
    // Everybody can access a project's files, so only the owner can share a folder of the daemon's own machine.
    if (macFolder && !deviceId) ownerOnly(user);
    // Built once for both ways below. A missing list of members becomes an empty one.
    const project: NewProject = {
      name: text(body, 'name'),
      goal: optionalText(body, 'goal', SHORTENED),
      parentId: textOrNull(body, 'parentId'),
      lead: textOrNull(body, 'lead'),
      members: textList(body, 'members') ?? [],
      briefing: optionalText(body, 'briefing', INSTRUCTIONS_MAX),
    };
    // A folder on a device needs both values. A deviceId without a folder has no effect, and the
    // project is created like one for which no device was named.
    if (macFolder && deviceId) {
      mustOwnDevice(engine, deviceId, user);
      return createProjectOnDevice(projects, { ...project, macFolder, deviceId });
    }
    return projects.create({ ...project, macFolder });
  });
}

/** Choosing an existing folder for a project, on this machine or on a device. */
function registerFolders(route: Route, engine: Engine, { accessOf, options }: HttpContext): void {
  const { projects } = engine;
  // The default is evaluated once, when the routes are registered. Without a dialog, chooseFolder
  // is empty and the route below reports it as not available.
  const { chooseFolder = macFolderDialog() } = options;

  route('POST', '/api/projects/check-folder', ({ body, user }) => {
    // An empty id becomes null, which stands for the daemon's own machine from here on. That
    // machine is for the owner alone, while a device is for the person who owns it.
    const deviceId = text(body, 'deviceId') || null;
    if (!deviceId) ownerOnly(user);
    else mustOwnDevice(engine, deviceId, user);
    return projects.folderInfo(text(body, 'path'), deviceId);
  });

  route('POST', '/api/projects/list-folder', ({ body, user }) => {
    const deviceId = text(body, 'deviceId');
    // Unlike check-folder, listing has no fallback to the daemon's own machine, not even for the
    // owner.
    if (!deviceId) throw new HttpError(400, 'deviceId fehlt');
    mustOwnDevice(engine, deviceId, user);
    return listDeviceFolder(projects, deviceId, textOrNull(body, 'path'));
  });

  route('GET', '/api/projects/folder-devices', ({ user }) => {
    const mac = projects.macFolderPossible();
    // The condition is handed to the list, so devices of other people don't enter the answer.
    // Without a computer service there are no devices, and the list is empty.
    const nodes = engine.computer?.nodeListFor((deviceId) => ownsDevice(engine, deviceId, user)) ?? [];
    return {
      local: { name: mac ? 'Dieser Mac' : 'Server', mac },
      devices: nodes
        .filter(({ folders }) => folders)
        .map(({ deviceId, name, platform }) => ({ deviceId, name, platform })),
      isRelayOnly: isRelayOnly(),
    };
  });

  // Open the dialog only for a person at this machine, because it appears on this machine's screen.
  route('POST', '/api/projects/choose-folder', async ({ req }) =>
    chooseFolder && accessOf(req)?.kind === 'local'
      ? { path: await chooseFolder(), available: true }
      : { path: null, available: false },
  );
}

/** Throws unless the device is this person's own. For everybody else, also for the owner, it does not exist. */
function mustOwnDevice(engine: Engine, deviceId: string, user: string): void {
  if (!ownsDevice(engine, deviceId, user)) throw new HttpError(409, DEVICE_AWAY);
}

function registerProject(route: Route, engine: Engine): void {
  const { store, projects, mirror } = engine;

  route('GET', '/api/projects/:id', async ({ params, user }) => {
    const details = await projectDetails(projects, params.id);
    // The list contains the project itself as well as everything below it. Tasks are collected
    // from the whole tree, while chats come from this one project.
    const tree = descendants(projects, params.id).map(({ id }) => id);
    // The order matters: history has to come after the spread, because it replaces the unfiltered
    // history in details with the one this person may read.
    return {
      ...details,
      history: historyFor(store, details.history, user),
      chats: store.chatsInProject([params.id], user),
      tasks: store.tasksInProject(tree, user, TASKS_MAX).map((task) => withLiveCost(engine, task)),
    };
  });

  route('GET', '/api/projects/:id/history', async ({ params, query, user }) => {
    // A missing value turns into 0 and a word into NaN, and neither passes the next check.
    const last = Number(query.get('last'));
    // For example, 100 stays 100, 20000 is cut to 10000, and 0, -3 or 1.5 give HISTORY_SHOWN.
    const count = Number.isInteger(last) && last > 0 ? Math.min(last, HISTORY_MAX) : HISTORY_SHOWN;
    return historyFor(store, await projectHistory(projects, params.id, count), user);
  });

  // Projects in own folders have no history, so only the audit log knows who has changed them.
  const noteChange = (id: string, changed: string[]) =>
    skipDuringOutage(() => engine.store.audit('human', 'project.changed', id, { changed }));

  route('PATCH', '/api/projects/:id', ({ params, body }) => {
    const patch = projectPatch(body);
    const project = projects.change(params.id, patch);
    // Noted after the change, so a change that throws leaves no entry. Only the names of the
    // fields are kept: a body with goal: null is noted as ['goal'].
    noteChange(params.id, Object.keys(patch));
    return project;
  });

  route('PUT', '/api/projects/:id/files/:file', ({ params, body }) => {
    // Both the name and the text are checked before anything is written. The file name comes from
    // the address, so it's matched against the fixed list META_FILES.
    const file = knownFile(META_FILES, params.file);
    const content = givenText(body, file);
    // Only the memory has these extra checks, and both have to come before the write. The size is
    // measured on the text with unified line ends, while the content is handed on as it was given.
    if (file === 'MEMORY.md') {
      assertMemoryFits(unixLines(content));
      assertUnchanged(body, projects.memory(params.id));
    }
    const project = writeProjectFile(projects, params.id, file, content);
    noteChange(params.id, [file]);
    return project;
  });

  route('GET', '/api/projects/:id/losses', ({ params, user }) => {
    // Includes the projects below this one, so the answer also covers what is lost in them.
    const projectIds = descendants(projects, params.id).map(({ id }) => id);
    return lossesFor(engine, partingFromProjects(engine, projectIds), user);
  });

  route('POST', '/api/projects/:id/archive', ({ params, user }) => archiveProject(engine, params.id, user));

  route('POST', '/api/projects/:id/sync', async ({ params, body, user }) => {
    const { id, location, deviceId } = projects.mustProject(params.id);
    // Both conditions are needed, because an external folder without a device has nothing to
    // mirror. After this check, deviceId is a plain string for the ownership check below.
    if (location !== 'external' || !deviceId) {
      throw new HttpError(400, 'Nur Projekte mit einem Ordner auf einem Gerät haben einen Spiegel.');
    }
    const [allowDeletes, undoDeletes] = [isTrue(body, 'allowDeletes'), isTrue(body, 'undoDeletes')];
    // Only a request that decides about deletions needs the device's owner. A body without either
    // choice goes straight on to the sync.
    if ((allowDeletes || undoDeletes) && !ownsDevice(engine, deviceId, user)) {
      throw new HttpError(403, 'Das entscheidet, wem das Gerät mit dem Ordner gehört.');
    }
    const result = await mirror.sync(id, 'full', { allowDeletes, undoDeletes, forward: true });
    // The status is read after the sync has ended, so it describes the state that goes with the
    // result.
    return { result, mirror: mirror.status(id) };
  });
}

/** Git access for projects on other devices. Only the owner can change it. */
function registerProjectGit(route: Route, engine: Engine): void {
  const { projectGit, store } = engine;
  // Each answer of this group that has git information passes through here, because the branches
  // have to fit the person who asks. It returns a new object and leaves the one from the service
  // unchanged.
  const infoFor = (info: ProjectGitInfo, user: string): ProjectGitInfo => ({
    ...info,
    branches: branchesFor(store, info.branches, user),
  });

  route('GET', '/api/projects/:id/git', ({ params, user }) => infoFor(projectGit.info(params.id), user));

  route('PATCH', '/api/projects/:id/git', async ({ params, body, user }) => {
    ownerOnly(user);
    const changed = await projectGit.change(params.id, {
      offlineGit: flag(body, 'offlineGit'),
      branch: nullableText(body, 'branch'),
      remote: nullableText(body, 'remote'),
      prefer: choice(body, 'prefer', GIT_ACCESS),
    });
    // The service answers without regard to the person, so its result is fitted to the user like
    // that of a plain request.
    return infoFor(changed, user);
  });

  route('POST', '/api/projects/:id/git/deploy-key', async ({ params, user }) => {
    ownerOnly(user);
    return infoFor(await projectGit.createDeployKey(params.id), user);
  });

  route('POST', '/api/projects/:id/git/check', async ({ params, user }) => {
    ownerOnly(user);
    return infoFor(await projectGit.check(params.id), user);
  });

  route('POST', '/api/projects/:id/git/branch', async ({ params, body, user }) => {
    const name = textOrNull(body, 'name');
    const action = choice(body, 'action', BRANCH_ACTIONS);
    // Both fields are checked before the service runs, so an incomplete request doesn't touch a
    // branch.
    if (name === null || !action) {
      throw new HttpError(400, 'name und action (checkout|done|push) fehlen');
    }
    const discard = isTrue(body, 'discard');
    const { info, message } = await projectGit.branchAction(params.id, name, action, { discard });
    return { info: infoFor(info, user), message };
  });
}

function registerChats(route: Route, engine: Engine): void {
  // The two addresses differ by one letter. This one opens a chat with the given agent and takes
  // no text, while /chat below hands over a message with its attachments.
  route('POST', '/api/projects/:id/chats', ({ params, body, user }) =>
    engine.newProjectChat(params.id, text(body, 'agentId'), user),
  );

  // The id and the age of the message are passed along with its text. The text is read with the
  // limit MESSAGE_MAX.
  route('POST', '/api/projects/:id/chat', ({ params, body, user }) =>
    startProject(engine, params.id, user, {
      agentId: text(body, 'agentId'),
      text: text(body, 'text', MESSAGE_MAX),
      attachments: field(body, 'attachments'),
      new: isTrue(body, 'new'),
      messageId: readMessageId(field(body, 'messageId')),
      ageMs: wishAge(body),
    }),
  );
}

/**
 * Only fields that were sent may appear in the result. Its keys go into the audit log as the
 * changed fields, and a key too many would count as a change.
 */
function projectPatch(body: unknown): ProjectPatch {
  // The briefing is checked here because the selection below takes no limit for its length.
  assertTextFits(body, 'briefing', INSTRUCTIONS_MAX);
  const patch: ProjectPatch = picked(
    body,
    'name',
    'goal',
    'status',
    'lead',
    'inherits',
    'briefing',
    'pinned',
  );
  // Handled apart from the other fields because an empty text also means "no department". Missing
  // stays missing, '' and null become null, and 'dep_1' stays 'dep_1'.
  const { departmentId } = picked(body, 'departmentId');
  if (departmentId !== undefined) patch.departmentId = departmentId ? asText(departmentId) : null;
  const members = textList(body, 'members');
  // Members that aren't a list leave the field out, so the present members stay. An empty list
  // counts as sent, since an empty array is truthy.
  if (members) patch.members = members;
  return patch;
}
