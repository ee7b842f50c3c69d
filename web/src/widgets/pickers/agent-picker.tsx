export interface AgentPickerProps {
  /** An agent's id, or empty for nobody. */
  value: string;
  onChange: (agentId: string) => void;
  /** What stands there, and in the list, for nobody. */
  emptyText?: string;
  /** Offers these agents alone, in this order. */
  only?: readonly string[] | undefined;
  disabled?: boolean;
  /** Of the button, for a label that points at it. */
  id?: string;
  className?: string;
}

/** Chooses one agent, or nobody. */
export function AgentPicker(_: AgentPickerProps): null {
  return null;
}
