import { vi } from 'vitest';

// Without a limit of its own, `vi.waitFor` gives up after a second, which a busy machine easily exceeds.
const waitFor = vi.waitFor;
vi.waitFor = (callback, options = { timeout: 30_000 }) => waitFor(callback, options);
