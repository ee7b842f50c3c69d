import { HttpError } from '#base/http-error.ts';

/** The connection has no usable sign-in, and only a new one helps. The message is a German text for the person. */
export class SignInRequired extends Error {}

/** A request to a token endpoint failed. A route answers it with 502 and the message, which holds no secret. */
export class TokenError extends HttpError {
  /** The provider's `error`, or `HTTP <status>`, `network` or `token_type`. */
  readonly code: string;
  /** True when repeating the request cannot help. */
  readonly final: boolean;

  constructor(message: string, code: string, final: boolean) {
    super(502, message);
    this.code = code;
    this.final = final;
  }
}

/** Refuses a call that was prepared for an account which is no longer signed in. */
export const OTHER_ACCOUNT =
  'Inzwischen wurde diese App neu angemeldet, vielleicht mit einem anderen Konto. Es wurde nichts gesendet. Ruf das Werkzeug noch einmal auf.';
