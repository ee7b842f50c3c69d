import { expect, it } from 'vitest';
import { replaceBlocks, replaceTags } from './html-scan.ts';

it.each([
  ['a<b>c<>d<<>e<f', /</g, 1, 'a_c<>d_e<f'],
  ['<LI>a<link x>b<p>', /<li/gi, 0, '_a_b<p>'],
])('replaceTags replaces the tags of %s', (html, open, minInner, expected) => {
  expect(replaceTags(html, open, '_', minInner)).toBe(expected);
});

it('replaceTags refuses a pattern that is not global', () => {
  expect(() => replaceTags('<a>', /</, '')).toThrow('replaceTags: Anfangsmuster braucht das g-Flag');
});

it.each([
  ['<style>a<script x>b</SCRIPT>c', '<style>a_c'],
  ['<style>a<style>b</style>c</style>', '_c</style>'],
  ['<script>a</script >b</ſcript>', '<script>a</script >b</ſcript>'],
])('replaceBlocks replaces the closed blocks of %s', (html, expected) => {
  expect(replaceBlocks(html, ['script', 'style'], '_')).toBe(expected);
});

it('replaces tags and blocks in megabytes of unclosed starts without stalling', () => {
  const brackets = '<'.repeat(2_000_000);
  expect(replaceTags(brackets, /</g, '', 1)).toHaveLength(brackets.length);
  const starts = '<script<style'.repeat(200_000);
  expect(replaceBlocks(starts, ['script', 'style'], '')).toHaveLength(starts.length);
});
