import type { Engine } from '../../engine/index.ts';
import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';

export function register(_route: Route, _engine: Engine, _http: HttpContext): void {}
