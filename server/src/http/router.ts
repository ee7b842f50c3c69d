import type { IncomingMessage } from 'node:http';

/** The names of the parameters in a path such as `/api/agents/:id/files/:file`. */
type ParamName<Path extends string> = Path extends `${infer Part}/${infer Rest}`
  ? ParamName<Part> | ParamName<Rest>
  : Path extends `:${infer Name}`
    ? Name
    : never;

/** What a handler gets to answer with. */
export interface Call<Path extends string = string> {
  /** Percent-decoded. */
  params: Record<ParamName<Path>, string>;
  /** Any JSON value; read it through `body.ts`. Null for GET. */
  body: unknown;
  req: IncomingMessage;
  /** The person who asks. */
  user: string;
}

/** Returns what is sent as JSON, or a `RawReply`. Throws `HttpError` to refuse. */
export type Handler<Path extends string = string> = (call: Call<Path>) => unknown;

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** Declares a route. The first one that fits answers, so literal paths stand before those with parameters. */
export type Route = <Path extends string>(method: Method, path: Path, handler: Handler<Path>) => void;

/** An answer that isn't JSON, a CSV file for example. */
export class RawReply {
  readonly contentType: string;
  readonly body: string;
  /** Makes it a download. */
  readonly filename: string | undefined;

  constructor(contentType: string, body: string, filename?: string) {
    this.contentType = contentType;
    this.body = body;
    this.filename = filename;
  }
}
