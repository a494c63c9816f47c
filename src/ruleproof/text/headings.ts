import { readClasses } from './word-classes';

const numberWords = [
  'one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen',
  'eighteen|nineteen|twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety|hundred',
  'один|два|три|чотири|п.ять|шість|сім|вісім|дев.ять|десять|\\S+дцять|сорок|\\S+десят|дев.яносто|сто',
  '(?:перш|друг|трет|четверт|п.ят|шост|сьом|восьм|дев.ят|\\S*десят|\\S+дцят|сороков)(?:ий|ій|а|я|е|є)',
].join('|');
/** Roman numbers are also typed with the Cyrillic letters that look the same. */
const number = `(?:\\d+|[ivxіх]+|(?:${numberWords})(?:[- ](?:and )?(?:${numberWords}))*)`;
const part = `(?:chapter|part|book|act|розділ|частина|книга|дія|акт) ${number}`;
const scene = `(?:scene|volume|day|night|week|сцена|том|день|ніч|тиждень) ${number}`;
/** Numbers that are also other words: "Act first. He thought later" is no heading. */
const ordinalPart =
  '(?:(?:chapter|part|book|act) )?(?:the )?(?:first|second|third|fourth|fifth|sixth|seventh|eighth|ninth|tenth|last)';

const months = [
  'january|february|march|april|may|june|july|august|september|october|november|december',
  'січня|лютого|березня|квітня|травня|червня|липня|серпня|вересня|жовтня|листопада|грудня',
].join('|');
const date = `(?:\\d+(?:st|nd|rd|th)? (?:${months})|(?:${months}) \\d+|(?:\\d+\\.){0,2}\\d{4})(?!\\p{L})`;
/** A date with the day of the week or the place that often stands beside it. */
const dateLine = `(?:\\S+ ){0,2}${date}\\S*(?: \\S+){0,3}`;

const endingWith = (...last: string[]) =>
  new RegExp(`^\\s*(?:(?:${part}|${scene})[.,:]? )*(?:${last.join('|')})\\.\\s*$`, 'iu');
/** The number of a part, behind which any words are its title: "3. The man who came back". */
const partNumber = endingWith(part, '\\d{1,3}(?:\\.\\d{1,3})*', '[IІ]');
/** The beginnings of titles and of sentences alike: "1914. The last summer", "1914. The war came in August". */
const otherStart = endingWith(
  'prologue|epilogue|interlude|пролог|епілог|інтерлюдія',
  number,
  scene,
  ordinalPart,
  dateLine,
);

/** Whether a line without a final mark is a heading, such as "Act One. Winter". Its last sentence is the title. */
export function isHeading(start: string, title: string): boolean {
  if (partNumber.test(start)) return true;
  // The name of a place may end like a verb, as in "Київ, 12 травня".
  return otherStart.test(start) && !hasVerb(start.replace(/^\s*\S+, /, '')) && !hasVerb(title);
}

/** The past tense and the infinitive of Ukrainian verbs. */
const ukrainianVerb = /(?:в|л[аои]|ть)(?:ся|сь)?$/;

/** Whether words have a verb. The first one may be a verb in "Sailed at noon", but not in the title "Lost in the Snow". */
function hasVerb(text: string): boolean {
  const words = text.match(/[\p{L}\p{N}'’]+/gu) ?? [];
  const isSmall = (word = '') => /^\p{Ll}/u.test(word);
  const classes = /\p{Script=Cyrillic}/u.test(text)
    ? words.map((word) => (ukrainianVerb.test(word) ? 'v' : 'n'))
    : readClasses(words);
  return words.some((word, index) => {
    const mayBeVerb = isSmall(word) || (index === 0 && isSmall(words.at(-1)));
    return mayBeVerb && /[vx]/.test(classes[index]!) && !word.endsWith('ing');
  });
}
