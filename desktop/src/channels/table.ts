import type {
  AppUpdateState,
  CapturedKey,
  ClaudeMcpConfig,
  DataInfo,
  DataResult,
  MigrationCancelled,
  MigrationCheck,
  PairedServer,
  ProfileKind,
  QuickCallSettings,
} from '@norv/shared/installation/desktop-bridge';
import type { Guard } from './guards.ts';

/** The information that the start page requests when it loads. */
export interface StartInfo {
  platform: string;
  /** A pairing link that waits for the page. */
  invitation: string | null;
  hasProfiles: boolean;
}

/** The invitation with which a phone can add this computer. */
export interface PhoneInvitation {
  /** The link as a QR code, in SVG. */
  qrSvg: string;
  link: string;
}

/** A connection that was made on the start page. */
export interface StartDone {
  name: string;
  kind: 'local' | 'server';
}

/** Channels on which a page sends a request and gets a promise, with the types of their answers. */
export interface RequestAnswers {
  'norv:oauth-close': undefined;
  'norv:choose-folder': string | null;
  'norv:claude-mcp-available': boolean;
  'norv:claude-mcp-config': ClaudeMcpConfig | null;
  'norv:update-status': AppUpdateState | null;
  'norv:update-install': boolean;
  'norv:keyboard-capture': boolean;
  'norv:clipboard-write': boolean;
  'norv:clipboard-write-image': boolean;
  'norv:connection-switch': undefined;
  'norv:profile-kind': ProfileKind | null;
  'norv:data-info': DataInfo | null;
  'norv:show-in-folder': boolean;
  'norv:local-reset': DataResult;
  'norv:migration-pair': PairedServer;
  'norv:migration-cancel': MigrationCancelled;
  'norv:migration-check': MigrationCheck;
  'norv:migration-run': DataResult;
  'norv:migration-open': undefined;
  'norv:start-info': StartInfo | null;
  'norv:start-guide': undefined;
  'norv:start-local': undefined;
  'norv:start-pair': undefined;
  'norv:start-open': undefined;
  'norv:start-phone': PhoneInvitation | null;
  'norv:start-phone-stop': undefined;
  'norv:quick-call-settings': QuickCallSettings | null;
  'norv:quick-call-update-settings': QuickCallSettings | null;
  'norv:quick-call-vosk-model': Uint8Array | { error: string } | null;
  'norv:quick-call-save-recordings': string | null;
  'norv:quick-call-close': undefined;
  'norv:quick-call-open-main': undefined;
}

/** Channels on which the page is blocked until it has the answer. */
export interface SynchronousAnswers {
  'norv:title-bar-inset': boolean;
  'norv:oauth-frame': string | null;
}

/** Channels on which a page sends messages without an answer. */
export type MessageChannel =
  | 'norv:quick-call-hold-listening'
  | 'norv:quick-call-wakeword'
  | 'norv:quick-call-interactive'
  | 'norv:quick-call-remember';

/** Channels from the main process to a page, with the types of their values. */
export interface PushValues {
  'norv:update-event': AppUpdateState;
  'norv:captured-key': CapturedKey;
  'norv:data-progress': string;
  'norv:data-notice': string;
  'norv:start-status': string;
  'norv:start-error': string;
  'norv:start-invitation': string;
  'norv:start-done': StartDone;
  'norv:quick-call-open': { agentId: string | null; via: 'wakeword' | 'shortcut' };
  'norv:quick-call-close-request': undefined;
  'norv:quick-call-state': QuickCallSettings;
}

/**
 * The guard that checks the sender, and the answer for refused senders. With the guard `local`, a refusal throws an
 * error instead.
 */
type Row<Answer> = { guard: Guard; refused: Answer };

export const REQUESTS: { readonly [Name in keyof RequestAnswers]: Row<RequestAnswers[Name] | null> } = {
  'norv:oauth-close': { guard: 'interface', refused: undefined },
  'norv:choose-folder': { guard: 'interface', refused: null },
  'norv:claude-mcp-available': { guard: 'assistant', refused: false },
  'norv:claude-mcp-config': { guard: 'assistant', refused: null },
  'norv:update-status': { guard: 'interface', refused: null },
  'norv:update-install': { guard: 'interface', refused: false },
  'norv:keyboard-capture': { guard: 'main frame', refused: false },
  'norv:clipboard-write': { guard: 'main frame', refused: false },
  'norv:clipboard-write-image': { guard: 'main frame', refused: false },
  'norv:connection-switch': { guard: 'interface', refused: undefined },
  'norv:profile-kind': { guard: 'interface', refused: null },
  'norv:data-info': { guard: 'trusted', refused: null },
  'norv:show-in-folder': { guard: 'trusted', refused: false },
  'norv:local-reset': { guard: 'local', refused: null },
  'norv:migration-pair': { guard: 'local', refused: null },
  'norv:migration-cancel': { guard: 'local', refused: null },
  'norv:migration-check': { guard: 'local', refused: null },
  'norv:migration-run': { guard: 'local', refused: null },
  'norv:migration-open': { guard: 'trusted', refused: undefined },
  'norv:start-info': { guard: 'start page', refused: null },
  'norv:start-guide': { guard: 'start page', refused: undefined },
  'norv:start-local': { guard: 'start page', refused: undefined },
  'norv:start-pair': { guard: 'start page', refused: undefined },
  'norv:start-open': { guard: 'start page', refused: undefined },
  'norv:start-phone': { guard: 'start page', refused: null },
  'norv:start-phone-stop': { guard: 'start page', refused: undefined },
  'norv:quick-call-settings': { guard: 'own window', refused: null },
  'norv:quick-call-update-settings': { guard: 'own window', refused: null },
  'norv:quick-call-vosk-model': { guard: 'own window', refused: null },
  'norv:quick-call-save-recordings': { guard: 'own window', refused: null },
  'norv:quick-call-close': { guard: 'panel', refused: undefined },
  'norv:quick-call-open-main': { guard: 'panel', refused: undefined },
};

export const SYNCHRONOUS: { readonly [Name in keyof SynchronousAnswers]: Row<SynchronousAnswers[Name]> } = {
  'norv:title-bar-inset': { guard: 'anyone', refused: false },
  'norv:oauth-frame': { guard: 'main frame', refused: null },
};

export const MESSAGES: { readonly [Name in MessageChannel]: Guard } = {
  'norv:quick-call-hold-listening': 'own window',
  'norv:quick-call-wakeword': 'panel',
  'norv:quick-call-interactive': 'panel',
  'norv:quick-call-remember': 'panel',
};
