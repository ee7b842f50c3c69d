import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isOwner, OWNER_ID } from '@norv/shared/people';
import type { PairingRequest } from '@norv/shared/records/devices';
import { McpEndpoint } from '#base/mcp/index.ts';
import { confirmationRequired, isServer } from '#base/mode.ts';
import { noAppRequests, noApps, noMcpRegistry } from '#neighbours/apps.ts';
import { noArtifactRules } from '#neighbours/artifact-rules.ts';
import { noArtifactShare } from '#neighbours/artifact-share.ts';
import { noArtifacts } from '#neighbours/artifacts.ts';
import { noCeoProjects } from '#neighbours/ceo.ts';
import { noDepartments } from '#neighbours/departments.ts';
import { noMirror, noProjectGit } from '#neighbours/device-projects.ts';
import { noFiles } from '#neighbours/files.ts';
import { noLearning } from '#neighbours/learning.ts';
import { noLiveArtifacts } from '#neighbours/live-artifacts.ts';
import { noMedia } from '#neighbours/media.ts';
import { initMemorySplit, noMemory } from '#neighbours/memory.ts';
import { noMissions } from '#neighbours/missions.ts';
import { clearStaging, SYNC_DIR } from '#neighbours/nodes.ts';
import { noPreviews } from '#neighbours/previews.ts';
import { noProjectProposals, noProjects } from '#neighbours/projects.ts';
import { noPublicLinks } from '#neighbours/public-links.ts';
import { noGroups, noRoundProposals } from '#neighbours/rounds.ts';
import { noRoutines } from '#neighbours/routines.ts';
import { noSkillProposals, noSkills, noSkillsSh } from '#neighbours/skills.ts';
import { noSpeech } from '#neighbours/speech.ts';
import { noTasks } from '#neighbours/tasks.ts';
import { noVoices } from '#neighbours/voices.ts';
import { noWebLogins } from '#neighbours/web-logins.ts';
import { CeoTrust } from '#services/approval/ceo/ceo-trust.ts';
import { ApprovalRules } from '#services/approval/rules/approval-rules.ts';
import { ExternalBudget } from '#services/budget/external.ts';
import { ChatTools } from '#services/chat-tools/index.ts';
import { Configuration } from '#services/config/index.ts';
import { moveMemberWork } from '#services/config/work-migration.ts';
import { Devices } from '#services/devices/index.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { HarnessService } from '#services/harness/index.ts';
import { LlmProxy } from '#services/harness/llm-proxy/index.ts';
import { HarnessOrder } from '#services/harness/order/index.ts';
import { Heartbeat } from '#services/heartbeat/index.ts';
import { Settings } from '#services/settings/index.ts';
import { Vault } from '#services/vault/index.ts';
import { NORV_ONLY, Redactor } from '#services/vault/redact.ts';
import type { Engine } from './index.ts';
import { HostFolders } from './place/host-folders.ts';
import { hostLoginEnv } from './place/login.ts';
import { migrateBudgets } from './turn/costs.ts';

/**
 * Makes the services and lets them put their house in order. The sequence is binding: later ones use what
 * earlier ones made, and what an interrupted daemon left behind is cleared before any computer could start.
 * Nothing here waits, and what throws here keeps the daemon from starting.
 */
export function compose(engine: Engine): void {
  const { store, runtime, cfg } = engine;
  const make: { -readonly [Field in keyof Engine]: Engine[Field] } = engine;
  const mask = (text: string, person: string | null) => engine.redactor.text(text, person ?? NORV_ONLY);

  // These ask for nothing before they are used.
  make.hostFolders = new HostFolders(engine);
  make.mcp = new McpEndpoint();
  make.llm = new LlmProxy({ upstream: () => cfg.llmUpstream, redact: mask });
  make.chatRun = new ChatTools(engine);
  make.skillsSh = noSkillsSh();
  make.registry = noMcpRegistry();
  make.externalBudget = new ExternalBudget(() => engine.norvRemaining());

  make.tasks = noTasks(engine);
  make.heartbeat = new Heartbeat(engine);
  make.routines = noRoutines();
  make.trust = new CeoTrust(engine);
  make.projectProposals = noProjectProposals();
  make.ceoProjects = noCeoProjects();
  make.roundProposals = noRoundProposals();
  make.skillProposals = noSkillProposals();
  make.missions = noMissions();
  make.files = noFiles();

  // From here on nothing secret is stored or told in clear text.
  make.vault = new Vault(store.db, engine.workspaceId, cfg.dataDir);
  make.redactor = new Redactor(engine.vault);
  store.secretMask = mask;
  engine.mcp.redact = mask;
  make.webLogins = noWebLogins();
  engine.redactor.extras = (person) => engine.webLogins.basicAuthValues(person);
  if ('hostLogin' in runtime) runtime.hostLogin = () => hostLoginEnv(engine);

  make.harness = new HarnessService(engine);
  make.harnessOrder = new HarnessOrder(engine);
  make.speech = noSpeech();
  make.attachments = new Attachments(engine);
  make.apps = noApps();
  make.devices = new Devices(
    store.db,
    engine.workspaceId,
    (action, object, data) => store.audit('human', action, object, data),
    { longCodes: isServer(), confirm: confirmationRequired() },
  );
  engine.devices.onChange = () => engine.emit({ type: 'devices.updated' });
  engine.devices.onRevoked = (deviceId) => engine.computer?.node(deviceId)?.close();
  engine.devices.onRequest = (request) => announceDevice(engine, request);
  make.skills = noSkills();
  clearStaging(join(cfg.dataDir, SYNC_DIR));
  make.requests = noAppRequests();
  engine.apps.watcher = engine.requests;

  const secrets = engine.vault.applySecretsEnv(cfg.dataDir);
  if (secrets) {
    // What the vault refused stays in it.
    const gone = existsSync(join(cfg.dataDir, 'secrets.env')) ? '' : ', Datei gelöscht';
    console.log(`[norvd] ${secrets} Secret(s) aus secrets.env in den Tresor übernommen${gone}`);
  }
  const { added, updated } = engine.skills.init();
  if (added || updated) console.log(`[norvd] Skill-Katalog: ${added} neu, ${updated} aktualisiert`);

  make.settings = new Settings(engine);
  make.approvalRules = new ApprovalRules(store);
  make.artifacts = noArtifacts();
  make.live = noLiveArtifacts();
  make.rules = noArtifactRules();
  make.share = noArtifactShare();
  make.media = noMedia();
  make.publicLinks = noPublicLinks();
  store.ownSignature = (signature) => engine.publicLinks.issued(signature);
  make.previews = noPreviews();
  make.departments = noDepartments();
  make.config = new Configuration(engine);

  // Into the trash, which the configuration then empties.
  engine.harnessOrder.removeLeftovers();
  make.voices = noVoices();
  const { migrated, git } = engine.config.init();
  if (migrated)
    console.log(`[norvd] ${migrated} Agent(en) in Ordner unter ${engine.config.root}/agents übernommen`);
  if (!git) console.warn('[norvd] git nicht gefunden — Agent-Dateien werden nicht versioniert');
  make.projects = noProjects();
  engine.projects.init();
  moveMemberWork(engine);

  make.mirror = noMirror();
  make.projectGit = noProjectGit();
  make.memory = noMemory();
  engine.memory.init();
  make.learning = noLearning();
  initMemorySplit(engine);
  make.groups = noGroups();
  migrateBudgets(engine);
}

/** A new device waits for somebody to let it in: the owner, and the person for whom it is paired. */
function announceDevice(engine: Engine, request: PairingRequest): void {
  engine.emit({ type: 'devices.request', request });
  const people = [OWNER_ID];
  if (request.userId && !isOwner(request.userId)) people.push(request.userId);
  for (const person of people) {
    engine.push
      ?.hint(
        'Neues Gerät möchte sich verbinden',
        `„${request.name}“ zulassen? Öffne Einstellungen → Geräte.`,
        { kind: 'device-request', requestId: request.id },
        person,
      )
      // The request stays open either way.
      .catch(() => {});
  }
}
