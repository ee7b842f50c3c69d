/** Fills the data folder with a busy year of the services: projects, connections, pages and routines. */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { statement } from '../server/src/db/statements.ts';
import { id } from '../server/src/db/store/core.ts';
import type { Store } from '../server/src/db/store/index.ts';
import { serializeProjectMd } from '../server/src/services/projects/project-file.ts';
import { briefingTemplate, memoryTemplate } from '../server/src/services/projects/templates.ts';
import { scaled } from './size.ts';

/**
 * `toolsPerConnection` isn't scaled, so the number of tools follows that of the connections.
 * `livePages` counts within `pages` and adds none.
 */
const SIZES = {
  projects: scaled(200),
  connections: scaled(50),
  toolsPerConnection: 10,
  pages: scaled(500),
  livePages: scaled(50),
  routines: scaled(200),
};

/** The agent and the chat to which a live page or a routine belongs. */
interface Place {
  agentId: string;
  chatId: string;
}

/**
 * Spreads the live pages and routines evenly over `places`. The daemon finds the projects by their folders at its
 * next start.
 */
export function fillServices(store: Store, dataDir: string, places: readonly Place[]): void {
  const workspaceId = store.bootstrap().workspace.id;
  // Wraps around, so with three places item 4 goes to `places[1]`. `places` must not be empty,
  // because `i % 0` is NaN and finds no element.
  const placeOf = (i: number) => places[i % places.length]!;
  for (let i = 0; i < SIZES.projects; i++) writeProject(dataDir, i);
  for (let i = 0; i < SIZES.connections; i++) connect(store, workspaceId, i, placeOf(i).agentId);
  for (let i = 0; i < SIZES.pages; i++) writePage(store, dataDir, i, placeOf(i));
  for (let i = 0; i < SIZES.routines; i++) {
    store.createRoutine({
      workspaceId,
      ...placeOf(i),
      title: `Erinnerung ${i + 1}`,
      kind: 'message',
      text: 'Denk an die Belege.',
      // The schedule is rare, so that no routine is due during a measurement.
      schedule: 'sonntags 03:00',
      alsoAtNight: false,
      messageId: null,
    });
  }
}

/** Writes the folder of a project. */
export function writeProject(dataDir: string, n: number): void {
  // The path and the id depend only on `n`, so a second call with the same number overwrites the
  // two files instead of adding a project.
  const folder = join(dataDir, 'projects', `projekt-${n}`);
  const name = `Projekt ${n}`;
  // The recursive calls also create the project folder itself, which has to exist before the files
  // are written.
  for (const below of ['files', 'results']) mkdirSync(join(folder, below), { recursive: true });
  const header = { id: `prj_${n}`, name, goal: 'Preise vergleichen', members: [], inherits: true };
  writeFileSync(join(folder, 'PROJECT.md'), serializeProjectMd(header, briefingTemplate(header.goal)));
  writeFileSync(join(folder, 'MEMORY.md'), memoryTemplate(name));
}

/** Adds a connection that one agent may use. No server answers at its address. */
function connect({ db }: Store, workspaceId: string, n: number, agentId: string): void {
  const time = new Date().toISOString();
  // The tools and the agent's link refer to this id, so the connection's row is inserted first.
  const connectionId = id('con');
  statement(
    db,
    `INSERT INTO connections (id, workspace_id, slug, name, transport, config, status, health, created, updated)
     VALUES (?, ?, ?, ?, 'http', '{"url":"http://127.0.0.1:4/mcp"}', 'active', 'ok', ?, ?)`,
  ).run(connectionId, workspaceId, `app-${n}`, `App ${n}`, time, time);
  for (let tool = 0; tool < SIZES.toolsPerConnection; tool++) {
    // The tools of a connection differ only in name, `search_0` to `search_9`, and share this
    // schema.
    const schema = { type: 'object', properties: { query: { type: 'string', description: 'Suchwort' } } };
    statement(
      db,
      `INSERT INTO tools (id, connection_id, name, description, input_schema, risk, effect, schema_hash, first_seen,
         last_seen)
       VALUES (?, ?, ?, 'Sucht in den Einträgen und gibt die passenden zurück.', ?, 'read', 'read', '', ?, ?)`,
    ).run(id('tool'), connectionId, `search_${tool}`, JSON.stringify(schema), time, time);
  }
  // This row ties the connection to its one agent.
  statement(db, 'INSERT INTO agent_connections (agent_id, connection_id, created) VALUES (?, ?, ?)').run(
    agentId,
    connectionId,
    time,
  );
}

/**
 * Writes the HTML below the agent's work folder and records its path. The record and the file must
 * agree, so both use the same `path` and `html`.
 */
function writePage(store: Store, dataDir: string, n: number, { agentId, chatId }: Place): void {
  const artifactId = id('art');
  const folder = join(dataDir, 'work', agentId, 'artifacts', artifactId);
  const path = join(folder, 'v1.html');
  const html = `<!doctype html><title>Übersicht ${n}</title><h1>Übersicht ${n}</h1>`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, html);
  const page = { id: artifactId, agentId, chatId, title: `Übersicht ${n}`, kind: 'html', path } as const;
  // Counts bytes and not characters: each of the two "Ü" takes two bytes in UTF-8, so the size is
  // two more than `html.length`.
  store.createArtifact({ ...page, bytes: Buffer.byteLength(html) });
  // Pages are numbered from 0, so exactly the first `livePages` of them go on to get data. The
  // others stay plain files with a record.
  if (n >= SIZES.livePages) return;
  // The key `belege` is also the name under which the data is inserted below. Change both
  // together.
  store.setArtifactLive(artifactId, { datasets: { belege: { description: 'Offene Belege' } } });
  // Fifty rows of sample data, the same for each live page. Row 3 is `nummer` 3 with `betrag`
  // 37.5.
  const value = JSON.stringify(Array.from({ length: 50 }, (_, row) => ({ nummer: row, betrag: row * 12.5 })));
  statement(
    store.db,
    `INSERT INTO artifact_data (artifact_id, name, value, bytes, origin, updated) VALUES (?, 'belege', ?, ?, 'agent', ?)`,
  ).run(artifactId, value, Buffer.byteLength(value), new Date().toISOString());
}
