/**
 * The compose files of a server, and of a server that has only the relay. Their variables come from `norv.env`.
 *
 * The daemon and Caddy run in the host's network. The daemon can therefore reach the ports that agents' containers
 * publish on the loopback address, and it listens only on Docker's bridge. Agents' containers are started through the
 * host's Docker, so their mounts refer to paths on the host. The data folder therefore has the same path inside the
 * daemon's container.
 */
import { IMAGE_REGISTRY } from '@norv/shared/installation/publisher';
import { CONTAINER_HOST } from '#services/computers/host-gateway.ts';

/** The namespace of the images when `NORV_REGISTRY` is empty. */
export const REGISTRY_DEFAULT = IMAGE_REGISTRY;
/** The revision of the relay's source from which the image `norv-relay` is built. */
export const NOSTREAM_COMMIT = 'd622932a93eba9def37f5d4af0647aa878c81d3c';

const REGISTRY = `\${NORV_REGISTRY:-${REGISTRY_DEFAULT}}`;
const DATA = `\${NORV_DATA_DIR:-/var/lib/norv}`;
const RELAY_PORT = `\${NORV_RELAY_PORT:-7447}`;

const HOW_TO_RUN =
  '# norvd start startet den Stack, norvd stop hält ihn an, norvd logs -f zeigt, was er sagt.';

/** The compose file of a server. */
export function composeYml(): string {
  return `# Von norvd setup erzeugt. Die Werte stehen in norv.env.
${HOW_TO_RUN}
name: norv

${RELAY_DB_SETTINGS}
services:
  norvd:
    image: ${REGISTRY}/norvd:\${NORV_VERSION:?fehlt}
    container_name: norvd
    command: ["run"]
    network_mode: host
    env_file: norv.env
    environment:
      NORV_MODE: server
      NORV_DATA_DIR: ${DATA}
      NORV_RELAY_URL: \${NORV_RELAY_URL:-ws://127.0.0.1:${RELAY_PORT}}
      NORV_RELAY_DIR: ${DATA}/relay
      NORV_COMPUTER_IMAGE: ${REGISTRY}/norv-computer:\${NORV_VERSION}
      NORV_CONTAINER_HOST_GATEWAY: '1'
      NORV_CONTAINER_URL: http://${CONTAINER_HOST}:\${NORV_PORT:-4317}
    volumes:
      - ${DATA}:${DATA}
      - /var/run/docker.sock:/var/run/docker.sock
    depends_on:
      relay:
        condition: service_started
    restart: unless-stopped
    stop_grace_period: 30s

  caddy:
    profiles: ["web"]
${CADDY}
${RELAY}
  ollama:
    profiles: ["memory"]
    image: ollama/ollama:latest
    container_name: norv-ollama
    ports:
      - "127.0.0.1:11434:11434"
    volumes:
      - ollama:/root/.ollama
    restart: unless-stopped

volumes:
  caddy-data:
  caddy-config:
  relay-db:
  ollama:
`;
}

/** The compose file of a server that has only the relay, for daemons with the visibility "invisible". */
export function composeRelayYml(): string {
  return `# Relay-Server für die Sichtbarkeit „unsichtbar“, von norvd setup --relay-only erzeugt. Die Werte stehen in norv.env.
${HOW_TO_RUN}
name: norv

${RELAY_DB_SETTINGS}
services:
  guard:
    image: ${REGISTRY}/norvd:\${NORV_VERSION:?fehlt}
    container_name: norv-guard
    command: ["relay-guard"]
    network_mode: host
    env_file: norv.env
    environment:
      NORV_RELAY_DIR: ${DATA}/relay
    volumes:
      - ${DATA}:${DATA}
    restart: unless-stopped

  caddy:
${CADDY}
${RELAY}
volumes:
  caddy-data:
  caddy-config:
  relay-db:
`;
}

const RELAY_DB_SETTINGS = `x-relay-db: &relay-db
  DB_HOST: relay-db
  DB_PORT: '5432'
  DB_USER: nostream
  DB_PASSWORD: \${NORV_RELAY_DB_PASSWORD:?fehlt}
  DB_NAME: nostream
`;

const CADDY = `    image: caddy:2
    container_name: norv-caddy
    network_mode: host
    volumes:
      - ./Caddyfile:/etc/caddy/Caddyfile:ro
      - caddy-data:/data
      - caddy-config:/config
    restart: unless-stopped
`;

// The password of the cache is passed to its programs through the container's shell and environment, and never as an
// argument in this file.
const RELAY = `  relay:
    image: ${REGISTRY}/norv-relay:\${NORV_VERSION}
    container_name: norv-relay
    user: node:node
    environment:
      <<: *relay-db
      SECRET: \${NORV_RELAY_SECRET:?fehlt}
      RELAY_PORT: '8008'
      NOSTR_CONFIG_DIR: /home/node/.nostr
      DB_MIN_POOL_SIZE: '2'
      DB_MAX_POOL_SIZE: '8'
      READ_REPLICA_ENABLED: 'false'
      REDIS_HOST: relay-cache
      REDIS_PORT: '6379'
      REDIS_USER: default
      REDIS_PASSWORD: \${NORV_RELAY_DB_PASSWORD}
      OTEL_SDK_DISABLED: 'true'
    volumes:
      - ${DATA}/relay:/home/node/.nostr
    ports:
      - "127.0.0.1:${RELAY_PORT}:8008"
    depends_on:
      relay-cache:
        condition: service_healthy
      relay-migrate:
        condition: service_completed_successfully
    restart: unless-stopped
    stop_grace_period: 20s

  relay-migrate:
    image: ${REGISTRY}/norv-relay:\${NORV_VERSION}
    entrypoint: ["sh", "-c", "node_modules/.bin/knex migrate:latest"]
    environment:
      <<: *relay-db
    depends_on:
      relay-db:
        condition: service_healthy
    restart: "no"

  relay-db:
    image: postgres:16-alpine
    environment:
      POSTGRES_DB: nostream
      POSTGRES_USER: nostream
      POSTGRES_PASSWORD: \${NORV_RELAY_DB_PASSWORD}
    volumes:
      - relay-db:/var/lib/postgresql/data
    healthcheck:
      test: ["CMD-SHELL", "pg_isready -U nostream"]
      interval: 3s
      timeout: 3s
      retries: 20
    restart: unless-stopped

  relay-cache:
    image: redis:7-alpine
    environment:
      REDIS_PASSWORD: \${NORV_RELAY_DB_PASSWORD}
    command:
      - sh
      - -c
      - exec redis-server --loglevel warning --requirepass "$$REDIS_PASSWORD" --save ""
    healthcheck:
      test: ["CMD-SHELL", "REDISCLI_AUTH=\\"$$REDIS_PASSWORD\\" redis-cli ping | grep -q PONG"]
      interval: 2s
      timeout: 3s
      retries: 20
    restart: unless-stopped
`;
