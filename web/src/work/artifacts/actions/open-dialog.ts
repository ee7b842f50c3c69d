import { sharedValue, useSharedValue } from '../../../client/shared-value.ts';

/** The uses of a page that end or rest with its live state. Only for the dialogs `live-off` and `delete`. */
export interface LiveUses {
  /** The number of read-only links. */
  links?: number;
  /** Whether other systems write to the page through a webhook. */
  hasWebhook?: boolean;
  /** The names of the triggers that wake agents. */
  triggers?: readonly string[];
}

export interface ArtifactDialog extends LiveUses {
  type: 'rename' | 'collaborators' | 'instructions' | 'live-off' | 'delete';
  artifactId: string;
  title: string;
  /** The current text. Only for the dialog `instructions`. */
  instructions?: string;
}

export interface ArtifactDialogProps {
  dialog: ArtifactDialog;
  /** False while the dialog fades out. */
  isOpen: boolean;
}

const current = sharedValue<ArtifactDialog | null>(null);

/**
 * Opens a dialog about an artifact. The dialogs are rendered at the root of the page, because the menu that opens one
 * closes, and its row may be replaced while the person is writing.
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
