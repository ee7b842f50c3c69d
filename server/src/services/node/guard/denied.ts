/** Thrown when the node's own rules refuse a request. The hub receives the whole message, and the node logs it. */
export class Denied extends Error {
  readonly reason: string;

  constructor(reason: string) {
    super(`vom Knoten abgelehnt: ${reason}`);
    this.reason = reason;
  }
}
