import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/**
 * A git host with real bare repositories. Put `bin` first on the PATH, and every `ssh` leads here: without a key as the
 * person themselves, and with one only to the repositories at which it was entered. Over HTTP it is a GitHub.
 */
export interface GitHost {
  /** The folder with the program `ssh`. */
  bin: string;
  /** Its origin as a website and as a REST interface. */
  url: string;
  /** Whose token GitHub accepts, and what that account may do. */
  accounts: Map<string, 'write' | 'read' | 'none'>;
  /** Runs with each request over HTTP. */
  onRequest: (() => void) | null;
  /** Commits files to a repository such as `firma/app`, which the first push creates, and returns the commit. */
  push(repository: string, files: Record<string, HostFile>): string;
  git(repository: string, ...args: string[]): string;
  /** Enters a public key at a repository. */
  addKey(repository: string, publicKey: string): void;
  /** Refuses every push with this text; null accepts them again. */
  refuse(text: string | null): void;
  /** The arguments of each `ssh` with a key, after the key file's mode. */
  sshCalls(): string[];
  close(): void;
}

/** The text of a file, a symbolic link, or the commit of a submodule. Null removes a file. */
export type HostFile = string | null | { link: string } | { commit: string };

export async function startGitHost(): Promise<GitHost> {
  const root = mkdtempSync(join(tmpdir(), 'norv-git-host-'));
  const [bin, keys, log, refusal] = ['bin', 'keys', 'ssh.log', 'refusal'].map((name) => join(root, name)) as [
    string,
    string,
    string,
    string,
  ];
  const bare = (repository: string) => join(root, 'public', `${repository}.git`);
  const work = (repository: string) => join(root, 'work', repository);
  const env = { PATH: process.env.PATH, HOME: root, GIT_CONFIG_NOSYSTEM: '1' };
  const gitIn = (folder: string, args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Mia', '-c', 'user.email=mia@example.org', ...args], {
      cwd: folder,
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
    }).trim();
  for (const folder of [bin, join(root, 'public')]) mkdirSync(folder, { recursive: true });
  writeFileSync(keys, '');
  writeFileSync(log, '');
  writeFileSync(join(bin, 'ssh'), sshProgram({ root, keys, log }));
  chmodSync(join(bin, 'ssh'), 0o755);

  const accounts: GitHost['accounts'] = new Map();
  const server = createServer((request, answer) => {
    host.onRequest?.();
    const path = new URL(request.url ?? '/', 'http://host').pathname;
    if (path.startsWith('/repos/')) {
      const right = accounts.get(request.headers.authorization?.replace('Bearer ', '') ?? '') ?? 'none';
      answer.statusCode = right === 'none' ? 404 : 200;
      answer.end(JSON.stringify({ permissions: { push: right === 'write' } }));
      return;
    }
    const [, credentials = ''] = request.headers.authorization?.split(' ') ?? [];
    const token = Buffer.from(credentials, 'base64').toString().replace('x-access-token:', '');
    if (accounts.has(token)) return serveGit(join(root, 'public'), request, answer);
    answer.writeHead(401, { 'www-authenticate': 'Basic realm="GitHub"' }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  const host: GitHost = {
    bin,
    onRequest: null,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    accounts,
    git: (repository, ...args) => gitIn(bare(repository), args),
    push(repository, files) {
      const folder = work(repository);
      if (mkdirSync(folder, { recursive: true })) {
        mkdirSync(bare(repository), { recursive: true });
        gitIn(bare(repository), ['init', '-q', '--bare', '-b', 'main']);
        gitIn(bare(repository), ['config', 'http.receivepack', 'true']);
        const hook = join(bare(repository), 'hooks/pre-receive');
        writeFileSync(hook, `#!/bin/sh\nif [ -e '${refusal}' ]; then cat '${refusal}' >&2; exit 1; fi\n`);
        chmodSync(hook, 0o755);
        gitIn(folder, ['init', '-q', '-b', 'main']);
        gitIn(folder, ['remote', 'add', 'origin', bare(repository)]);
      }
      for (const [name, content] of Object.entries(files)) {
        const path = join(folder, name);
        rmSync(path, { recursive: true, force: true });
        if (content === null) continue;
        mkdirSync(dirname(path), { recursive: true });
        if (typeof content === 'string')
          writeFileSync(path, content, { mode: name.endsWith('.sh') ? 0o755 : 0o644 });
        else if ('link' in content) symlinkSync(content.link, path);
        else {
          mkdirSync(path);
          gitIn(folder, ['update-index', '--add', '--cacheinfo', `160000,${content.commit},${name}`]);
        }
      }
      gitIn(folder, ['add', '-A', '-f', '.']);
      gitIn(folder, ['commit', '-q', '--allow-empty', '-m', 'Änderung']);
      gitIn(folder, ['push', '-q', 'origin', 'main']);
      return gitIn(folder, ['rev-parse', 'HEAD']);
    },
    addKey(repository, publicKey) {
      const [type, key] = publicKey.split(' ');
      writeFileSync(keys, `${repository}.git ${type} ${key}\n`, { flag: 'a' });
    },
    refuse(text) {
      rmSync(refusal, { force: true });
      if (text !== null) writeFileSync(refusal, `${text}\n`);
    },
    sshCalls: () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []),
    close() {
      server.closeAllConnections();
      server.close();
      rmSync(root, { recursive: true, force: true, maxRetries: 10 });
    },
  };
  return host;
}

function sshProgram({ root, keys, log }: { root: string; keys: string; log: string }): string {
  return `#!/bin/sh
all="$*"
while [ $# -gt 0 ]; do
  [ "$1" = -i ] && key=$2
  last=$1
  shift
done
if [ -n "$key" ]; then
  echo "$(stat -c %a "$key") $all" >> '${log}'
  repository=$(echo "$last" | cut -d "'" -f 2)
  public=$(ssh-keygen -y -f "$key" | cut -d ' ' -f 1,2)
  if ! grep -qxF "$repository $public" '${keys}'; then
    printf 'git@host: Permission denied (publickey).\\r\\n' >&2
    exit 255
  fi
fi
cd '${root}/public' && eval "git \${last#git-}"
`;
}

/** Answers through git's own CGI program. */
function serveGit(projects: string, request: IncomingMessage, answer: ServerResponse): void {
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://host');
  const child = spawn('git', ['http-backend'], {
    env: {
      PATH: process.env.PATH,
      HOME: projects,
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_PROJECT_ROOT: projects,
      GIT_HTTP_EXPORT_ALL: '1',
      PATH_INFO: pathname,
      QUERY_STRING: searchParams.toString(),
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: request.headers['content-type'] ?? '',
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
      GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
    },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  request.pipe(child.stdin);
  const chunks: Buffer[] = [];
  child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk));
  child.on('close', () => {
    const output = Buffer.concat(chunks);
    const end = output.indexOf('\r\n\r\n');
    for (const line of output.subarray(0, end).toString().split('\r\n')) {
      const [name = '', value = ''] = line.split(': ');
      if (name === 'Status') answer.statusCode = Number.parseInt(value, 10);
      else if (name) answer.setHeader(name, value);
    }
    answer.end(output.subarray(end + 4));
  });
}
