import { agentFiles } from './agent-files.ts';
import { agents } from './agents.ts';
import { apps } from './apps.ts';
import { artifacts } from './artifacts.ts';
import { attachments } from './attachments.ts';
import { cards } from './cards.ts';
import { chats } from './chats.ts';
import { computers } from './computers.ts';
import { departments } from './departments.ts';
import { devices } from './devices.ts';
import { files } from './files.ts';
import { harness } from './harness.ts';
import { liveArtifacts } from './live-artifacts.ts';
import { memory } from './memory.ts';
import { missions } from './missions.ts';
import { people } from './people.ts';
import { projects } from './projects.ts';
import { rounds } from './rounds.ts';
import { routines } from './routines.ts';
import { rules } from './rules.ts';
import { settings } from './settings.ts';
import { skills } from './skills.ts';
import { system } from './system.ts';
import { tasks } from './tasks.ts';
import { vault } from './vault.ts';
import { voices } from './voices.ts';

/**
 * All calls of the interface to the daemon, by name. A refused call rejects with a `RequestError` that carries the
 * daemon's message. Changes reach the store through events and not through the answers.
 */
export const api = {
  ...system,
  ...chats,
  ...rounds,
  ...cards,
  ...attachments,
  ...tasks,
  ...projects,
  ...agents,
  ...computers,
  ...devices,
  ...settings,
  ...memory,
  ...files,
  ...missions,
  ...artifacts,
  ...vault,
  ...apps,
  ...skills,
  ...harness,
  ...voices,
  ...agentFiles,
  ...departments,
  ...liveArtifacts,
  ...people,
  ...routines,
  ...rules,
};
