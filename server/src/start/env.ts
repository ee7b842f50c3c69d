import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { trimTrailing } from '@norv/shared/text';
import { rootPath } from '#base/root.ts';
import type { DaemonOptions } from '#engine/config.ts';
import { CONTAINER_HOST } from '#services/computers/host-gateway.ts';
import type { PushConfig } from '#services/devices/push/index.ts';

type Env = Record<string, string | undefined>;

const MINUTE = 60_000;
/** The longest delay of Node's timers. With a longer one, a timer would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The settings that start-up reads from the environment, with all defaults filled in. */
export interface Settings {
  /** An absolute path. */
  dataDir: string;
  /** An IPv6 address without brackets. */
  host: string;
  port: number;
  /** The address at which the daemon is reached, as shown to people. */
  url: string;
  runtime: {
    mock: boolean;
    /** Undefined: the adapter uses its default command. */
    claudeBin?: string;
    keepApiKey: boolean;
    /**
     * The paths of CLIs on the host, for development. Without them, Codex and Grok run only in containers, whose image
     * contains them.
     */
    codexBin?: string;
    grokBin?: string;
  };
  engine: DaemonOptions;
  /** Null if computers are switched off. */
  computers: ComputerSettings | null;
  /** Null if the heartbeat is switched off. */
  heartbeatMs: number | null;
  /** Null if there are no push notifications to phones. */
  push: Pick<PushConfig, 'url' | 'accessToken'> | null;
  /** The relay for devices that cannot connect to the daemon. Null if it is switched off. */
  relay: RelaySettings | null;
  /** Whether agents may operate the Mac on which the daemon itself runs. */
  operatesOwnMac: boolean;
  /** The browser that reviews pages, instead of an installed Chrome or Edge. */
  chromiumPath: string | undefined;
  /** The code for pairing the first device, instead of the installer's. */
  setupCode: string | null;
}

interface RelaySettings {
  /** The WebSocket address through which the daemon connects. */
  local: string;
  /** The relay's address for devices. */
  public: string | null;
  /** The folder of the relay's settings file. Absolute. */
  dir: string;
  /** The public key of the guard, if the relay runs on another server. */
  guard: string | null;
}

export interface ComputerSettings {
  dockerBin: string;
  /** An absolute path. */
  imageDir: string;
  idleMs: number;
  /** Undefined if the image is built from `imageDir`. */
  image: string | undefined;
  extraArgs: string[];
  hostGateway: boolean;
  passThrough: string[];
  /** Whether containers need a second listener on Docker's bridge to reach the daemon. */
  listensOnBridge: boolean;
}

export function readSettings(env: Env = process.env, warn: (line: string) => void = console.warn): Settings {
  const text = (name: string) => env[name]?.trim() || undefined;
  const number = (name: string, fallback: number, fits: (value: number) => boolean = () => true) => {
    const given = env[name];
    if (given === undefined) return fallback;
    const value = /^\s*\d+(\.\d+)?\s*$/.test(given) ? Number(given) : Number.NaN;
    if (Number.isFinite(value) && fits(value)) return value;
    warn(`[norvd] ${name} ist mit „${given}“ nicht brauchbar — es gilt ${fallback}`);
    return fallback;
  };
  const minutes = (name: string, fallback: number) =>
    Math.min(number(name, fallback) * MINUTE, LONGEST_TIMER_MS);
  const notZero = (value: number) => value > 0;

  const dataDir = resolve(text('NORV_DATA_DIR') ?? join(homedir(), '.norv'));
  const host = (text('NORV_HOST') ?? '127.0.0.1').replace(/^\[(.*)\]$/, '$1');
  const port = number('NORV_PORT', 4317, (value) => Number.isInteger(value) && value > 0 && value < 65_536);
  const location = text('NORV_CLAUDE_LOCATION');
  const list = (name: string, separator: RegExp) =>
    (env[name] ?? '').split(separator).flatMap((part) => part.trim() || []);
  const gateway = env.NORV_CONTAINER_HOST_GATEWAY;
  const hostGateway = gateway === '1' || (process.platform === 'linux' && gateway !== '0');
  const computers = (): ComputerSettings => ({
    dockerBin: text('NORV_DOCKER_BIN') ?? 'docker',
    imageDir: resolve(text('NORV_COMPUTER_IMAGE_DIR') ?? rootPath('ops', 'computer')),
    idleMs: minutes('NORV_COMPUTER_IDLE_MIN', 20),
    image: text('NORV_COMPUTER_IMAGE'),
    extraArgs: list('NORV_COMPUTER_DOCKER_ARGS', /\s/),
    hostGateway,
    passThrough: list('NORV_CONTAINER_ENV', /,/),
    listensOnBridge: hostGateway && ['127.0.0.1', 'localhost'].includes(host) && !text('NORV_CONTAINER_URL'),
  });

  return {
    dataDir,
    host,
    port,
    url: httpAddress(host, port),
    runtime: {
      mock: env.NORV_RUNTIME === 'mock',
      claudeBin: text('NORV_CLAUDE_BIN'),
      keepApiKey: env.NORV_CLAUDE_KEEP_API_KEY === '1',
      codexBin: text('NORV_CODEX_BIN'),
      grokBin: text('NORV_GROK_BIN'),
    },
    engine: {
      dataDir,
      usdEur: number('NORV_USD_EUR', 0.86, notZero),
      conciergeModel: text('NORV_CONCIERGE_MODEL') ?? 'haiku',
      defaultModel: text('NORV_MODEL') ?? 'sonnet',
      selfUrl: httpAddress(localHost(host), port),
      waitMs: minutes('NORV_WAIT_MIN', 10),
      warmChatIdleMs: minutes('NORV_WARM_CHAT_MIN', 10),
      containerUrl: text('NORV_CONTAINER_URL') ?? httpAddress(CONTAINER_HOST, port),
      claudeLocation: location === 'container' || location === 'host' ? location : 'auto',
      containerApiKey: env.NORV_CONTAINER_API_KEY === '1',
      llmUpstream: text('NORV_LLM_UPSTREAM'),
      mcpRegistryUrl: text('NORV_MCP_REGISTRY'),
      openAi: {
        url: text('NORV_OPENAI_URL'),
        key: text('OPENAI_API_KEY'),
        speechModel: text('NORV_SPEECH_MODEL'),
        callModel: text('NORV_CALL_STT_MODEL'),
        callUrl: text('NORV_CALL_STT_URL'),
      },
      ollamaUrl: text('NORV_OLLAMA_URL'),
      memory: { requestTimeoutMs: number('NORV_MEMORY_TIMEOUT_MS', 1500, notZero) },
      claudeSkillsDir: text('NORV_CLAUDE_SKILLS_DIR'),
    },
    computers: env.NORV_COMPUTER === 'off' ? null : computers(),
    heartbeatMs:
      env.NORV_HEARTBEAT === 'off'
        ? null
        : Math.min(number('NORV_HEARTBEAT_SEC', 60, notZero) * 1000, LONGEST_TIMER_MS),
    push:
      env.NORV_PUSH === 'off' ? null : { url: text('NORV_PUSH_URL'), accessToken: text('NORV_EXPO_TOKEN') },
    operatesOwnMac: env.NORV_COMPUTER_USE !== 'off',
    relay:
      env.NORV_NOSTR === 'off'
        ? null
        : {
            local: text('NORV_RELAY_URL') ?? 'ws://127.0.0.1:7447',
            public: trimTrailing(text('NORV_RELAY_PUBLIC') ?? '', '/') || null,
            dir: resolve(text('NORV_RELAY_DIR') ?? join(dataDir, 'relay')),
            guard: text('NORV_RELAY_GUARD') ?? null,
          },
    chromiumPath: text('NORV_CHROMIUM_PATH'),
    setupCode: text('NORV_SETUP_CODE') ?? null,
  };
}

function httpAddress(host: string, port: number): string {
  return `http://${host.includes(':') ? `[${host}]` : host}:${port}`;
}

/**
 * The address through which this machine itself reaches a host. A host such as 0.0.0.0 stands for all addresses and
 * can't be connected to.
 */
export function localHost(host: string): string {
  return host === '0.0.0.0' || host === '::' ? '127.0.0.1' : host;
}
