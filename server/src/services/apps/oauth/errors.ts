/** The connection has no usable sign-in, and only a new one helps. The message is a German text for the person. */
export class SignInRequired extends Error {}

/** A request to a token endpoint failed. */
export class TokenError extends Error {
  /** The provider's `error`, or `HTTP <status>`, `network` or `token_type`. */
  readonly code: string;
  /** True when repeating the request cannot help. */
  readonly final: boolean;

  constructor(message: string, code: string, final: boolean) {
    super(message);
    this.code = code;
    this.final = final;
  }
}
