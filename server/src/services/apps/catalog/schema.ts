/** The format of the files in `server/catalog/apps`. `app.schema.json` beside that folder is generated from it. */
import { EFFECTS } from '@norv/shared/records/approval';
import * as z from 'zod';
import { BUILTIN_SERVER_IDS } from '../builtin/ids.ts';

const CATEGORIES = [
  'Entwicklung',
  'Daten',
  'Produktivität',
  'Kommunikation',
  'Recherche',
  'Marketing',
  'Design',
  'Finanzen',
  'Infrastruktur',
  'KI',
] as const;

const httpsUrl = z.url().refine((url) => url.startsWith('https://'), 'nur https');
const label = z.string().min(1).max(60);
const note = (max: number) => z.string().max(max).optional();

const transportSchema = () =>
  z.discriminatedUnion('type', [
    z.strictObject({ type: z.literal('http'), url: httpsUrl }),
    z.strictObject({
      type: z.literal('stdio'),
      command: z.string().min(1),
      args: z.array(z.string()).min(1),
    }),
    // `api` is only displayed. The built-in server defines its own address.
    z.strictObject({ type: z.literal('internal'), server: z.enum(BUILTIN_SERVER_IDS), api: httpsUrl }),
  ]);

const secretDefSchema = () =>
  z.strictObject({
    key: z.string().regex(/^[A-Z][A-Z0-9_]*$/, 'KEY in Großbuchstaben'),
    label,
    helpUrl: httpsUrl.optional(),
    hint: note(200),
    optional: z.boolean().default(false),
    location: z.enum(['header', 'env', 'query']),
    /** The name of the header, variable or query parameter. */
    name: z.string().min(1).max(80),
    prefix: note(40),
    /** `basic`: the value is "user:token" and is sent in Base64. */
    format: z.literal('basic').optional(),
  });

const optionDefSchema = () =>
  z
    .strictObject({
      id: z.string().regex(/^[a-z][a-z0-9_]*$/),
      label,
      description: note(200),
      kind: z.enum(['toggle', 'text']),
      default: z.union([z.boolean(), z.string()]).optional(),
      header: z.string().optional(),
      query: z.string().optional(),
      env: z
        .string()
        .regex(/^[A-Za-z_][A-Za-z0-9_]*$/, 'Env-/Header-Name')
        .optional(),
      /** The text that a switched-on toggle sends; "true" without one. */
      value: z.string().optional(),
    })
    .refine(({ header, query, env }) => header || query || env, 'Option braucht header, query oder env');

const oauthDefSchema = () =>
  z.strictObject({
    /** False: the provider offers no dynamic client registration. */
    dcr: z.boolean().optional(),
    scopes: z.array(z.string().min(1)).optional(),
    /** Further parameters of the authorization URL. */
    parameter: z.record(z.string(), z.string()).optional(),
    /** False: no `resource` parameter is sent. */
    resource: z.boolean().optional(),
    /** Fixed endpoints, used instead of discovery. */
    endpoints: z
      .strictObject({
        issuer: httpsUrl,
        authorization: httpsUrl,
        token: httpsUrl,
        revocation: httpsUrl.optional(),
      })
      .optional(),
    /** The provider whose built-in client serves connections without an own OAuth app. */
    default: z.enum(['google', 'github']).optional(),
    clientHelp: httpsUrl.optional(),
    clientHint: note(240),
  });

const appFieldsSchema = () =>
  z.strictObject({
    $schema: z.string().optional(),
    schemaVersion: z.literal(1),
    id: z.string().regex(/^[a-z0-9][a-z0-9-]*$/),
    name: z.string().min(1).max(40),
    description: z.string().min(10).max(120),
    category: z.enum(CATEGORIES),
    source: z.enum(['official', 'community']),
    docs: httpsUrl,
    featured: z.boolean().default(false),
    /** The slug in the logo manifest, if it is not the id. */
    brand: z
      .string()
      .regex(/^[a-z0-9-]+$/)
      .optional(),
    available: z.boolean().default(true),
    reason: note(160),
    hint: note(240),
    auth: z.enum(['token', 'none', 'oauth']).default('token'),
    oauth: oauthDefSchema().optional(),
    searchTerms: z.array(z.string()).default([]),
    transport: transportSchema(),
    secrets: z.array(secretDefSchema()),
    options: z.array(optionDefSchema()).default([]),
    /**
     * Effects by a glob over the tool's name. The first matching pattern decides. For a local app it also decides the
     * risk, whatever the server says.
     */
    effects: z.record(z.string(), z.enum(EFFECTS)).optional(),
  });

export type AppDef = z.infer<ReturnType<typeof appFieldsSchema>>;
export type CatalogAppDef = Omit<AppDef, '$schema' | 'schemaVersion'>;
export type CatalogSecretDef = z.infer<ReturnType<typeof secretDefSchema>>;
export type CatalogOptionDef = z.infer<ReturnType<typeof optionDefSchema>>;
export type CatalogOAuthDef = z.infer<ReturnType<typeof oauthDefSchema>>;

/** The rules across fields, each as its message and the condition that violates it. */
const RULES: [message: string, isViolated: (app: AppDef) => boolean][] = [
  ['available: false braucht einen reason', (app) => !app.available && !app.reason],
  [
    'OAuth-Apps haben keine secrets (das Token kommt aus der Anmeldung)',
    (app) => app.auth === 'oauth' && app.secrets.length > 0,
  ],
  ['OAuth nur mit http- oder internem Transport', (app) => app.auth === 'oauth' && isLocal(app)],
  [
    'internal: feste oauth.endpoints nötig (keine Discovery)',
    (app) => app.transport.type === 'internal' && !app.oauth?.endpoints,
  ],
  ['oauth nur bei auth: "oauth"', (app) => app.oauth !== undefined && app.auth !== 'oauth'],
  [
    'auth "token" braucht mindestens ein Secret',
    (app) => app.auth === 'token' && app.available && app.secrets.length === 0,
  ],
  [
    'stdio: Secrets nur als env',
    (app) => isLocal(app) && app.secrets.some(({ location }) => location !== 'env'),
  ],
];

/** Built on first use. A start with an unchanged catalogue does not need the schema. */
export const AppDefSchema = z.lazy(() => appFieldsSchema().superRefine(checkRules));

function checkRules(app: AppDef, context: z.RefinementCtx): void {
  for (const [message, isViolated] of RULES) if (isViolated(app)) context.addIssue(message);
  const keys = app.secrets.map(({ key }) => key);
  for (const key of new Set(keys.filter((key, index) => keys.indexOf(key) < index))) {
    context.addIssue(`Secret doppelt: ${key}`);
  }
}

function isLocal(app: AppDef): boolean {
  return app.transport.type === 'stdio';
}
