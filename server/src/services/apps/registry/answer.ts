/** The form of the registry's answer. Unknown fields are dropped, and an optional field may be absent or null. */
import * as z from 'zod';

const text = z.string().nullish();
const flag = z.boolean().nullish();
const object = z.record(z.string(), z.unknown()).nullish();

const header = z.object({
  name: z.string(),
  description: text,
  isRequired: flag,
  isSecret: flag,
  value: text,
});

const remote = z.object({
  type: z.string(),
  url: z.string(),
  headers: z.array(header).nullish(),
  variables: object,
});

const server = z.object({
  name: z.string(),
  title: text,
  description: text,
  version: text,
  websiteUrl: text,
  repository: z.object({ url: text }).nullish(),
  remotes: z.array(remote).nullish(),
  // Packages are parsed one by one later, so that an invalid one does not reject the whole answer.
  packages: z.array(z.unknown()).nullish(),
});

export const registryAnswer = z.object({ servers: z.array(z.object({ server, _meta: object })) });

const argumentList = z
  .array(z.object({ type: text, name: text, value: text, default: text, isRequired: flag }))
  .nullish();

export const registryPackage = z.object({
  registryType: z.string(),
  identifier: z.string(),
  version: text,
  runtimeHint: text,
  transport: z.object({ type: z.string() }).nullish(),
  packageArguments: argumentList,
  runtimeArguments: argumentList,
  environmentVariables: z.array(header.extend({ default: text })).nullish(),
});

export type RegistryServer = z.infer<typeof server>;
export type RegistryRemote = z.infer<typeof remote>;
export type RegistryHeader = z.infer<typeof header>;
export type RegistryPackage = z.infer<typeof registryPackage>;
