import type { Project } from '@norv/shared/records/project';
import { FolderIcon, FolderOpenIcon, LaptopIcon } from '../../ui/icons.ts';

export interface ProjectIconProps {
  project: Pick<Project, 'location'>;
  /** Its content is in sight. */
  open?: boolean | undefined;
  className?: string;
}

/** A folder, or a device for a folder of somebody's own. */
export function ProjectIcon({ project, open, className }: ProjectIconProps) {
  const Glyph = project.location === 'external' ? LaptopIcon : open ? FolderOpenIcon : FolderIcon;
  return <Glyph aria-hidden className={className} />;
}
