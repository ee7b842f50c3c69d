/** An error answer of the fake daemon. Handlers throw it. */
export class Refusal extends Error {
  readonly status: number;
  readonly more: object;

  constructor(status: number, message: string, more: object = {}) {
    super(message);
    this.status = status;
    this.more = more;
  }
}

/** Answered by a handler that serves a file instead of JSON. */
export class FakeFile {
  readonly bytes: Uint8Array;
  readonly mime: string;

  constructor(bytes: Uint8Array, mime: string) {
    this.bytes = bytes;
    this.mime = mime;
  }
}
