import type { NewConnection, SecretChoice } from '@norv/shared/api/apps';
import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import type { SecretInfo } from '@norv/shared/records/vault';
import { quoteCommand, splitCommand } from './command-words.ts';
import {
  commandVariables,
  type EnvVariable,
  isVariableName,
  lacksValue,
  namedVariables,
  variablesInput,
} from './env-variables.ts';

/** The ways to describe a custom app. */
export type ConnectKind = 'paste' | 'url' | 'command' | 'claude';

/** One secret in the form: chosen from the vault or typed. Initially neither is set. */
export type SecretEntry = { secretId?: string; value?: string };

export interface OAuthClientEntry {
  clientId: string;
  clientSecret: string;
}

/** All input of the form that connects an app. */
export interface ConnectForm {
  /** The template that filled the form, whose hint is shown. */
  template: AppTemplate | null;
  kind: ConnectKind;
  /** The pasted text from a README, and the servers found in it if there are several. */
  pasted: string;
  found: readonly AppTemplate[];
  name: string;
  url: string;
  /** The authentication of a custom server. */
  access: 'token' | 'oauth';
  header: { name: string; prefix: string };
  secrets: Record<string, SecretEntry>;
  options: Record<string, boolean | string>;
  command: string;
  variables: EnvVariable[];
  client: OAuthClientEntry;
  usesOwnClient: boolean;
}

export type ConnectAction =
  | { type: 'change'; values: Partial<ConnectForm> }
  | { type: 'secret'; key: string; entry: SecretEntry }
  /** The vault's secrets have been loaded. */
  | { type: 'preselect'; app: CatalogApp; secrets: readonly SecretInfo[] }
  | { type: 'apply'; template: AppTemplate };

export interface SecretFieldDef {
  key: string;
  label: string;
  helpUrl: string | null;
  hint: string | null;
  optional: boolean;
}

/** The token field of a custom server. */
const OWN_TOKEN: SecretFieldDef = {
  key: 'TOKEN',
  label: 'Token',
  helpUrl: null,
  hint: 'Wird als Header gesendet — leer lassen, wenn der Server keinen braucht.',
  optional: true,
};

export function initialForm(app: CatalogApp | undefined, template: AppTemplate | undefined): ConnectForm {
  const empty: ConnectForm = {
    template: null,
    kind: 'paste',
    pasted: '',
    found: [],
    name: '',
    url: '',
    access: 'token',
    header: { name: 'Authorization', prefix: 'Bearer ' },
    secrets: {},
    options: Object.fromEntries(app?.options.map((option) => [option.id, option.default]) ?? []),
    command: '',
    variables: [],
    client: { clientId: '', clientSecret: '' },
    usesOwnClient: needsOwnClient(app),
  };
  return template ? withTemplate(empty, template) : empty;
}

export function connectReducer(form: ConnectForm, action: ConnectAction): ConnectForm {
  switch (action.type) {
    case 'change':
      return { ...form, ...action.values };
    case 'secret':
      return { ...form, secrets: { ...form.secrets, [action.key]: action.entry } };
    case 'preselect': {
      const secrets = { ...form.secrets };
      for (const { key } of action.app.secrets) {
        // A key that another connection uses belongs to its account, which is seldom the one that is now added.
        const known = action.secrets.find((secret) => secret.key === key && secret.usages.length === 0);
        // The person may have typed a value before the vault's secrets were loaded.
        if (known && !Object.hasOwn(secrets, key)) secrets[key] = { secretId: known.id };
      }
      return { ...form, secrets };
    }
    case 'apply':
      return withTemplate(form, action.template);
  }
}

function withTemplate(form: ConnectForm, template: AppTemplate): ConnectForm {
  const { name, command } = template;
  const filled = { ...form, template, name, found: [] };
  if (template.kind === 'command' && command) {
    return {
      ...filled,
      kind: 'command',
      command: quoteCommand(command),
      variables: commandVariables(command),
    };
  }
  return {
    ...filled,
    kind: 'url',
    url: template.url ?? '',
    access: template.mode ?? 'token',
    header: template.header ?? form.header,
    secrets: template.token ? { TOKEN: { value: template.token } } : {},
  };
}

/** Whether the person must first register their own OAuth app with the provider. */
export function needsOwnClient(app: CatalogApp | undefined): boolean {
  return app?.oauth?.ownApp === 'required';
}

export function usesOAuth(form: ConnectForm, app: CatalogApp | undefined): boolean {
  return app ? app.auth === 'oauth' : form.kind === 'url' && form.access === 'oauth';
}

export function isLocalCommand(form: ConnectForm, app: CatalogApp | undefined): boolean {
  return !app && form.kind === 'command';
}

/** The secrets that the form must ask for. */
export function secretFields(form: ConnectForm, app: CatalogApp | undefined): readonly SecretFieldDef[] {
  if (usesOAuth(form, app)) return [];
  if (app) return app.secrets;
  return form.kind === 'url' ? [OWN_TOKEN] : [];
}

/** Whether required input is missing. */
export function isIncomplete(form: ConnectForm, app: CatalogApp | undefined, isOwner: boolean): boolean {
  const lacksSecret = secretFields(form, app).some(({ key, optional }) => {
    const entry = form.secrets[key];
    return !optional && !entry?.secretId && !entry?.value?.trim();
  });
  if (lacksSecret) return true;
  const asksForClient = usesOAuth(form, app) && (form.usesOwnClient || needsOwnClient(app));
  if (asksForClient && !form.client.clientId.trim()) return true;
  if (app) return false;
  switch (form.kind) {
    case 'paste':
    case 'claude':
      return true;
    case 'url':
      return !form.url.trim();
    case 'command':
      return (
        !isOwner ||
        splitCommand(form.command).length === 0 ||
        form.variables.some(lacksValue) ||
        namedVariables(form.variables).some(({ name }) => !isVariableName(name))
      );
  }
}

/** Converts the form to the request that creates the connection. */
export function connectionRequest(form: ConnectForm, app: CatalogApp | undefined): NewConnection {
  const name = form.name.trim();
  const named = name ? { name } : {};
  if (isLocalCommand(form, app)) {
    const [command = '', ...args] = splitCommand(form.command);
    return { ...named, command: { command, args, env: variablesInput(form.variables) } };
  }
  const isOAuth = usesOAuth(form, app);
  const clientId = form.client.clientId.trim();
  const clientSecret = form.client.clientSecret.trim();
  return {
    appId: app?.id ?? null,
    ...named,
    ...(!app && { url: form.url.trim() }),
    options: form.options,
    secrets: isOAuth ? {} : chosenSecrets(form.secrets),
    ...(!app && !isOAuth && { authHeader: form.header }),
    auth: isOAuth ? 'oauth' : 'token',
    oauthClient:
      isOAuth && form.usesOwnClient && clientId ? { clientId, clientSecret: clientSecret || null } : null,
  };
}

function chosenSecrets(secrets: ConnectForm['secrets']): Record<string, SecretChoice> {
  const chosen: Record<string, SecretChoice> = {};
  for (const [key, { secretId, value }] of Object.entries(secrets)) {
    if (secretId) chosen[key] = { secretId };
    else if (value?.trim()) chosen[key] = { value };
  }
  return chosen;
}
