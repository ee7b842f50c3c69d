import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Device } from '@norv/shared/records/devices';
import type { RuntimeStatus } from '@norv/shared/records/state';
import type { Engine } from '#engine/index.ts';
import type { DeviceRoute } from '#services/devices/index.ts';
import type { Addresses, MeshVpn } from './access/addresses.ts';
import type { SignedFiles } from './files/signed-files.ts';
import type { FolderDialog } from './mac-dialog.ts';
import type { HandBacks } from './view/hand-back.ts';
import type { ViewSessions } from './view/sessions.ts';

/** The options that start-up passes to the server. */
export interface ServerOptions {
  /** The folder of the built web interface, if there is one. */
  webDir?: string;
  /** The latest result of checking the agent runtime. Call it again at every use. */
  runtimeStatus(): RuntimeStatus;
  /** The secret of the command line tool. Without one, no request counts as coming from it. */
  cliToken?: string | null;
  /** Replaces this machine's folder dialog; null if it has none. */
  chooseFolder?: FolderDialog | null;
  /** Tailscale on this machine, whose addresses are offered to devices. */
  mesh?: MeshVpn;
  /** Called once the answer to an accepted data import has been sent. */
  onImportReady?(): void;
}

/** The sender of a request: the owner at this machine, or the person of a paired device. */
export type Access = { kind: 'local' } | { kind: 'device'; device: Device; route: DeviceRoute };

/** The objects that all stages and routes of a server share. */
export interface HttpContext {
  readonly engine: Engine;
  readonly options: ServerOptions;
  readonly addresses: Addresses;
  readonly signed: SignedFiles;
  readonly views: ViewSessions;
  readonly handBacks: HandBacks;
  /** The sender of a request; null if it is unknown. Determined once per request. */
  accessOf(request: IncomingMessage): Access | null;
  /** Sets the sender of a request that has proved its identity in another way. Call before `accessOf`. */
  admit(request: IncomingMessage, access: Access): void;
  /** The id of the person for whom a request acts. */
  viewerOf(request: IncomingMessage): string;
}

/** A request and its response, as they pass through the stages. */
export interface Exchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  /** The path with dot segments resolved and percent escapes kept. Match routes against this, never `request.url`. */
  readonly path: string;
}

/** Whether a stage has answered the request. If not, the next stage gets it. */
export type IsAnswered = boolean | Promise<boolean>;
