import { vi } from 'vitest';

// Give `vi.waitFor` and `vi.waitUntil` a longer default limit. Their own is a second, which a busy machine easily
// exceeds.
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options = { timeout: 30_000 }) => waitFor(callback, options);
vi.waitUntil = (callback, options = { timeout: 30_000 }) => waitUntil(callback, options);
