import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Device } from '@norv/shared/records/devices';
import type { RuntimeStatus } from '@norv/shared/records/state';
import type { Engine } from '#engine/index.ts';
import type { DeviceRoute } from '#services/devices/index.ts';
import type { Addresses, MeshVpn } from './addresses.ts';
import type { FolderDialog } from './mac-dialog.ts';
import type { SignedFiles } from './signed-files.ts';
import type { HandBacks } from './view/hand-back.ts';
import type { ViewSessions } from './view-sessions.ts';

/** What start-up tells the server. */
export interface ServerOptions {
  /** The folder of the built interface, where there is one. */
  webDir?: string;
  /** How the check of the agent runtime went; asked anew at every use. */
  runtimeStatus(): RuntimeStatus;
  /** What the command line proves itself with; without it nobody counts as the command line. */
  cliToken?: string | null;
  /** In place of the folder dialog that this machine has; null: it has none. */
  chooseFolder?: FolderDialog | null;
  /** The machine's mesh VPN, whose addresses are offered to devices. */
  mesh?: MeshVpn;
  /** Called when the answer to an accepted data import has left. */
  onImportReady?(): void;
}

/** Who sends a request: the owner at the machine, or the person of a paired device. */
export type Access = { kind: 'local' } | { kind: 'device'; device: Device; route: DeviceRoute };

/** What all stages and routes of one server share. */
export interface HttpContext {
  readonly engine: Engine;
  readonly options: ServerOptions;
  readonly addresses: Addresses;
  readonly signed: SignedFiles;
  readonly views: ViewSessions;
  readonly handBacks: HandBacks;
  /** Null is nobody. Decided once per request. */
  accessOf(request: IncomingMessage): Access | null;
  /** Settles it before anybody asks, for requests that prove themselves in another way. */
  admit(request: IncomingMessage, access: Access): void;
  /** The person that a request acts for. */
  viewerOf(request: IncomingMessage): string;
}

/** One request on its way through the stages. */
export interface Exchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  /** Dot segments are resolved, percent escapes stay. Every match is made on it, never on `request.url`. */
  readonly path: string;
}

/** Whether a stage has taken the request. One that it lets pass goes on to the next. */
export type Taken = boolean | Promise<boolean>;
