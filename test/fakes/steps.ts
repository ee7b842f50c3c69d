/** The steps that a message can give to the stand-ins for agents, which `scenario.mjs` plays. */

import { rmSync, writeFileSync } from 'node:fs';

/** Returns the step in which the agent calls a tool. */
export function toolStep(name: string, input: object): string {
  return `#tool ${name} ${JSON.stringify(input)}`;
}

/** Returns the step in which the agent calls one of Norvd's own tools. */
export function ownToolStep(name: string, input: object): string {
  return toolStep(`mcp__norv__${name}`, input);
}

/** Returns the step in which the agent gives a colleague a task. The colleague takes the steps of the brief. */
export function delegateStep(colleague: string, title: string, brief: string): string {
  // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
  return ownToolStep('ask_colleague', { agent: colleague, title, brief, then: 'Ich sage Bescheid.' });
}

/** A step at which an agent waits until the test calls `release`. */
export interface Pause {
  step: string;
  release(): void;
}

/** Creates the file that a pause needs. The agent waits for as long as the file exists. */
export function pauseAt(file: string): Pause {
  writeFileSync(file, '');
  return { step: `#while ${file}`, release: () => rmSync(file, { force: true }) };
}
