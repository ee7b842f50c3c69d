import type { Project } from '@norv/shared/records/project';
import { FolderIcon, FolderOpenIcon, LaptopIcon } from '../../ui/icons.ts';

export interface ProjectIconProps {
  project: Pick<Project, 'location'>;
  /** The project's content is unfolded. */
  open?: boolean | undefined;
  className?: string;
}

/** A folder icon, or a device icon for a project in a person's own folder. */
export function ProjectIcon({ project, open, className }: ProjectIconProps) {
  const Glyph = project.location === 'external' ? LaptopIcon : open ? FolderOpenIcon : FolderIcon;
  return <Glyph aria-hidden className={className} />;
}
