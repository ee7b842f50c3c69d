/*
 * Registers the routes for the computers that agents work on and for the person's own devices that
 * agents may operate. Agent computers are addressed by a key made from agent and person, which
 * mustAgent returns after checking that the person sees the agent. Starting, stopping and
 * resetting need the computer service and fail with 409 when it is off, whereas taking over and
 * handing back do without it. Controls for own devices go to the connected helpers, and the answer
 * depends on which of them complied.
 */
import { HELPER_CONTROLS } from '@norv/shared/computer-use/settings';
import { NOTE_MAX } from '@norv/shared/limits';
import { isOwner } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { mode } from '#base/mode.ts';
import type { Engine } from '#engine/index.ts';
import { unreachableMachines } from '#engine/place/machines.ts';
import { computerUseDevices } from '#engine/place/ownership.ts';
import { installedApps } from '#services/computer-use/installed-apps.ts';
import { computerUseStatus } from '#services/computer-use/status.ts';
import type { Computers } from '#services/computers/index.ts';
import { computerKey } from '#services/computers/keys.ts';
import { endComputer, handBackScreen, takeOverScreen } from '#services/tasks/screen.ts';
import { writeGuard } from '../access/write-guard.ts';
import { failureText } from '../answers.ts';
import { field, text } from '../body.ts';
import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';

const NO_HELPER = 'Gerade ist kein Rechner mit laufendem Norvd-Helfer verbunden.';

/** Agents' computers. Each person has their own computer of each agent and can't access those of others. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  const { store } = engine;
  const { handBacks, views } = http;
  registerOwnComputer(route, engine, http);

  // Both the access check and the source of the key, so a handler can't reach a computer without
  // it. An agent the person doesn't see gets the same 404 as one that doesn't exist.
  function mustAgent(agentId: string, user: string): string {
    if (!store.seesAgent(agentId, user)) throw new HttpError(404, 'Agent nicht gefunden');
    return computerKey(agentId, user);
  }

  function mustComputer(): Computers {
    if (!engine.computer) throw new HttpError(409, 'Computer abgeschaltet');
    return engine.computer;
  }

  /** Names the machines that a reset has not reached, because logins and files are still there. */
  function refuseIfPartial(key: string): void {
    const names = unreachableMachines(engine, key);
    if (names.length === 0) return;
    throw new HttpError(
      409,
      `Erledigt, aber nicht auf ${joinNames(names)}: Dort besteht gerade keine Verbindung. Wiederhole es, sobald sie wieder da ist.`,
    );
  }

  /** Ends the device's live view of the computer. */
  function endView(request: Parameters<HttpContext['accessOf']>[0], agentId: string): void {
    // Only access by a device has view sessions to end here; for other kinds of access this does
    // nothing.
    const access = http.accessOf(request);
    if (access?.kind === 'device') views.endViewSessions(access.device.id, encodeURIComponent(agentId));
  }

  route('POST', '/api/computer/:agent/start', async ({ params, user }) => {
    const key = mustAgent(params.agent, user);
    return mustComputer().ensure(key, { retry: true }).catch(unavailable);
  });

  route('POST', '/api/computer/:agent/stop', async ({ params, user }) => {
    const key = mustAgent(params.agent, user);
    // Fetched before endComputer, so that a switched-off service is refused before anything is
    // ended.
    const computer = mustComputer();
    await endComputer(engine, key, () => computer.stop(key));
    return computer.info(key);
  });

  route('POST', '/api/computer/:agent/takeover', async ({ params, user }) => {
    const key = mustAgent(params.agent, user);
    // The screen is taken over first: if that fails, the clipboard stays as it was. A failure to
    // empty it afterwards doesn't undo the takeover.
    const taken = await takeOverScreen(engine, key, user);
    // Empty the clipboard, so that content from earlier runs does not reach the person's own device.
    await engine.computer?.clipboard(key, '').catch(() => {});
    return taken;
  });

  route('DELETE', '/api/computer/:agent/view', ({ params, req, user }) => {
    // Called for its 404 alone; the key isn't needed to end a view.
    mustAgent(params.agent, user);
    endView(req, params.agent);
    return { ok: true };
  });

  route('POST', '/api/computer/:agent/hand-back', ({ params, body, req, user }) => {
    const key = mustAgent(params.agent, user);
    const note = text(body, 'note', NOTE_MAX);
    return handBacks.handBack(key, async () => {
      // Empty the clipboard, so that the agent can't read what the person has copied, such as passwords.
      await engine.computer?.clipboard(key, '').catch((error) => {
        // A clipboard that can't be emptied is logged but doesn't stop the hand-back, so the
        // person isn't left holding the screen.
        console.warn(`[norvd] Zwischenablage von ${key} nicht geleert: ${failureText(error).slice(0, 200)}`);
      });
      const handedBack = await handBackScreen(engine, key, note);
      // Comes after the hand-back, so the person keeps the live view if handing back fails.
      endView(req, params.agent);
      return handedBack;
    });
  });

  route('POST', '/api/computer/:agent/reset-profile', async ({ params, user }) => {
    const key = mustAgent(params.agent, user);
    const computer = mustComputer();
    await endComputer(engine, key, () => computer.resetProfile(key)).catch(unavailable);
    // Written before refuseIfPartial, which may throw: the reset has then still happened on the
    // reachable machines and belongs in the log. The user is named only when it isn't the owner.
    store.audit('human', 'computer.profile_reset', params.agent, isOwner(user) ? undefined : { user });
    refuseIfPartial(key);
    return computer.info(key);
  });

  route('POST', '/api/computer/:agent/reset-files', async ({ params, user }) => {
    const key = mustAgent(params.agent, user);
    const computer = mustComputer();
    await endComputer(engine, key, () => computer.resetFiles(key)).catch(unavailable);
    store.audit('human', 'computer.files_reset', params.agent, isOwner(user) ? undefined : { user });
    // Throws 409 although the files are already reset where a connection exists; repeating the
    // request is the intended way to reach the rest.
    refuseIfPartial(key);
    return computer.info(key);
  });
}

/** The person's permissions for agents that use this computer. */
function registerOwnComputer(route: Route, engine: Engine, http: HttpContext): void {
  const { store } = engine;

  route('GET', '/api/computer-use/status', ({ user }) => computerUseStatus(engine.computerUseDevice(user)));

  route('POST', '/api/computer-use/control', async ({ body, req, user }) => {
    // Searching the list, rather than checking the input, gives action the type of a known
    // control; anything else becomes undefined and is refused with 400.
    const action = HELPER_CONTROLS.find((control) => control === field(body, 'action'));
    if (!action) throw new HttpError(400, 'action: pause, resume, stop oder permissions');
    // Pausing and stopping skip the write guard, so agents can be halted even by access that may
    // not write. Resuming and opening permissions must pass it.
    const refusal = action === 'pause' || action === 'stop' ? null : writeGuard(http, req);
    if (refusal) throw new HttpError(403, refusal.text);
    const all = computerUseDevices(engine, user);
    // The page shows one computer, while agents may still operate another one.
    const devices = action === 'permissions' ? all.slice(0, 1) : all;
    // Results keep the order of devices, which is why namesOf can match them by index.
    const done = await Promise.all(devices.map((device) => device.helperControl(action)));
    const namesOf = (isDone: boolean) =>
      joinNames(devices.filter((_, index) => done[index] === isDone).map(({ hello }) => hello.name));
    // Also covers a person without connected devices, because an empty list contains no true.
    if (!done.includes(true)) throw new HttpError(409, NO_HELPER);
    // Logged before the partial failure is reported. With two devices and the results true and
    // false, the log names the first and the 409 names the second.
    store.audit('human', `computer_use.${action}`, null, { device: namesOf(true) });
    if (done.includes(false)) throw new HttpError(409, `Nicht erreicht: ${namesOf(false)}.`);
    return { ok: true };
  });

  route('GET', '/api/computer-use/apps', ({ user }) => {
    // The server's own Mac counts as the person's computer only in local mode and only for the
    // owner.
    const ownMac = process.platform === 'darwin' && mode() === 'local' && isOwner(user);
    return installedApps(engine.computerUseDevice(user), ownMac);
  });
}

/** Converts an error of the container runtime to an answer that shows its message to the person. */
function unavailable(error: unknown): never {
  // Keeps the status of a deliberate HttpError, such as a 409, and turns anything else into 503.
  // It never returns, so a call with .catch(unavailable) keeps the type of its success value.
  throw error instanceof HttpError ? error : new HttpError(503, failureText(error));
}
