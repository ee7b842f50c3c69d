import 'react';

declare module 'react' {
  interface CSSProperties {
    /** Values that a style sheet reads. */
    [name: `--${string}`]: string | number | undefined;
  }
}
