import { noAppRequests, noApps, noMcpRegistry } from '../neighbours/apps.ts';
import { noArtifactRules } from '../neighbours/artifact-rules.ts';
import { noArtifactShare } from '../neighbours/artifact-share.ts';
import { noArtifacts } from '../neighbours/artifacts.ts';
import { noAttachments } from '../neighbours/attachments.ts';
import { noCeoProjects } from '../neighbours/ceo.ts';
import { noDepartments } from '../neighbours/departments.ts';
import { noMirror, noProjectGit } from '../neighbours/device-projects.ts';
import { noDevices } from '../neighbours/devices.ts';
import { noFiles } from '../neighbours/files.ts';
import { noLearning } from '../neighbours/learning.ts';
import { noLiveArtifacts } from '../neighbours/live-artifacts.ts';
import { noMedia } from '../neighbours/media.ts';
import { initMemorySplit, noMemory } from '../neighbours/memory.ts';
import { noMissions } from '../neighbours/missions.ts';
import { noPreviews } from '../neighbours/previews.ts';
import { noProjectProposals, noProjects } from '../neighbours/projects.ts';
import { noPublicLinks } from '../neighbours/public-links.ts';
import { noGroups, noRoundProposals } from '../neighbours/rounds.ts';
import { noRoutines } from '../neighbours/routines.ts';
import { noSkillProposals, noSkills, noSkillsSh } from '../neighbours/skills.ts';
import { noSpeech } from '../neighbours/speech.ts';
import { noTasks } from '../neighbours/tasks.ts';
import { noVoices } from '../neighbours/voices.ts';
import { noWebLogins } from '../neighbours/web-logins.ts';
import { HostFolders } from './host-folders.ts';
import type { Engine } from './index.ts';
import {
  noApprovalRules,
  noCeoTrust,
  noChatTools,
  noConfiguration,
  noExternalBudget,
  noHarnessOrder,
  noHarnessService,
  noHeartbeat,
  noLlmProxy,
  noMcpEndpoint,
  noRedactor,
  noSettings,
  noVault,
} from './pending.ts';

/**
 * Makes the services. The order is binding: later ones use what earlier ones made, and what an interrupted
 * daemon left behind is cleared before anything new could start. Nothing here waits, and what throws here keeps
 * the daemon from starting.
 */
export function compose(engine: Engine): void {
  const make: { -readonly [Field in keyof Engine]: Engine[Field] } = engine;

  make.hostFolders = new HostFolders(engine);
  make.mcp = noMcpEndpoint();
  make.llm = noLlmProxy();
  make.chatRun = noChatTools();
  make.skillsSh = noSkillsSh();
  make.registry = noMcpRegistry();
  make.externalBudget = noExternalBudget(() => engine.norvRemaining());

  make.tasks = noTasks();
  make.heartbeat = noHeartbeat();
  make.routines = noRoutines();
  make.trust = noCeoTrust();
  make.projectProposals = noProjectProposals();
  make.ceoProjects = noCeoProjects();
  make.roundProposals = noRoundProposals();
  make.skillProposals = noSkillProposals();
  make.missions = noMissions();
  make.files = noFiles();

  make.vault = noVault();
  make.redactor = noRedactor();
  make.webLogins = noWebLogins();
  make.harness = noHarnessService();
  make.harnessOrder = noHarnessOrder();
  make.speech = noSpeech();
  make.attachments = noAttachments();
  make.apps = noApps();
  make.devices = noDevices();
  make.skills = noSkills();
  make.requests = noAppRequests();

  make.settings = noSettings();
  make.approvalRules = noApprovalRules();
  make.artifacts = noArtifacts();
  make.live = noLiveArtifacts();
  make.rules = noArtifactRules();
  make.share = noArtifactShare();
  make.media = noMedia();
  make.publicLinks = noPublicLinks();
  make.previews = noPreviews();
  make.departments = noDepartments();
  make.config = noConfiguration(engine.cfg.dataDir);
  make.voices = noVoices();
  make.projects = noProjects();
  make.mirror = noMirror();
  make.projectGit = noProjectGit();
  make.memory = noMemory();
  make.learning = noLearning();
  initMemorySplit(engine);
  make.groups = noGroups();
}
