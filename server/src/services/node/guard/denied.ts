/** A refusal by the node's own rules. The hub gets the whole message, and the node logs it. */
export class Denied extends Error {
  readonly reason: string;

  constructor(reason: string) {
    super(`vom Knoten abgelehnt: ${reason}`);
    this.reason = reason;
  }
}
