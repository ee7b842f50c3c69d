/**
 * The tool servers that the daemon answers itself: Gmail, Google Kalender and Google Drive. Each tool calls the
 * provider's REST interface with the connection's OAuth token. The MCP client reaches them through its internal
 * transport, so their tools are listed, classified and approved like those of any other app.
 *
 * Nothing is stored between calls, and no request is repeated except once after a 401 with a renewed token.
 * This folder knows neither engine, store nor vault.
 */
import { fields } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { catalogApp } from '../catalog/index.ts';
import { CALENDAR_TOOLS } from './calendar.ts';
import { DRIVE_TOOLS } from './drive.ts';
import type { BuiltinServerId } from './ids.ts';
import { MAIL_TOOLS } from './mail.ts';
import type { BuiltinTool } from './tool.ts';

export { BUILTIN_SERVER_IDS } from './ids.ts';
export { MAIL_ATTACHMENTS_MAX } from './mail.ts';
export { ApiAuthError, ToolError, toolContext } from './request.ts';

export interface BuiltinServer {
  id: BuiltinServerId;
  /** The display name, with which error messages begin. */
  name: string;
  /** The base URL of the provider's REST interfaces, without a trailing slash. */
  baseUrl(): string;
  /** A cheap GET that proves that the token is valid, its scopes suffice and the interface is enabled. */
  probe: string;
  /** The GET that tells the signed-in account's address. The caller checks that `pick` returned a text. */
  account?: { path: string; pick(answer: unknown): unknown };
  tools: readonly BuiltinTool[];
}

const GOOGLE_SERVERS: readonly BuiltinServer[] = [
  {
    id: 'google-gmail',
    name: 'Gmail',
    baseUrl: googleBaseUrl,
    probe: '/gmail/v1/users/me/profile',
    account: { path: '/gmail/v1/users/me/profile', pick: (answer) => fields(answer).emailAddress },
    tools: MAIL_TOOLS,
  },
  {
    id: 'google-calendar',
    name: 'Google Kalender',
    baseUrl: googleBaseUrl,
    probe: '/calendar/v3/users/me/calendarList?maxResults=1',
    // The id of the primary calendar is the account's address.
    account: { path: '/calendar/v3/users/me/calendarList/primary', pick: (answer) => fields(answer).id },
    tools: CALENDAR_TOOLS,
  },
  {
    id: 'google-drive',
    name: 'Google Drive',
    baseUrl: googleBaseUrl,
    probe: '/drive/v3/about?fields=user',
    account: {
      path: '/drive/v3/about?fields=user',
      pick: (answer) => fields(fields(answer).user).emailAddress,
    },
    tools: DRIVE_TOOLS,
  },
];

export function builtinServer(id: string): BuiltinServer | undefined {
  return GOOGLE_SERVERS.find((server) => server.id === id);
}

/** The built-in server of an app. Undefined for the apps of others. */
export function builtinServerOf(appId: string | null | undefined): BuiltinServer | undefined {
  const transport = catalogApp(appId)?.transport;
  return transport?.type === 'internal' ? builtinServer(transport.server) : undefined;
}

function googleBaseUrl(): string {
  return trimTrailing(process.env.NORV_GOOGLE_API_BASE?.trim() ?? '', '/') || 'https://www.googleapis.com';
}
