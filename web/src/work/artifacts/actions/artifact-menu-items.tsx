/*
 * Builds the entries of an artifact's menu from its target and options, in a module that the menus
 * load lazily.
 */
import { ActionList } from '../../../widgets/action-list.tsx';
import { type ArtifactActionOptions, type ArtifactTarget, artifactActions } from './artifact-actions.tsx';

export interface ArtifactMenuItemsProps extends ArtifactActionOptions {
  target: ArtifactTarget;
}

export function ArtifactMenuItems({ target, ...options }: ArtifactMenuItemsProps) {
  return <ActionList actions={artifactActions(target, options)} />;
}
