/** A stand-in for Google's mail, calendar and Drive interfaces. Point `NORV_GOOGLE_API_BASE` at its `url`. */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export interface GoogleRequest {
  method: string;
  /** The path as it was sent, still percent-encoded. */
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
}

/** A text is sent as it is, a `Response` with its status, and any other object as JSON. */
type Answer = string | object;
type Route = Answer | ((request: GoogleRequest) => Answer | Promise<Answer>);

export interface FakeGoogle {
  url: string;
  /** The signed-in account's address. */
  account: string;
  /** The only bearer token that is accepted. Without one every token is. */
  token?: string;
  /** The answers by method and path, such as `GET /drive/v3/files`. Probes, sending and drafts have defaults. */
  routes: Record<string, Route>;
  /** Every request that arrived, also the refused ones. */
  requests: GoogleRequest[];
  /** The mails that were sent or saved as drafts, each with its whole Internet message. */
  mails: { kind: 'send' | 'draft'; message: string; threadId?: string }[];
  close(): Promise<void>;
}

export async function startGoogle(): Promise<FakeGoogle> {
  // Tests block the process for long, and a connection that the server closed meanwhile would fail the next request.
  const http = createServer({ keepAliveTimeout: 0 }, async (incoming, outgoing) => {
    const { method = '', url = '', headers } = incoming;
    const [path = '', query] = url.split('?');
    const body = await text(incoming).catch(() => '');
    const request = { method, path, query: new URLSearchParams(query), headers, body };
    google.requests.push(request);
    const answer = await answerTo(google, request);
    if (answer instanceof Response)
      outgoing.writeHead(answer.status).end(Buffer.from(await answer.arrayBuffer()));
    else outgoing.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
  });
  await once(http.listen(0, '127.0.0.1'), 'listening');

  const keepMail = (kind: 'send' | 'draft') => (request: GoogleRequest) => {
    const mail = readMail(kind, request);
    const number = google.mails.push(mail);
    const message = { id: `mail-${number}`, threadId: mail.threadId ?? `thread-${number}` };
    return kind === 'draft' ? { id: `draft-${number}`, message } : message;
  };
  const google: FakeGoogle = {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}`,
    account: 'anna@example.com',
    routes: {
      'GET /gmail/v1/users/me/profile': () => ({ emailAddress: google.account }),
      'GET /gmail/v1/users/me/messages': {},
      'POST /gmail/v1/users/me/messages/send': keepMail('send'),
      'POST /upload/gmail/v1/users/me/messages/send': keepMail('send'),
      'POST /gmail/v1/users/me/drafts': keepMail('draft'),
      'POST /upload/gmail/v1/users/me/drafts': keepMail('draft'),
      'GET /calendar/v3/users/me/calendarList': () => ({ items: [{ id: google.account, primary: true }] }),
      'GET /calendar/v3/users/me/calendarList/primary': () => ({ id: google.account }),
      'GET /drive/v3/about': () => ({ user: { emailAddress: google.account } }),
    },
    requests: [],
    mails: [],
    close: () => new Promise((resolve) => http.close(() => resolve()).closeAllConnections()),
  };
  return google;
}

/** The two parts of a `multipart/related` upload. */
export function uploadParts({ headers, body }: GoogleRequest) {
  const boundary = /^multipart\/related; boundary=(.+)$/.exec(headers['content-type'] ?? '')?.[1];
  const [metadata, media] = `\r\n${body}`
    .split(`\r\n--${boundary}`)
    .slice(1, -1)
    .map((part) => {
      const headEnd = part.indexOf('\r\n\r\n');
      return { head: part.slice(2, headEnd), content: part.slice(headEnd + 4) };
    });
  return { metadata: JSON.parse(metadata!.content), mediaHead: media!.head, media: media!.content };
}

async function answerTo(google: FakeGoogle, request: GoogleRequest): Promise<Answer> {
  if (google.token && request.headers.authorization !== `Bearer ${google.token}`) {
    return Response.json({ error: { message: 'Invalid Credentials' } }, { status: 401 });
  }
  const route = google.routes[`${request.method} ${request.path}`];
  if (route === undefined) return Response.json({ error: { message: 'Not Found' } }, { status: 404 });
  if (route instanceof Response) return route.clone();
  return typeof route === 'function' ? route(request) : route;
}

function readMail(kind: 'send' | 'draft', request: GoogleRequest): FakeGoogle['mails'][number] {
  const upload = request.query.get('uploadType') === 'multipart' ? uploadParts(request) : undefined;
  const resource = upload?.metadata ?? JSON.parse(request.body);
  const { raw, threadId } = kind === 'draft' ? resource.message : resource;
  return { kind, message: upload?.media ?? Buffer.from(raw, 'base64url').toString(), threadId };
}
