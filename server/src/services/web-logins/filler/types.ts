/** The interface through which the login tool and the session wipes use a browser. None of its operations throws. */

/** The messages for the agent and the log. They never contain text from the page or the browser. */
export const FAILURE_TEXT = {
  'no-browser': 'Der Browser deines Computers ist gerade nicht erreichbar.',
  unreachable: 'Die Anmeldeseite ließ sich nicht laden.',
  'foreign-domain': 'Die Anmeldeseite liegt nicht auf der Domain des Eintrags.',
  'no-form': 'Auf der Seite fand sich keine passende Anmeldemaske.',
  'only-link':
    'Auf der Seite ist keine Anmeldemaske, nur ein Link dorthin. Bitte den Nutzer, beim Web-Login unter „Erweitert“ die Login-Adresse einzutragen.',
  unclear:
    'Norvd hat nichts eingetippt, weil auf der Seite nicht zu erkennen ist, welches Formular zum Anmelden da ist und welches zum Registrieren. Bitte den Nutzer, beim Web-Login unter „Erweitert“ die Adresse einer Seite einzutragen, auf der nur die Anmeldung steht.',
  rejected: 'Die Seite hat die Zugangsdaten nicht angenommen.',
  'rejected-often':
    'Die Seite hat diese Zugangsdaten heute schon dreimal nicht angenommen. Norvd tippt sie nicht noch einmal ein, weil sie das Konto sonst sperren könnte. Bitte den Nutzer, sie in den Einstellungen unter Sicherheit › Web-Logins neu einzutragen.',
  timeout: 'Die Seite hat nicht rechtzeitig reagiert.',
  unsupported: 'Diese Anmeldung lässt sich nicht automatisch ausfüllen.',
  'unsafe-form':
    'Die Anmeldeseite würde das Passwort in der Adresse mitschicken — Norvd hat nichts abgesendet.',
} as const;

export type LoginFailure = keyof typeof FAILURE_TEXT;

export type FillResult =
  { kind: 'ok' } | { kind: 'second-factor' } | { kind: 'failed'; reason: LoginFailure };

export interface Credentials {
  username: string;
  password: string;
}

/** An opened login address. The tab is open only in the state `form`, until `fill` or `close` is called. */
export interface LoginPage {
  /**
   * `session`: neither a login form nor only a link to one is visible, so the session is probably still valid.
   * `foreign`: the page is not on an allowed host.
   */
  state: 'form' | 'session' | 'foreign' | 'failed';
  /** Set only in the states `foreign` and `failed`. */
  failure?: LoginFailure;
  /**
   * Types and submits, and then closes the tab unless a second factor is needed. Calls `credentials` only right
   * before typing.
   */
  fill(credentials: () => Credentials): Promise<FillResult>;
  close(): Promise<void>;
}

export interface WebLoginFiller {
  /** Whether the computer runs on this machine and has a browser address. */
  available(key: string): boolean;
  /** Opens the address in a tab of its own and checks its origin and form. Types nothing. */
  open(key: string, url: string, hosts: readonly string[], signal: AbortSignal): Promise<LoginPage>;
  /** Whether a login tab is open, including one that waits for a person's second factor. */
  busy(key: string): boolean;
  /** Ends the wait for a second factor. Call when the person has handed the screen back or the run has ended. */
  handedBack(key: string): void;
  /** Deletes the cookies and stored data of these hosts. Returns false if that is not possible now. */
  wipe(key: string, hosts: readonly string[]): Promise<boolean>;
}

/** The filler's access to the computers. */
export interface CdpComputer {
  cdpUrl(key: string): string | null;
  cdpHeaders(key: string): Record<string, string>;
  isLocal(key: string): boolean;
}

export const DEFAULT_TIMINGS = {
  /** The time between two checks of the page. */
  pollMs: 400,
  /** How long to wait for a form, in total and after the page has loaded. */
  probeMs: 12_000,
  probeLoadedMs: 5000,
  fillMs: 40_000,
  afterUsernameMs: 1500,
  afterPasswordMs: 1200,
  /** If the form is still visible after this time, the site has rejected the login. Slow sites take ten seconds. */
  rejectedMs: 15_000,
  /** How long the browser stays locked for a second factor, and how often to check whether the tab is still open. */
  holdMs: 30 * 60_000,
  holdPollMs: 4000,
};

export type FillerTimings = typeof DEFAULT_TIMINGS;
