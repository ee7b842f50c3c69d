import { sharedValue } from '../client/shared-value.ts';

/** Whether a screen covers the whole page. Sidebar and navigation are then inert. */
export const pageCovered = sharedValue(false);
