import { sharedValue } from './shared-value.ts';

/**
 * Whether somebody is recording a voice memo on this page. The recording ends when its composer disappears, so the page
 * does not leave the chat by itself meanwhile.
 */
export const recording = sharedValue(false);
