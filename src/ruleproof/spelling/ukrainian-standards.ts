/** The beginnings of Ukrainian words that the standards of 1992 and 2019 spell differently. */
const beginnings = `
проект проєкт, проекц проєкц, спроект спроєкт, фойє фоє, конвейєр конвеєр, священик священник,
екс-президент експрезидент, екс-міністр ексміністр, екс-чемпіон ексчемпіон, екс-чоловік ексчоловік, екс-дружин ексдружин,
віце-президент віцепрезидент, віце-прем'єр віцепрем'єр, віце-адмірал віцеадмірал, веб-сайт вебсайт, веб-сторін вебсторін,
веб-дизайн вебдизайн, прес-конференц пресконференц, прес-служб пресслужб, поп-музик попмузик, поп-культур попкультур,
топ-менеджер топменеджер, міні-спідниц мініспідниц, міні-серіал мінісеріал, арт-простір артпростір, хіт-парад хітпарад
`
  .split(',')
  .map((pair) => pair.trim().split(' ') as [old: string, current: string]);

export type Standard = '1992' | '2019';

/** The spelling in the given standard; undefined if the word already follows it. */
export function inStandard(word: string, standard: Standard): string | undefined {
  const [other, wanted] = standard === '2019' ? [0, 1] : [1, 0];
  const pair = beginnings.find((forms) => word.startsWith(forms[other]!) && !word.startsWith(forms[wanted]!));
  return pair && pair[wanted]! + word.slice(pair[other]!.length);
}
