/*
 * Builds the engine's services one by one and puts each on the shared engine object, through which
 * they reach one another. Between the constructors it connects hooks, such as masking for the
 * store and reactions to device changes, and runs start-up work: importing secrets, undoing or
 * finishing interrupted moves and migrating older data. Many hooks look up their service only when
 * called, so they may be set before that service exists. The small functions at the end give the
 * login filler access to browsers and tell people about new devices.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PairingRequest } from '@norv/shared/records/devices';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { counted } from '@norv/shared/text';
import { McpEndpoint } from '#base/mcp/index.ts';
import { confirmationRequired, isServer } from '#base/mode.ts';
import { attempt } from '#db/attempt.ts';
import { tellPerson } from '#services/announce.ts';
import { CeoTrust } from '#services/approval/ceo/ceo-trust.ts';
import { ApprovalRules } from '#services/approval/rules/approval-rules.ts';
import { Apps } from '#services/apps/index.ts';
import { McpRegistry } from '#services/apps/registry/index.ts';
import { AppRequests } from '#services/apps/requests/index.ts';
import { Artifacts } from '#services/artifacts/index.ts';
import { ExternalBudget } from '#services/budget/external.ts';
import { Departments } from '#services/ceo/departments/index.ts';
import { CeoProjects } from '#services/ceo/projects/index.ts';
import { ChatTools } from '#services/chat-tools/index.ts';
import { storedBrowserUses } from '#services/computers/browser-tools/obstacle.ts';
import { Configuration } from '#services/config/index.ts';
import { moveMemberWork } from '#services/config/work-migration.ts';
import { Devices } from '#services/devices/index.ts';
import { Files } from '#services/files/area/index.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { Media } from '#services/files/media/index.ts';
import { PublicLinks } from '#services/files/public-links/index.ts';
import { HarnessService } from '#services/harness/index.ts';
import { LlmProxy } from '#services/harness/llm-proxy/index.ts';
import { HarnessOrder } from '#services/harness/order/index.ts';
import { Heartbeat } from '#services/heartbeat/index.ts';
import { LiveArtifacts } from '#services/live/index.ts';
import { ArtifactRules } from '#services/live/rules/index.ts';
import { ArtifactShare } from '#services/live/share/index.ts';
import { Memory } from '#services/memory/index.ts';
import { Learning } from '#services/memory/learning/index.ts';
import { initMemorySplit } from '#services/memory/split.ts';
import { Missions } from '#services/missions/index.ts';
import { clearStaging, SYNC_DIR } from '#services/node/folders/index.ts';
import { tellOfLostFiles } from '#services/node/hub/run-files.ts';
import { machineReplaced } from '#services/node/hub/take-back.ts';
import { Office } from '#services/office/index.ts';
import { Previews } from '#services/preview/index.ts';
import { ProjectGit } from '#services/projects/git/index.ts';
import { Projects } from '#services/projects/index.ts';
import { Mirror } from '#services/projects/mirror/index.ts';
import { finishInterruptedMerges } from '#services/projects/move/merge-end.ts';
import { undoInterruptedMoves } from '#services/projects/move/staged-move.ts';
import { OwnFolders } from '#services/projects/own-folders/index.ts';
import { ProjectProposals } from '#services/projects/proposals/index.ts';
import { Groups } from '#services/rounds/index.ts';
import { RoundProposals } from '#services/rounds/proposals.ts';
import { Routines } from '#services/routines/index.ts';
import { Settings } from '#services/settings/index.ts';
import { Skills } from '#services/skills/index.ts';
import { SkillProposals } from '#services/skills/proposals/index.ts';
import { SkillsSh } from '#services/skills/sources/directory.ts';
import { Tasks } from '#services/tasks/index.ts';
import { Vault } from '#services/vault/index.ts';
import { NORV_ONLY, Redactor } from '#services/vault/redact.ts';
import { Voices } from '#services/voice/index.ts';
import { Speech } from '#services/voice/speech.ts';
import { CdpWebLoginFiller } from '#services/web-logins/filler/index.ts';
import type { CdpComputer } from '#services/web-logins/filler/types.ts';
import { WebLogins } from '#services/web-logins/index.ts';
import type { Engine } from './index.ts';
import { HostFolders } from './place/host-folders.ts';
import { hostLoginEnv } from './place/login.ts';
import { llmBooks, migrateBudgets } from './turn/costs.ts';
import { WaitingTurns } from './waiting/index.ts';

/**
 * Creates and initialises the services. The order matters: later services use earlier ones, and leftovers of an
 * interrupted daemon are removed before any computer can start. Runs synchronously; an exception aborts start-up.
 */
export function compose(engine: Engine): void {
  const { store, runtime, daemonOptions } = engine;
  // The same object under a type without `readonly`. Assignments through it are at once visible as
  // `engine.…`, while the rest of the program cannot replace a service.
  const writable: { -readonly [Field in keyof Engine]: Engine[Field] } = engine;
  // Looks up the redactor on each call, so the function can be handed out here although the
  // redactor is created further down. It must not be called before then. Text without a person is
  // masked with `NORV_ONLY`.
  const mask = (text: string, person: string | null) => engine.redactor.text(text, person ?? NORV_ONLY);

  // These constructors use no other service, so they can come first.
  writable.hostFolders = new HostFolders(engine);
  writable.mcp = new McpEndpoint();
  writable.llm = new LlmProxy({
    // Passed as a function so that the proxy can read the current address at each request instead
    // of keeping the one from start-up.
    upstream: () => daemonOptions.llmUpstream,
    redact: mask,
    books: llmBooks(engine),
  });
  writable.waiting = new WaitingTurns(engine);
  writable.browserUses = storedBrowserUses(engine);
  writable.chatRun = new ChatTools(engine);
  writable.skillsSh = new SkillsSh();
  writable.registry = new McpRegistry({ baseUrl: daemonOptions.mcpRegistryUrl });
  // The remainder changes with every booked run, so the budget gets a function to ask and not a
  // number.
  writable.externalBudget = new ExternalBudget(() => engine.norvRemaining());

  // Needs `waiting`, which is set above.
  engine.bus.on('event', ({ type }) => {
    // A new login or another harness may be what a wake-up lacked.
    if (type === 'harness.updated') engine.waiting.retryNow();
  });

  writable.tasks = new Tasks(engine);
  writable.heartbeat = new Heartbeat(engine);
  writable.routines = new Routines(engine);
  writable.trust = new CeoTrust(engine);
  writable.projectProposals = new ProjectProposals(engine);
  writable.ceoProjects = new CeoProjects(engine);
  writable.roundProposals = new RoundProposals(engine);
  writable.skillProposals = new SkillProposals(engine);
  writable.missions = new Missions(engine);
  writable.files = new Files(engine);

  // Set up masking before the remaining services, so that none of them stores or emits a secret in clear text.
  writable.vault = new Vault(store.db, engine.workspaceId, daemonOptions.dataDir);
  // Reads from the vault, so the vault has to be there first. The two masks below are connected
  // right after it, since `mask` fails without a redactor.
  writable.redactor = new Redactor(engine.vault);
  store.secretMask = mask;
  engine.mcp.redact = mask;
  writable.webLogins = new WebLogins(engine);
  engine.webLogins.filler = new CdpWebLoginFiller(() => cdpComputer(engine));
  // Passwords for basic authentication come from the web logins, not from the redactor's own
  // vault. The function fetches them per person when asked, so logins added later are covered too.
  engine.redactor.extras = (person) => engine.webLogins.basicAuthValues(person);
  // Not every runtime has this field; those without it are left alone.
  if ('hostLogin' in runtime) runtime.hostLogin = () => hostLoginEnv(engine);

  writable.harness = new HarnessService(engine);
  writable.harnessOrder = new HarnessOrder(engine);
  writable.speech = new Speech(engine.vault, daemonOptions.openAi);
  writable.attachments = new Attachments(engine);
  writable.apps = new Apps(store, engine.workspaceId, engine.vault);
  // The devices write to the audit log through this function, with a human as the actor in each
  // entry.
  writable.devices = new Devices(
    store.db,
    engine.workspaceId,
    (action, object, data) => store.audit('human', action, object, data),
    { longCodes: isServer(), confirm: confirmationRequired() },
  );
  engine.devices.onChange = () => engine.emit({ type: 'devices.updated' });
  // Runs when a device takes the place of a former one. The work on the former machine is dealt
  // with first, inside `attempt`, then its projects move to the new id and each moved project is
  // announced.
  engine.devices.onReplaced = (formerId, deviceId) => {
    attempt('Knoten neu gekoppelt', () => machineReplaced(engine, formerId, deviceId));
    for (const projectId of store.moveDeviceProjects(formerId, deviceId)) {
      // Left to `afterCommit` and not sent at once, so that the event follows the stored move.
      store.afterCommit(() => engine.emitProject(projectId));
    }
  };
  // Cuts the connection first, then informs the mirror, reports files that are lost with the
  // machine, and finally lets tasks go on that were waiting for machines. `computer` is still
  // unset during `compose`, hence the optional access.
  engine.devices.onRevoked = (deviceId) => {
    engine.computer?.node(deviceId)?.close();
    engine.mirror.deviceRevoked(deviceId);
    attempt('Dateien auf dem Knoten', () => tellOfLostFiles(engine, deviceId));
    engine.tasks.resumeWaitingForMachines();
  };
  engine.devices.onRequest = (request) => announceDevice(engine, request);
  engine.devices.onAddedByOther = (device) => tellOfAddedDevice(engine, device);
  writable.skills = new Skills(
    store.db,
    engine.workspaceId,
    (actor, action, object, data) => store.audit(actor, action, object, data),
    {
      claudeSkillsDir: daemonOptions.claudeSkillsDir,
      cloneRoot: join(daemonOptions.dataDir, '.tmp-skill-git'),
    },
  );
  // Comes before `projects.init()` further down, so that the projects start from folders that are
  // no longer halfway through a move.
  undoInterruptedMoves(engine);
  // Not awaited, because `compose` is synchronous; clearing goes on while the remaining services
  // are built.
  void clearStaging(join(daemonOptions.dataDir, SYNC_DIR));
  writable.requests = new AppRequests(engine);
  // The requests need the engine with its apps, and the apps need the requests as their watcher.
  // Setting the watcher afterwards resolves this circle.
  engine.apps.watcher = engine.requests;

  // Returns how many secrets were taken over; with 0 nothing is logged. The vault must exist by
  // now, and masking is already in place when the secrets arrive.
  const secretCount = engine.vault.applySecretsEnv(daemonOptions.dataDir);
  if (secretCount) {
    // The file is kept if it has entries that the vault rejected.
    const deletedNote = existsSync(join(daemonOptions.dataDir, 'secrets.env')) ? '' : ', Datei gelöscht';
    console.log(
      `[norvd] ${counted(secretCount, 'Secret', 'Secrets')} aus secrets.env in den Tresor übernommen${deletedNote}`,
    );
  }
  // Logs only if the catalogue changed, so an ordinary restart stays quiet.
  const { added, updated } = engine.skills.init();
  if (added || updated) console.log(`[norvd] Skill-Katalog: ${added} neu, ${updated} aktualisiert`);

  writable.settings = new Settings(engine);
  writable.approvalRules = new ApprovalRules(store);
  writable.artifacts = new Artifacts(engine);
  writable.live = new LiveArtifacts(engine);
  writable.rules = new ArtifactRules(engine);
  writable.share = new ArtifactShare(engine);
  writable.media = new Media(engine);
  writable.publicLinks = new PublicLinks(engine);
  // Lets the store ask whether a signature was issued by this engine's public links, without
  // depending on that service itself.
  store.ownSignature = (signature) => engine.publicLinks.issued(signature);
  writable.previews = new Previews(engine);
  writable.office = new Office();
  writable.departments = new Departments(engine);
  writable.config = new Configuration(engine);

  // Moves the leftovers to the trash, so it must precede `config.init()`, which empties the trash.
  engine.harnessOrder.removeLeftovers();
  writable.voices = new Voices(engine);
  // The result is the number of agents moved into folders, so the message appears only when there
  // was something to move.
  const migrated = engine.config.init();
  if (migrated)
    console.log(
      `[norvd] ${counted(migrated, 'Agent', 'Agenten')} in Ordner unter ${engine.config.root}/agents übernommen`,
    );
  writable.projects = new Projects(engine);
  // The projects must be initialised before the two moves below, which carry older work and run
  // folders over.
  engine.projects.init();
  moveMemberWork(engine);
  engine.projects.moveRunFolders();

  writable.mirror = new Mirror(engine);
  writable.projectGit = new ProjectGit(engine);
  writable.ownFolders = new OwnFolders(engine);
  writable.memory = new Memory(engine, daemonOptions.memory);
  // Both hooks are set before `memory.init()`, so changes that the configuration reports from then
  // on reach the memory. The first does not wait for the result, as the configuration has no use
  // for it.
  engine.config.onFactsRemoved = (...removal) => void engine.memory.factsRemoved(...removal);
  engine.config.onMemoryEdited = (place, edit) => engine.memory.fileEdited(place, edit);
  engine.memory.init();
  writable.learning = new Learning(engine, daemonOptions.learning);
  // Follows the memory's own initialisation, on which the split builds.
  initMemorySplit(engine);
  writable.groups = new Groups(engine);
  migrateBudgets(engine);
  // Interrupted moves were undone above, whereas interrupted merges are carried to their end. This
  // needs the initialised projects and goes on after `compose` has returned.
  void finishInterruptedMerges(engine.projects);
}

/** The filler's view of the computers. Read it at each use, because start-up sets `computer` after `compose`. */
function cdpComputer({ computer }: Engine): CdpComputer | undefined {
  // Before start-up has set `computer` there is no browser to fill anything in, and the caller
  // gets undefined.
  if (!computer) return undefined;
  return {
    cdpUrl: (key) => computer.cdpUrl(key),
    cdpHeaders: (key) => computer.cdpHeaders(key),
    // `onNode` gives null for a computer that does not run on a paired machine, which makes it
    // local.
    isLocal: (key) => computer.onNode(key) === null,
  };
}

/** Announces a pairing request, with a push notification to the owner and to the person the device is for. */
function announceDevice(engine: Engine, request: PairingRequest): void {
  // The event goes out in any case, even if no push service is set up and the loop below sends
  // nothing.
  engine.emit({ type: 'devices.request', request });
  const people = [OWNER_ID];
  // A request for the owner or for nobody in particular leads to one push. One for Mia leads to
  // two: to the owner and to her.
  if (request.userId && !isOwner(request.userId)) people.push(request.userId);
  // Each push is sent without waiting for the one before, so a slow or failed one does not hold up
  // the other person's.
  for (const person of people) {
    engine.push
      ?.hint(
        'Neues Gerät möchte sich verbinden',
        `„${request.name}“ zulassen? Öffne Einstellungen › Geräte.`,
        { kind: 'device-request', requestId: request.id },
        person,
      )
      // A failed push is harmless: the request stays open in the settings.
      .catch(() => {});
  }
}

/** A further device shows all chats of its person, who would otherwise not learn that somebody else has connected it. */
function tellOfAddedDevice(engine: Engine, { name, userId }: { name: string; userId: string }): void {
  const text = `Ein weiteres Gerät ist mit deinem Zugang verbunden: „${name}“. Den Code dafür hat der Besitzer erzeugt. Es zeigt alle deine Chats. Gehört es nicht dir, widerrufe es unter Einstellungen › Geräte.`;
  // Goes to the person whose chats the device shows, not to whoever created the code.
  tellPerson(engine, userId, text);
}
