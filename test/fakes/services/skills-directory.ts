/** A stand-in for the public skills directory on 127.0.0.1. Point a daemon to it with `NORV_SKILLS_SH`. */
import { once } from 'node:events';
import { createServer } from 'node:http';

export interface FakeSkillsDirectory {
  url: string;
  /** The answer to every search. Tests may replace it. */
  answer: unknown;
  /** The HTTP status of every answer. */
  status: number;
  /** The received queries. */
  queries: (string | null)[];
  close(): void;
}

export interface DirectorySkill {
  id: string;
  skillId: string;
  name?: string | null;
  installs?: number | null;
  source: string;
}

export async function startSkillsDirectory(skills: DirectorySkill[] = []): Promise<FakeSkillsDirectory> {
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', directory.url);
    directory.queries.push(searchParams.get('q'));
    const status = pathname === '/api/search' ? directory.status : 404;
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(JSON.stringify(directory.answer));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const directory: FakeSkillsDirectory = {
    url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`,
    answer: { query: '', skills },
    status: 200,
    queries: [],
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
  return directory;
}
