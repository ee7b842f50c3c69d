import { sharedValue, useSharedValue } from '../../../ui/shared-value.ts';

export interface ArtifactDialog {
  type: 'rename' | 'collaborators' | 'instructions' | 'delete';
  artifactId: string;
  title: string;
  /** Only for `instructions`: the text so far. */
  instructions?: string;
}

export interface ArtifactDialogProps {
  dialog: ArtifactDialog;
  /** False while the dialog fades out. */
  isOpen: boolean;
}

const current = sharedValue<ArtifactDialog | null>(null);

/**
 * Opens a dialog about an artifact. All of them stand at the root of the page, because the menu that opens one is gone by
 * then, and the row with the menu may be replaced while the person writes.
 */
export function openArtifactDialog(dialog: ArtifactDialog): void {
  current.set(dialog);
}

export function closeArtifactDialog(): void {
  current.set(null);
}

export function useArtifactDialog(): ArtifactDialog | null {
  return useSharedValue(current);
}
