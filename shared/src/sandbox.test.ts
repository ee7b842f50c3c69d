/*
 * Checks the two sandbox policies for agent HTML and the refusal of frames that such a page has
 * navigated. The first group splits the finished header strings, so it sees the result of joining
 * flags and directives. The second builds requests from two fetch headers and a path, since a
 * refusal needs all three to match.
 */
import { describe, expect, it } from 'vitest';
import {
  ARTIFACT_CSP_HEADER,
  ARTIFACT_SANDBOX,
  refuseSandboxFrame,
  SEALED_CSP_HEADER,
  SEALED_SANDBOX,
  sandboxFor,
} from './sandbox.ts';

describe('policies', () => {
  it.each([
    [false, ARTIFACT_SANDBOX, ARTIFACT_CSP_HEADER],
    [true, SEALED_SANDBOX, SEALED_CSP_HEADER],
  ])('sealed %s: frame and header have the same sandbox', (sealed, flags, header) => {
    const parts = header.split('; ');
    expect(sandboxFor(sealed)).toBe(flags);
    // The `sandbox` entry and nine directives make ten parts, so a directive added to only one of
    // the lists fails here.
    expect(parts).toHaveLength(10);
    expect(parts[0]).toBe(`sandbox ${flags}`);
    expect(flags).not.toMatch(/same-origin|top-navigation/);
  });

  it('sealed pages load nothing from outside but scripts of the library CDN', () => {
    // The match is global and the array exact, so a second `https:` source, even a bare `https:`,
    // fails.
    expect(SEALED_CSP_HEADER.match(/https:[^\s;]*/g)).toEqual([
      expect.stringMatching(/^https:\/\/[^/]+\/ajax\/libs\/$/),
    ]);
    expect(SEALED_SANDBOX).not.toMatch(/popups|downloads/);
  });
});

describe('frames that a sandboxed page navigated', () => {
  const request = (dest?: string | string[], site?: string | string[]) => ({
    'sec-fetch-dest': dest,
    'sec-fetch-site': site,
  });

  it.each([
    ['iframe', '/api/state'],
    ['frame', '/file/a.html'],
    ['embed', '/computer/x'],
    ['object', '/oauth/callback'],
  ])('%s to %s is refused', (dest, path) => {
    const refusal = refuseSandboxFrame(request(dest, 'cross-site'), path);
    expect(refusal?.status).toBe(403);
    expect(refusal?.headers['content-security-policy']).toBe("default-src 'none'");
  });

  // `/api` lacks the closing slash of the prefix `/api/`, and an array never equals a string in
  // the set of destinations.
  it.each([
    ['a share page', request('iframe', 'cross-site'), '/share/abc'],
    ['a path that only looks alike', request('iframe', 'cross-site'), '/api'],
    ['a frame of the app itself', request('iframe', 'same-origin'), '/api/state'],
    ['a tab of its own', request('document', 'cross-site'), '/api/state'],
    ['a browser without these headers', request(), '/api/state'],
    ['a list of values', request(['iframe'], 'cross-site'), '/api/state'],
  ])('%s passes', (_case, headers, path) => {
    expect(refuseSandboxFrame(headers, path)).toBeNull();
  });
});
