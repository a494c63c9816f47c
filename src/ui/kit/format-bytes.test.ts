/*
 * Checks the edges of the format: missing amounts, unit steps, decimals and the cap at GB.
 */
import { expect, test } from 'vitest';
import { formatBytes } from './format-bytes';

test.each([
  [0, '0 B'],
  [Number.NaN, '0 B'],
  [512, '512 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [10_240, '10 KB'],
  [1_572_864, '1.5 MB'],
  [2_199_023_255_552, '2048 GB'],
])('%d bytes read %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text));
