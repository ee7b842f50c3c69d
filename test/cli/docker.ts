/**
 * A real container engine in a box: podman behind the real Docker Compose, in place of the box's stand-in `docker`. The
 * stack's images are small ones that only sleep, so tests see which services run and with which settings.
 */
import { join } from 'node:path';
import { IMAGE_REGISTRY } from '@norv/shared/installation/publisher';
import { DEPLOYMENT_PROGRAMS } from '../../tools/deployment-programs.mjs';
import type { Box } from './box.ts';

const VERSION = '0.39.0';
const IMAGES = [
  ...['norvd', 'norv-relay', 'norv-computer'].map((name) => `${IMAGE_REGISTRY}/${name}:${VERSION}`),
  ...['caddy:2', 'postgres:16-alpine', 'redis:7-alpine', 'ollama/ollama:latest'].map(
    (name) => `docker.io/${name.includes('/') ? '' : 'library/'}${name}`,
  ),
];
const CONTAINER_TOOLS = join(import.meta.dirname, '../containers');

/** Installs the container engine in the box. Returns a function that runs podman and returns its output. */
export async function giveDocker(box: Box): Promise<(...args: string[]) => Promise<string>> {
  const storage = `${box.home}/storage.conf`;
  const env = {
    CONTAINERS_CONF: join(CONTAINER_TOOLS, 'containers.conf'),
    CONTAINERS_STORAGE_CONF: storage,
  };
  box.write(
    storage,
    `[storage]\ndriver = "vfs"\ngraphroot = "${box.home}/images"\nrunroot = "${box.home}/containers"\n`,
  );
  await box.run(['rm', `${box.home}/bin/docker`]);
  box.write(
    `${box.home}/bin/docker`,
    `#!/bin/sh
export CONTAINERS_STORAGE_CONF=${storage}
[ "$1" != compose ] && exec ${CONTAINER_TOOLS}/docker.sh "$@"
shift
exec ${DEPLOYMENT_PROGRAMS.compose} "$@"
`,
    0o755,
  );

  const podman = async (...args: string[]) => {
    const { code, out, err } = await box.run(['podman', ...args], { env });
    if (code !== 0) throw new Error(`podman ${args.join(' ')}: ${err}`);
    return out;
  };
  const { code, err } = await box.run(['sh', '-c', BUILD_IMAGE, 'sh', DEPLOYMENT_PROGRAMS.busybox], { env });
  if (code !== 0) throw new Error(err);
  await podman('tag', 'localhost/sleeping', ...IMAGES);
  box.start(['podman', 'system', 'service', '--time', '0', 'unix:///run/docker.sock'], { env });
  // Run the health checks here, on which other services wait. podman leaves them to systemd, which the box doesn't
  // have.
  box.start(['sh', '-c', CHECK_HEALTH], { env });
  return podman;
}

const BUILD_IMAGE = `
set -e
folder=$(mktemp -d)
chmod 755 $folder
mkdir -p $folder/bin $folder/etc $folder/tmp $folder/node_modules/.bin
cp "$1" $folder/bin/busybox
for name in sh sleep env grep; do ln -s busybox $folder/bin/$name; done
printf '#!/bin/sh\\necho PONG\\n' > $folder/bin/redis-cli
printf '#!/bin/sh\\n' > $folder/bin/pg_isready
printf '#!/bin/sh\\n' > $folder/node_modules/.bin/knex
printf '#!/bin/sh\\ntrap exit TERM\\nsleep 1d & wait\\n' > $folder/bin/wait-for-ever
chmod +x $folder/bin/* $folder/node_modules/.bin/knex
echo 'node:x:1000:1000::/:/bin/sh' > $folder/etc/passwd
echo 'node:x:1000:' > $folder/etc/group
tar -C $folder -c . | podman import -q --change 'ENTRYPOINT ["/bin/wait-for-ever"]' - localhost/sleeping
`;

const CHECK_HEALTH = `
while sleep 0.3; do
  for name in $(podman ps --filter health=starting --format '{{.Names}}'); do podman healthcheck run $name; done
done
`;
