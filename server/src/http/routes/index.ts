import type { HttpContext } from '../context.ts';
import type { UntypedRoute } from '../router.ts';
import * as agentFiles from './agent-files.ts';
import * as agents from './agents.ts';
import * as apps from './apps.ts';
import * as artifacts from './artifacts.ts';
import * as attachments from './attachments.ts';
import * as cards from './cards.ts';
import * as chats from './chats.ts';
import * as computers from './computers.ts';
import * as departments from './departments.ts';
import * as devices from './devices.ts';
import * as files from './files.ts';
import * as harness from './harness.ts';
import * as liveArtifacts from './live-artifacts.ts';
import * as memory from './memory.ts';
import * as missions from './missions.ts';
import * as people from './people.ts';
import * as projects from './projects.ts';
import * as rounds from './rounds.ts';
import * as routines from './routines.ts';
import * as rules from './rules.ts';
import * as settings from './settings.ts';
import * as skills from './skills.ts';
import * as system from './system.ts';
import * as tasks from './tasks.ts';
import * as vault from './vault.ts';
import * as voices from './voices.ts';

/** The domains in the order in which the router tries their routes. */
const DOMAINS = [
  system,
  devices,
  projects,
  agentFiles,
  memory,
  harness,
  apps,
  skills,
  chats,
  voices,
  settings,
  people,
  tasks,
  cards,
  routines,
  computers,
  artifacts,
  liveArtifacts,
  agents,
  attachments,
  departments,
  files,
  missions,
  rounds,
  rules,
  vault,
];

export function registerRoutes(route: UntypedRoute, http: HttpContext): void {
  for (const domain of DOMAINS) domain.register(route, http.engine, http);
}
