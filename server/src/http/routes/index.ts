import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';
import * as agentFiles from './agent-files.ts';
import * as agents from './agents.ts';
import * as apps from './apps.ts';
import * as artifacts from './artifacts.ts';
import * as cards from './cards.ts';
import * as chats from './chats.ts';
import * as commitments from './commitments.ts';
import * as computers from './computers.ts';
import * as devices from './devices.ts';
import * as harness from './harness.ts';
import * as liveArtifacts from './live-artifacts.ts';
import * as memory from './memory.ts';
import * as people from './people.ts';
import * as projects from './projects.ts';
import * as routines from './routines.ts';
import * as settings from './settings.ts';
import * as skills from './skills.ts';
import * as system from './system.ts';
import * as tasks from './tasks.ts';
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
  commitments,
  routines,
  computers,
  artifacts,
  liveArtifacts,
  agents,
];

export function registerRoutes(route: Route, http: HttpContext): void {
  for (const domain of DOMAINS) domain.register(route, http.engine, http);
}
