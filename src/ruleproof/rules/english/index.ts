import type { Rule } from '../rule';
import { apostrophes, dashes, measures, paragraphs, quotes, spacing } from '../typography';
import { compoundHyphens } from './compound-hyphens';
import { confusions } from './confusions';
import { dialogue } from './dialogue';
import { grammar } from './grammar';
import { hyphens } from './hyphens';
import { soundAlike } from './sound-alikes';
import { style } from './style';

export const englishRules: Rule[] = [
  ...confusions,
  soundAlike,
  ...grammar,
  ...dialogue,
  ...hyphens,
  ...compoundHyphens,
  ...style,
  ...quotes,
  ...apostrophes,
  ...dashes,
  ...spacing,
  ...paragraphs,
  ...measures,
];
