import type { ComputerUseStatus, HelperControl, InstalledApp } from '../computer-use/settings.ts';
import type { Computer } from '../records/computer.ts';
import type { Done } from './answers.ts';

/** The person's computer of each agent, and what agents may do on the person's own computer. */
export interface ComputerRoutes {
  'POST /api/computer/:agent/start': { answer: Computer };
  'POST /api/computer/:agent/stop': { answer: Computer };
  /** Gives mouse and keyboard to the person. The agent waits until `hand-back`. */
  'POST /api/computer/:agent/takeover': { answer: Computer };
  /** Ends the live view of the screen on the device that asks. */
  'DELETE /api/computer/:agent/view': { answer: Done };
  /** Returns mouse and keyboard to the agent, with a note for it. */
  'POST /api/computer/:agent/hand-back': { body: { note: string }; answer: Computer };
  /** Deletes the browser's profile with its logins. */
  'POST /api/computer/:agent/reset-profile': { answer: Computer };
  'POST /api/computer/:agent/reset-files': { answer: Computer };

  'GET /api/computer-use/status': { answer: ComputerUseStatus };
  'POST /api/computer-use/control': { body: { action: HelperControl }; answer: Done };
  'GET /api/computer-use/apps': { answer: InstalledApps };
}

/** The apps from which a person selects those that an agent may operate. */
export interface InstalledApps {
  /**
   * The source of the list: the helper on `device`, or the folders of the daemon's own Mac. Null if there is no list;
   * the person then types the names.
   */
  source: 'helper' | 'local' | null;
  device?: string;
  apps: InstalledApp[];
}
