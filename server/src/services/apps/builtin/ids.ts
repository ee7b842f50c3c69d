/** The servers that a catalogue entry with the transport `internal` may name. */
export const BUILTIN_SERVER_IDS = ['google-gmail', 'google-calendar', 'google-drive'] as const;

export type BuiltinServerId = (typeof BUILTIN_SERVER_IDS)[number];
