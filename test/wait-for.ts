import { vi } from 'vitest';

// Give `vi.waitFor` a longer default limit. Its own is a second, which a busy machine easily exceeds.
const waitFor = vi.waitFor;
vi.waitFor = (callback, options = { timeout: 30_000 }) => waitFor(callback, options);
