/* Behaviour of the artifact kit. Each page receives only the sections that it uses. */
// @core
(() => {
  'use strict';
  const tessel = (window.tessel ??= {});
  /** Functions of (scope) that set components up, in file order. */
  const inits = [];
// @end
