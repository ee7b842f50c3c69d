/** ISO 8601 text in UTC with milliseconds and a trailing "Z"; compared and ordered as text. */
export type Timestamp = string;
