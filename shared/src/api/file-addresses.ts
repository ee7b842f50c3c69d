import type { ApprovalLogFilter } from './rules.ts';

/**
 * The addresses that answer a GET request with a file or a page instead of JSON, with their query parameters. Clients
 * use them in images, frames and downloads. The daemon answers them in `server/src/http/files/raw-files.ts`.
 */
export interface FileAddresses {
  /** The log of decided approvals as a CSV file. Without `format`, this is a route with a JSON answer. */
  '/api/approvals/log': ApprovalLogFilter & { format: 'csv' };
  '/api/attachments/:id': { download?: boolean };
  '/api/artifacts/:id/raw': {
    /** The version. The newest one if missing. */
    v?: number;
    download?: boolean;
    /** Sends the text of the page as the agent wrote it. */
    source?: boolean;
    /** The nonce with which the page of a live artifact reaches its data. */
    bridge?: string;
  };
  '/api/files/file': { path: string; download?: boolean };
  '/api/projects/:id/file': { path: string; download?: boolean };
  '/api/screens/:id': unknown;
  '/api/tasks/:id/file': { name: string; download?: boolean };
  /** An attachment of the mail on an approval card. `n` is its number on the card, counted from 0. */
  '/api/messages/:id/file': { n: number; download?: boolean };
}
