/**
 * The contract of the JSON interface. Each domain's file lists its routes with path, answer, query, and the body as
 * clients send it. The daemon's `route` and the calls of page and command line take their types from here, so that a
 * changed answer fails the type check on both sides.
 *
 * These are types only. The daemon still checks what arrives, with the readers in `server/src/http/body.ts`.
 */

import type { AgentFileRoutes } from './agent-files.ts';
import type { AgentRoutes } from './agents.ts';
import type { AppRoutes } from './apps.ts';
import type { ArtifactRoutes } from './artifacts.ts';
import type { AttachmentRoutes } from './attachments.ts';
import type { CardRoutes } from './cards.ts';
import type { ChatRoutes } from './chats.ts';
import type { ComputerRoutes } from './computers.ts';
import type { DepartmentRoutes } from './departments.ts';
import type { DeviceRoutes } from './devices.ts';
import type { FileRoutes } from './files.ts';
import type { HarnessRoutes } from './harness.ts';
import type { LiveArtifactRoutes } from './live-artifacts.ts';
import type { MemoryRoutes } from './memory.ts';
import type { MissionRoutes } from './missions.ts';
import type { PeopleRoutes } from './people.ts';
import type { ProjectRoutes } from './projects.ts';
import type { RoundRoutes } from './rounds.ts';
import type { RoutineRoutes } from './routines.ts';
import type { RuleRoutes } from './rules.ts';
import type { SettingsRoutes } from './settings.ts';
import type { SkillRoutes } from './skills.ts';
import type { SystemRoutes } from './system.ts';
import type { TaskRoutes } from './tasks.ts';
import type { VaultRoutes } from './vault.ts';
import type { VoiceRoutes } from './voices.ts';

/** All routes, by method and path. */
interface ApiRoutes
  extends AgentFileRoutes,
    AgentRoutes,
    AppRoutes,
    ArtifactRoutes,
    AttachmentRoutes,
    CardRoutes,
    ChatRoutes,
    ComputerRoutes,
    DepartmentRoutes,
    DeviceRoutes,
    FileRoutes,
    HarnessRoutes,
    LiveArtifactRoutes,
    MemoryRoutes,
    MissionRoutes,
    PeopleRoutes,
    ProjectRoutes,
    RoundRoutes,
    RoutineRoutes,
    RuleRoutes,
    SettingsRoutes,
    SkillRoutes,
    SystemRoutes,
    TaskRoutes,
    VaultRoutes,
    VoiceRoutes {}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** A route as the contract names it, such as `GET /api/projects/:id`. */
type RouteName = keyof ApiRoutes;

/** The paths of the routes with this method. */
export type PathOf<M extends Method> = {
  [Name in RouteName]: Name extends `${M} ${infer Path}` ? Path : never;
}[RouteName];

export type NameOf<M extends Method, Path extends string> = `${M} ${Path}` & RouteName;

export type Answer<Name extends RouteName> = ApiRoutes[Name]['answer'];

/**
 * Calls the routes with one method. After the path follow the values for the path and the query, and then the body:
 * `patch('/api/projects/:id', { id }, { name })`.
 */
export type Caller<M extends Method> = <Path extends PathOf<M>>(
  path: Path,
  ...args: RequestArgs<NameOf<M, Path>>
) => Promise<Answer<NameOf<M, Path>>>;

/** The names of the parameters in a path such as `/api/agents/:id/files/:file`. */
export type ParamName<Path extends string> = Path extends `${infer Part}/${infer Rest}`
  ? ParamName<Part> | ParamName<Rest>
  : Path extends `:${infer Name}`
    ? Name
    : never;

/** The names of a route's query parameters. */
export type QueryName<Name extends RouteName> = ApiRoutes[Name] extends { query: infer Query }
  ? keyof Query & string
  : never;

/**
 * The arguments of a call after the path: first the parameters in the path together with the query, then the body. A
 * route without one of them has no such argument.
 */
type RequestArgs<Name extends RouteName> = [...ValueArgs<Name>, ...BodyArgs<Name>];

type ValueArgs<Name extends RouteName> = [ParamName<Name>] extends [never]
  ? ApiRoutes[Name] extends { query: infer Query }
    ? Partial<Query> extends Query
      ? [query?: Query]
      : [query: Query]
    : []
  : [params: Record<ParamName<Name>, string> & QueryOf<Name>];

type QueryOf<Name extends RouteName> = ApiRoutes[Name] extends { query: infer Query } ? Query : unknown;

type BodyArgs<Name extends RouteName> = ApiRoutes[Name] extends { body: infer Body } ? [body: Body] : [];
