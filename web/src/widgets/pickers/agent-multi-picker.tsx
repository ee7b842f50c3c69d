export interface AgentMultiPickerProps {
  /** Agent ids, in the order in which they were chosen. */
  selection: readonly string[];
  onChange: (agentIds: string[]) => void;
  /** Isn't offered, such as the lead who is chosen elsewhere. */
  exclude?: string | null | undefined;
}

/** Chooses several agents. */
export function AgentMultiPicker(_: AgentMultiPickerProps): null {
  return null;
}
