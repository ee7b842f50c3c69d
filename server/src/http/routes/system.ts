import { API_VERSION, VERSION } from '@norv/shared/version';
import type { Engine } from '../../engine/index.ts';
import { mode, visibility } from '../../mode.ts';
import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';

export function register(route: Route, _engine: Engine, { options }: HttpContext): void {
  // Scripts, services and tests wait for this one: it asks nobody who could let it wait.
  route('GET', '/api/health', () => {
    const { name, ready, hint } = options.runtimeStatus();
    return { ok: true, version: VERSION, runtime: { name, ready, hint } };
  });

  route('GET', '/api/version', () => ({
    version: VERSION,
    api: API_VERSION,
    mode: mode(),
    visibility: visibility(),
  }));
}
