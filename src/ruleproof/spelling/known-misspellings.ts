import { irregularVerbs } from './irregular-verbs';

/** British and American spellings that are too different to be found as similar words. */
const countries = `
grey gray, plough plow, tyre tire, kerb curb, storey story, storeys stories, cheque check, chequer checker, cosy cozy,
cosi cozi, mould mold, manoeuvre maneuver, manoeuvring maneuvering, draught draft, gaol jail, aeroplane airplane
`
  .split(',')
  .map((pair) => pair.trim().split(' ') as [british: string, american: string]);

const contraction = /^(i|you|he|she|it|we|they|that|there|what|who)(m|re|ve|ll|d|s)$/;

/** The words that a misspelling certainly means. Some of them may not exist. */
export function knownCorrections(word: string): string[] {
  return [
    ...(contraction.test(word) ? [word.replace(contraction, "$1'$2").replace(/^i\b/, 'I')] : []),
    ...pastOf(word),
    ...(word.includes('our') ? [word.replace('our', 'or')] : []),
    ...countries.flatMap(([british, american]) =>
      word.startsWith(british)
        ? [american + word.slice(british.length)]
        : word.startsWith(american)
          ? [british + word.slice(american.length)]
          : [],
    ),
  ];
}

/** Corrects regular endings of irregular verbs: "catched" gives "caught", "runned" gives "ran" and "run". */
function pastOf(word: string): string[] {
  const stem = /^(.+?)ed$/.exec(word)?.[1];
  if (!stem) return [];
  const bases = [stem, `${stem}e`, stem.replace(/(.)\1$/, '$1')];
  return irregularVerbs.find(([base]) => bases.includes(base))?.slice(1) ?? [];
}
