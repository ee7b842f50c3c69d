/** The steps that a message can give to the stand-ins for agents, which `scenario.mjs` plays. */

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
