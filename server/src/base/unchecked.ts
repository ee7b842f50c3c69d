/** The fields of a type as somebody sent them. Each may be missing or hold any value. */
export type Unchecked<T> = { [Field in keyof T]?: unknown };
