/**
 * Status and sign-in of the harnesses. `order/` chooses the harness for a run, and `llm-proxy/` keeps the Claude
 * login out of containers.
 *
 * Codex and Grok are checked in a one-time container, and the result is cached. A sign-in runs the harness's device
 * login there and then repeats the check. Only one check runs at a time, and a failed check keeps the previous
 * status. API keys are stored in the vault.
 */

import { errorText } from '@norv/shared/errors';
import { HARNESSES, type HarnessStatus } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import type { Engine } from '#engine/index.ts';
import { collectOutput } from './one-time.ts';
import { SignIn } from './sign-in.ts';

type HarnessEngine = Pick<
  Engine,
  | 'daemonOptions'
  | 'claudeLocation'
  | 'claudeLoginMissing'
  | 'computer'
  | 'emit'
  | 'harnessOrder'
  | 'now'
  | 'runtime'
  | 'vault'
>;

/** The harnesses that run only in containers. All containers share one login for each. */
type ContainerHarness = Exclude<Harness, 'claude'>;

const FRESH_MS = 5 * 60_000;
const CHECK_LIMIT_MS = 60_000;
const SIGN_OUT_LIMIT_MS = 30_000;
/** How long `known` and `findAccount` wait after a failed check before they start another one. */
const REST_MS = 30_000;

const DEVICE_LOGIN: Record<ContainerHarness, string[]> = {
  codex: ['codex', 'login', '--device-auth'],
  grok: ['grok', 'login', '--device-code'],
};

const LOGOUT: Record<ContainerHarness, string> = {
  codex: 'codex logout',
  grok: 'grok logout || rm -f "$HOME/.grok/auth.json"',
};

const CHECK = [
  'echo "CODEX_VERSION=$(codex --version 2>/dev/null | head -1)"',
  'codex login status >/dev/null 2>&1 && echo CODEX_LOGIN=1',
  'echo "GROK_VERSION=$(grok --version 2>/dev/null | head -1)"',
  'test -s "$HOME/.grok/auth.json" && echo GROK_LOGIN=1',
  'true',
].join('; ');

/** The facts about a harness that only a check in a container can find out. */
interface CheckResult {
  version: string | null;
  subscription: boolean;
}

type CheckResults = Record<ContainerHarness, CheckResult>;

export class HarnessService {
  readonly #engine: HarnessEngine;
  #results: CheckResults | null = null;
  /** The last check on each node, by device id. The result is null until a check has succeeded. */
  readonly #onNodes = new Map<string, { triedAt: number; found: CheckResults | null }>();
  #checkedAt = 0;
  #triedAt = 0;
  #runningCheck: Promise<void> | null = null;
  readonly #signIns = new Map<ContainerHarness, SignIn>();
  /** Counts how often an account was signed in or out since the start. */
  readonly #accountChanges = new Map<ContainerHarness, number>();

  constructor(engine: HarnessEngine) {
    this.#engine = engine;
  }

  // Status

  /**
   * The statuses of Claude, Codex and Grok, in this order. Repeats the check first if `refresh` is set or the last
   * one is older than `FRESH_MS`.
   */
  async status(refresh = false): Promise<HarnessStatus[]> {
    if (refresh || this.#now() - this.#checkedAt > FRESH_MS) await this.#checkContainers();
    return [await this.#claude(), this.#inContainer('codex'), this.#inContainer('grok')];
  }

  /**
   * The status at the last check, without waiting. Null for Claude, and before the first successful check, which this
   * call starts.
   */
  known(harness: Harness): HarnessStatus | null {
    if (harness === 'claude') return null;
    if (this.#results) return this.#inContainer(harness);
    // This runs before each run and for each snapshot, so failed checks must not be repeated each time.
    if (this.#now() - this.#triedAt > REST_MS) void this.#checkContainers();
    return null;
  }

  /** The name of the node on which the next run of the owner's agent would not be signed in; null if it would be. */
  nodeWithoutLogin(harness: Harness, agentId: string): string | null {
    const node = harness === 'claude' ? null : this.#engine.computer?.nextNode(agentId);
    return node && this.lacksLogin(harness, node.deviceId) ? node.name : null;
  }

  /**
   * Whether the harness is known not to be signed in on a node. False if the node was never checked, which this call
   * starts. A sign-in with a code reaches only this machine's Docker.
   */
  lacksLogin(harness: Harness, deviceId: string): boolean {
    if (harness === 'claude' || this.apiKeySet(harness)) return false;
    const last = this.#onNodes.get(deviceId);
    if (!last || this.#now() - last.triedAt > FRESH_MS) void this.#checkNode(deviceId);
    return last?.found?.[harness].subscription === false;
  }

  // API keys

  apiKeySet(harness: Harness): boolean {
    return harness !== 'claude' && this.#engine.vault.systemSet(target(harness), keyName(harness));
  }

  /** A value that changes whenever the stored key changes, or an account is signed in or out. */
  loginVersion(harness: ContainerHarness): string {
    const key = this.#engine.vault.systemVersion(target(harness), keyName(harness));
    return `${key} ${this.#accountChanges.get(harness) ?? 0}`;
  }

  /** Stores the API key; null or a blank text removes it. */
  setApiKey(harness: Harness, key: string | null): void {
    if (harness === 'claude') {
      throw new HttpError(400, 'Den Claude-Login setzt du unter Einstellungen (claude setup-token).');
    }
    const value = key?.trim() || null;
    const { name, provider, login } = HARNESSES[harness];
    if (value && !login.apiKeyPattern.test(value)) {
      throw new HttpError(400, `Das sieht nicht nach einem ${provider}-API-Key aus.`);
    }
    this.#engine.vault.setSystem(target(harness), keyName(harness), value, `${name}-API-Key`);
    if (value) this.#engine.harnessOrder.clear(harness);
  }

  /**
   * Whether runs sign in with the stored API key. An account goes before it, because each token of the key costs money,
   * but the account exists only on this machine.
   */
  usesApiKey(harness: ContainerHarness, isOnNode: boolean): boolean {
    return this.apiKeySet(harness) && (isOnNode || !this.#results?.[harness].subscription);
  }

  /** Waits for the first check after a start if `usesApiKey` depends on it. Call before a run. */
  async findAccount(harness: Harness): Promise<void> {
    if (this.#results || !this.apiKeySet(harness)) return;
    if (this.#runningCheck || this.#now() - this.#triedAt > REST_MS) await this.#checkContainers();
  }

  /**
   * The environment variables with which the harness signs in inside a container. Empty if it uses the account, whose
   * login is stored there. `agentId` is null for a helper run.
   */
  loginEnv(
    harness: Harness,
    { agentId, isOnNode }: { agentId: string | null; isOnNode: boolean },
  ): Record<string, string> {
    if (harness === 'claude' || !this.usesApiKey(harness, isOnNode)) return {};
    const key = this.#engine.vault.systemResolve(target(harness), keyName(harness), { agentId });
    return key ? { [keyName(harness)]: key } : {};
  }

  // Sign-in with a code

  async signIn(harness: Harness): Promise<HarnessStatus> {
    if (harness === 'claude') throw new HttpError(400, 'Claude meldest du mit `claude setup-token` an.');
    const { computer } = this.#engine;
    if (!computer?.local.available) {
      throw new HttpError(409, `${DOCKER_NAME} ist nicht verfügbar — die Anmeldung läuft im Computer-Image.`);
    }
    if (!this.#signIns.get(harness)?.running) {
      const signIn = new SignIn(HARNESSES[harness].name, () => computer.oneTime(DEVICE_LOGIN[harness]));
      this.#signIns.set(harness, signIn);
      void this.#checkAfterSignIn(harness, signIn);
      await signIn.firstAnswer();
    }
    return this.#inContainer(harness);
  }

  cancelSignIn(harness: Harness): void {
    if (harness === 'claude') return;
    this.#signIns.get(harness)?.cancel();
    this.#signIns.delete(harness);
  }

  /**
   * Removes the API key and the login. A step that fails is only logged, so the returned statuses show what is left.
   */
  async signOut(harness: Harness): Promise<HarnessStatus[]> {
    if (harness === 'claude') throw new HttpError(400, 'Claude-Login entfernst du unter Einstellungen.');
    const { computer } = this.#engine;
    const steps = [
      () => this.setApiKey(harness, null),
      () => this.cancelSignIn(harness),
      async () => {
        if (!computer?.local.available) return;
        const process = await computer.oneTime(['sh', '-c', `${LOGOUT[harness]}; true`]);
        await collectOutput(process, SIGN_OUT_LIMIT_MS);
      },
    ];
    for (const step of steps) {
      try {
        await step();
      } catch (error) {
        console.warn(`[norvd] ${HARNESSES[harness].name} abmelden: ${errorText(error)}`);
      }
    }
    this.#noteAccountChange(harness);
    // A check that is already running may have seen the removed login, so wait for it and then check again.
    await this.#runningCheck;
    return this.status(true);
  }

  async #checkAfterSignIn(harness: ContainerHarness, signIn: SignIn): Promise<void> {
    if (!(await signIn.ended)) return;
    await this.#runningCheck;
    await this.#checkContainers();
    if (signIn.state.status === 'done') {
      this.#noteAccountChange(harness);
      this.#engine.harnessOrder.clear(harness);
    }
    this.#engine.emit({ type: 'harness.updated' });
  }

  #noteAccountChange(harness: ContainerHarness): void {
    this.#accountChanges.set(harness, (this.#accountChanges.get(harness) ?? 0) + 1);
  }

  // The check in a container

  /** Checks Codex and Grok, or joins the running check. Never fails: after an error the previous result stays. */
  #checkContainers(): Promise<void> {
    this.#runningCheck ??= this.#runCheck().finally(() => {
      this.#runningCheck = null;
    });
    return this.#runningCheck;
  }

  async #runCheck(): Promise<void> {
    const { computer } = this.#engine;
    if (!computer?.local.available) return;
    this.#triedAt = this.#now();
    try {
      // A missing image is built by the computer manager, so there is nothing to start here.
      if (!(await computer.imagePresent())) return;
      this.#results = parseResults(
        await collectOutput(await computer.oneTime(['sh', '-c', CHECK]), CHECK_LIMIT_MS),
      );
      this.#checkedAt = this.#now();
    } catch (error) {
      console.warn(`[norvd] Harness-Prüfung fehlgeschlagen: ${errorText(error)}`);
    }
  }

  async #checkNode(deviceId: string): Promise<void> {
    const check = { triedAt: this.#now(), found: this.#onNodes.get(deviceId)?.found ?? null };
    this.#onNodes.set(deviceId, check);
    try {
      const output = await this.#engine.computer?.oneTimeOnNode(deviceId, ['sh', '-c', CHECK]);
      if (output) check.found = parseResults(output);
    } catch (error) {
      console.warn(`[norvd] Harness-Prüfung auf dem Knoten fehlgeschlagen: ${errorText(error)}`);
    }
  }

  // Statuses

  async #claude(): Promise<HarnessStatus> {
    const engine = this.#engine;
    const { location, reason } = engine.claudeLocation();
    // The image of the agents' computers has the command line. This machine may lack it.
    const found = location === 'host' ? await engine.runtime.check() : { ready: true, hint: reason };
    const missing = engine.claudeLoginMissing();
    const token = engine.vault.systemSet('claude-login', 'CLAUDE_CODE_OAUTH_TOKEN');
    return {
      id: 'claude',
      installed: found.ready,
      version: null,
      login: token ? 'subscription' : engine.daemonOptions.containerApiKey ? 'api-key' : null,
      ready: found.ready && !missing,
      hint: !found.ready
        ? (found.hint ?? null)
        : missing
          ? 'Noch nicht angemeldet: `claude setup-token` im Terminal, Token hier hinterlegen.'
          : reason,
      signIn: null,
      ...this.#orderState('claude'),
    };
  }

  #inContainer(harness: ContainerHarness): HarnessStatus {
    const known = this.#results?.[harness];
    const installed = Boolean(known?.version);
    const login = known?.subscription ? 'subscription' : this.apiKeySet(harness) ? 'api-key' : null;
    const hint = this.#hint(harness, installed, login !== null);
    return {
      id: harness,
      installed,
      version: known?.version ?? null,
      login,
      hasApiKey: this.apiKeySet(harness),
      ready: hint === null,
      hint,
      ...(this.#isChecking && { isChecking: true }),
      signIn: this.#signIns.get(harness)?.state ?? null,
      ...this.#orderState(harness),
    };
  }

  /** Whether the first check of the harnesses in the containers has not finished yet. */
  get #isChecking(): boolean {
    return !this.#results && this.#engine.computer?.local.available === true;
  }

  /** A German sentence that says what is missing and what to do about it; null when the harness is ready. */
  #hint(harness: ContainerHarness, installed: boolean, signedIn: boolean): string | null {
    const { computer } = this.#engine;
    if (!computer) return 'Läuft nur im Computer des Agenten, und die Computer sind abgeschaltet.';
    if (!computer.local.available) return computer.status().hint || 'Docker nicht verfügbar.';
    if (this.#isChecking) return 'wird geprüft…';
    if (!installed) return 'CLI fehlt im Computer-Image — norvd neu starten, dann wird es neu gebaut.';
    if (signedIn) return null;
    const { subscription, apiKey } = HARNESSES[harness].login;
    return `Noch nicht angemeldet: ${subscription} Oder ${apiKey}`;
  }

  #orderState(harness: Harness): Pick<HarnessStatus, 'enabled' | 'exhaustedUntil'> {
    const order = this.#engine.harnessOrder;
    const until = order.exhaustedUntil(harness);
    return {
      enabled: !order.settings().disabled.includes(harness),
      exhaustedUntil: until === null ? null : new Date(until).toISOString(),
    };
  }

  #now(): number {
    return this.#engine.now().getTime();
  }
}

/** The target under which the vault stores the harness's API key. */
const target = (harness: ContainerHarness): string => `${harness}-login`;

const keyName = (harness: ContainerHarness): string => HARNESSES[harness].login.apiKeyName;

/** Throws if the container has not started, because Docker's message says nothing about the command lines. */
function parseResults(output: string): CheckResults {
  if (!output.includes('CODEX_VERSION=')) throw new Error(cut(output.trim(), 200) || 'keine Antwort');
  return { codex: parseResult(output, 'CODEX'), grok: parseResult(output, 'GROK') };
}

function parseResult(output: string, prefix: 'CODEX' | 'GROK'): CheckResult {
  const lines = output.split('\n').map((line) => line.trimEnd());
  const version = lines.find((line) => line.startsWith(`${prefix}_VERSION=`))?.slice(prefix.length + 9);
  return { version: version?.trim() || null, subscription: lines.includes(`${prefix}_LOGIN=1`) };
}
