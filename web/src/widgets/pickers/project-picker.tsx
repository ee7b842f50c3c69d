export interface ProjectPickerProps {
  /** A project's id, or empty for none. */
  value: string;
  onChange: (projectId: string) => void;
  /** Neither this project is offered nor what lies below it. */
  exclude?: string | undefined;
  disabled?: boolean;
  className?: string;
}

/** Chooses the project under which another one stands, or none. */
export function ProjectPicker(_: ProjectPickerProps): null {
  return null;
}
