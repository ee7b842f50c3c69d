import { sharedValue } from '../ui/shared-value.ts';

/** Whether a screen covers the whole page. Sidebar and navigation then take neither clicks nor keys. */
export const pageCovered = sharedValue(false);
