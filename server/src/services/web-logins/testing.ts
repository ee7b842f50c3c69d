import { OWNER_ID } from '@norv/shared/team/people';
import type { WebLogin } from '@norv/shared/web-logins/records';
import type { Credentials, FillResult, LoginPage, WebLoginFiller } from './filler/types.ts';
import type { WebLogins } from './index.ts';

export const PASSWORD = 'Zebra-4711-geheim';

/** Creates a valid entry for example.com, unless `values` say otherwise. */
export function addLogin(webLogins: WebLogins, values: object = {}, userId = OWNER_ID): WebLogin {
  const valid = { domain: 'example.com', username: 'ada@post.example', password: PASSWORD, level: 'free' };
  return webLogins.create(userId, { ...valid, ...values });
}

/** A filler without a browser, which records its calls. */
export class FakeFiller implements WebLoginFiller {
  isRunning = true;
  state: LoginPage['state'] = 'form';
  result: FillResult = { kind: 'ok' };
  openTabs = 0;
  readonly opened: string[] = [];
  readonly typed: Credentials[] = [];
  readonly wiped: [key: string, hosts: readonly string[]][] = [];
  /** `duringFill` is called in the middle of a fill, and `duringWipe` is awaited in the middle of a wipe. */
  duringFill = () => {};
  duringWipe = async () => {};

  available = () => this.isRunning;
  busy = () => this.openTabs > 0;
  handedBack = () => {};

  async open(_key: string, url: string): Promise<LoginPage> {
    this.opened.push(url);
    let isOpen = this.state === 'form';
    if (isOpen) this.openTabs++;
    const close = async () => {
      if (isOpen) this.openTabs--;
      isOpen = false;
    };
    const fill: LoginPage['fill'] = async (credentials) => {
      try {
        credentials();
        this.duringFill();
        this.typed.push(credentials());
        return this.result;
      } catch {
        return { kind: 'failed', reason: 'unsupported' };
      } finally {
        await close();
      }
    };
    return { state: this.state, fill, close };
  }

  async wipe(key: string, hosts: readonly string[]): Promise<boolean> {
    if (!this.isRunning) return false;
    await this.duringWipe();
    this.wiped.push([key, hosts]);
    return true;
  }
}
