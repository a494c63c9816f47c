import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { likeOriginal } from '../phrases';
import type { Hit, Rule } from '../rule';

const thirdPerson = (verb: string) => {
  const irregular: Record<string, string> = { have: 'has', do: 'does', go: 'goes', be: 'is' };
  if (irregular[verb]) return irregular[verb];
  if (/[^aeiou]y$/.test(verb)) return `${verb.slice(0, -1)}ies`;
  return /(?:[sxz]|[cs]h)$/.test(verb) ? `${verb}es` : `${verb}s`;
};

/** Verbs that are no noun, adjective or past tense after "he" or "she". */
const plainVerbs =
  'go|come|walk|want|need|say|tell|know|think|look|see|make|take|give|get|find|feel|seem|ask|work|try|leave|keep|begin|hear|live|believe|bring|write|sit|stand|lose|pay|learn|understand|speak|spend|grow|remember|love|buy|wait|send|eat|drink|sleep|wear|smile|laugh|nod|have|turn|open|follow|pull|push|reach|wonder|belong|become|happen';

const cannotDouble =
  'the|a|an|of|to|and|at|for|with|he|she|we|they|my|his|your|their|our|or|but|from|by|were|be|into|i|was|it|as|if|me|him|us|them|who|when|what';

const owners = 'the|my|your|his|her|our|their|these|those|some';

const manyOf = (words: string[]) => ({ was: 'were', is: 'are', has: 'have' })[words.at(-1)!]!;
const oneOf = (words: string[]) => ({ were: 'was', are: 'is', have: 'has' })[words.at(-1)!]!;

export const grammar: Rule[] = [
  {
    id: 'EN_A_VS_AN',
    message: 'Before a vowel sound stands “an”, before any other sound “a”.',
    category: 'GRAMMAR',
    find: findArticles,
    wrong: [
      'It took [a] hour. → an',
      'She was [an] unique child. → a',
      '[A] old man stood there. → An',
      'He had [an] big house. → a',
    ],
    right: [
      'A university, a one-eyed man and an honest heir.',
      'An unimportant man in a uniform.',
      'Plan A is off.',
      'A European and an umbrella.',
      'It was an 18-year war.',
      'An X-ray and a U-turn.',
    ],
  },
  {
    id: 'ENGLISH_WORD_REPEAT_RULE',
    message: 'The same word stands here twice.',
    category: 'TYPOS',
    find: findRepeatedWords,
    wrong: ['He went to [the the] door. → the', 'She [opened opened] it. → opened'],
    right: [
      'He had had enough.',
      'I know that that is wrong.',
      'It was a long, long way.',
      '“No no no!”',
      'I gave her her coat.',
    ],
  },
  {
    id: 'HE_VERB_AGR',
    message: 'After “he”, “she” or “it” the verb takes its ending.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      [`^ he|she [${plainVerbs}]`, ([, verb]) => thirdPerson(verb!)],
      [`and|but|because|when|while|where he|she [${plainVerbs}]`, ([, , verb]) => thirdPerson(verb!)],
      ['^ it [have|go|seem|look|take|need|feel|become]', ([, verb]) => thirdPerson(verb!)],
    ],
    wrong: ['He [go] to school. → goes', 'She laughed when he [say] it. → says', 'It [seem] late. → seems'],
    right: [
      'Should he go?',
      'They let him go.',
      'He had to go.',
      '“He go home now,” said the boy.',
      'Make it look old.',
    ],
  },
  {
    id: 'DO_NOT_AGR',
    message: 'With “he”, “she” or “it” the verb is “doesn’t”.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ["he|she|it [don't]", 'doesn’t'],
      ["they|we|you|i [doesn't]", 'don’t'],
    ],
    wrong: ['He [don’t] care. → doesn’t', 'They [doesn’t] care. → don’t'],
    right: ['He doesn’t care.', '“He don’t care,” she said.'],
  },
  {
    id: 'BE_AGR',
    message: 'This form of the verb does not go with its subject.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ they|we|you [was]', 'were'],
      ['when|because|but|while|that they|we [was]', 'were'],
      ['^ they|we|you [is]', 'are'],
      ['^ he|she|it [are|am]', 'is'],
      ['^ they|we|you|i [has]', 'have'],
      ['^ i [is|are]', 'am'],
      ['^ there [was|is] <number> of', ([, verb]) => (verb === 'was' ? 'were' : 'are')],
      [
        '^ there [was|is] (so|too) many|several|two|three|four|five|six|seven|eight|nine|ten <plural>|people|men|women|children',
        ([, verb]) => (verb === 'was' ? 'were' : 'are'),
      ],
    ],
    wrong: ['They [was] late. → were', 'There [was] many people. → were', 'We [is] ready. → are'],
    right: ['Neither of them was late.', 'Each of you has a key.', 'There was many a night like that.'],
  },
  {
    id: 'AND_I_ME',
    message: 'After this word stands “me”, “him” or “her”.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['between you|him|her|them|<name> and [i]', 'me'],
      ['to|for|with|from|at|behind you|him|her|them|<name> and [i] $', 'me'],
      ['to|with|from|between [he] and his|her|<name>|i|me', 'him'],
      ['to|with|from|between [she] and his|her|<name>|i|me', 'her'],
    ],
    wrong: [
      'I gave it to [he] and his wife. → him',
      'Between you and [I], it was over. → me',
      'He gave it to John and [I]. → me',
    ],
    right: ['John and I gave it to him.', 'She waved to John and I waved back.'],
  },
  {
    id: 'ME_AND',
    message: 'Who does something is “I”, “he”, “she” or “they”.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ [him|her|them and me|i] <past>|was|were|are|have|had|go|both', ([one]) => `${subject(one!)} and I`],
      [
        '^ [me and him|her|them] <past>|was|were|are|have|had|go|both',
        ([, , one]) => `${subject(one!)} and I`,
      ],
      ['^ [me and my <noun>] <past>|was|were|are|have|had|go|both', 'my {4} and I'],
    ],
    wrong: ['[Him and me] went home. → He and I', '[Me and my friend] were late. → My friend and I'],
    right: ['He looked at me and my friend laughed.', 'She and I went home.'],
  },
  {
    id: 'MISSING_APOSTROPHE',
    message: 'An apostrophe is missing.',
    category: 'TYPOS',
    phrases: [['[childrens|womens|mens] <noun>', ([owner]) => owner!.replace(/s$/, '’s')]],
    wrong: ['The [childrens] toys were lost. → children’s'],
    right: ['The children’s toys were lost.'],
  },
  {
    id: 'THINGS_WAS',
    message: 'Several things need the plural of the verb.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ the|my|your|his|her|our|their|these|those|some|many|two|three|four <things> [was]', 'were'],
      ['^ the|my|your|his|her|our|their|these|those|some|many|two|three|four <things> [is]', 'are'],
      ['^ the|my|your|his|her|our|their|these|those|some|many|two|three|four <things> [has]', 'have'],
      [`^ ${owners} <things> of|from|in|on|at|with <determiner> <noun> [was|is|has]`, manyOf],
      [`^ ${owners} <noun> and ${owners} <noun> [was|is|has]`, manyOf],
      [
        '^ my|your|his|her|our|their mother|father|brother|sister|wife|husband|son|daughter and (my|your|his|her) father|mother|brother|sister|son|daughter|wife|husband [was|is|has]',
        manyOf,
      ],
    ],
    wrong: [
      'The dogs [was] barking. → were',
      'These things [is] old. → are',
      'The letters from his father [was] gone. → were',
      'The lamp and the chair [was] broken. → were',
      'Her mother and father [was] waiting. → were',
    ],
    right: [
      'The news was bad.',
      'The man with the keys was late.',
      'He took the lamp and the chair was free.',
      'The price of the dogs was high.',
      'The glass was empty.',
      'The dogs’ house was empty.',
    ],
  },
  {
    id: 'ONE_OF_WAS',
    message: '“One of them” is one, and so is its verb.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ one|each of the|my|his|her|our|their|these|those <things> [were|are|have]', oneOf],
      ['^ one|each of them|us|you [were|are|have]', oneOf],
      [
        '^ the sound|smell|noise|roar|sight|taste|light|colour|color|weight|price|cost|size|edge|end of <determiner> <things> [were|are|have]',
        oneOf,
      ],
      ['^ the|a|his|her|my box|bag|bottle|basket|cup|bucket|stack of <things> [were|are|have]', oneOf],
    ],
    wrong: ['One of the windows [were] open. → was', 'The box of letters [were] missing. → was'],
    right: ['One of the windows was open.', 'A number of letters were missing.'],
  },
  {
    id: 'EVERYONE_HAS',
    message: 'This word means one at a time, and so does its verb.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ everyone|everybody|everything|nobody|nothing|somebody|someone|something [have]', 'has'],
      ['^ everyone|everybody|everything|nobody|nothing|somebody|someone|something [are]', 'is'],
      ['^ everyone|everybody|everything|nobody|nothing|somebody|someone|something [were]', 'was'],
    ],
    wrong: ['Everyone [have] left. → has', 'Nobody [were] there. → was'],
    right: ['Did everyone have a cup?', 'Everyone has left.'],
  },
  {
    id: 'I_SEEN',
    message: 'Without “have” the verb stands in the past tense.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ i|he|she|it|we|they|you [seen]', 'saw'],
      ['^ i|he|she|it|we|they|you [done] !with', 'did'],
      ['^ i|he|she|it|we|they|you [gone]', 'went'],
    ],
    wrong: ['I [seen] him yesterday. → saw'],
    right: ['I have seen him.', '“I seen him,” the boy said.'],
  },
  {
    id: 'DID_BASEFORM',
    message: 'After “did” and “do” the verb stands in its base form.',
    category: 'GRAMMAR',
    phrases: [
      ["didn't|doesn't|don't !used [<past>]", (words, lexicon) => lexicon.baseOf(words.at(-1)!)!],
      ['did|does|do not !used [<past>]', (words, lexicon) => lexicon.baseOf(words.at(-1)!)!],
      [
        'where|why|how did he|she|it|they|we|you|i [<past>]',
        (words, lexicon) => lexicon.baseOf(words.at(-1)!)!,
      ],
      ['^ did he|she|it|they|we|you|i [<past>]', (words, lexicon) => lexicon.baseOf(words.at(-1)!)!],
    ],
    wrong: [
      'She didn’t [went] home. → go',
      'He did not [wanted] it. → want',
      'Why did she [came]? → come',
      'Did he [went]? → go',
    ],
    right: [
      'He didn’t put it there.',
      'What they did amazed him.',
      'She didn’t used to smoke.',
      'Did he leave?',
    ],
  },
  {
    id: 'MODAL_BASEFORM',
    message: 'After this verb the next one stands in its base form.',
    category: 'GRAMMAR',
    phrases: [
      [
        "^ i|he|she|it|they|we|you could|would|should|might|must|will|can|couldn't|wouldn't|shouldn't|won't|can't (not) [<past>]",
        (words, lexicon) => lexicon.baseOf(words.at(-1)!)!,
      ],
      [
        'want|wants|wanted|going|began|tried|trying|started|decided to [<past>]',
        (words, lexicon) => lexicon.baseOf(words.at(-1)!)!,
      ],
    ],
    wrong: ['He could [went] home. → go', 'She wanted to [took] it. → take'],
    right: [
      'All she could saw wood with was blunt.',
      'He would leave.',
      'The man she had spoken to walked away.',
    ],
  },
  {
    id: 'HAVE_PARTICIPLE',
    message: 'After “have” the verb needs its participle.',
    category: 'GRAMMAR',
    phrases: [
      ['^ i|he|she|it|they|we|you have|has|had (never|already|just) [<preterite>]', participle],
      ["haven't|hasn't|hadn't|i've|you've|we've|they've (never|already|just) [<preterite>]", participle],
      ["could|would|should|might|must|couldn't|shouldn't|wouldn't have [<preterite>]", participle],
    ],
    wrong: [
      'She had [went] home. → gone',
      'I should have [wrote] sooner. → written',
      'They’ve [broke] it. → broken',
    ],
    right: ['She had gone home.', 'All they had went up in flames.', 'He had walked far.'],
  },
  {
    id: 'DOUBLE_COMPARATIVE',
    message: 'One comparison is enough.',
    category: 'GRAMMAR',
    phrases: [
      [
        '[more better|easier|bigger|stronger|faster|older|younger|taller|smaller|happier|sadder|darker|kinder|nicer|stranger|colder|warmer|worse]',
        '{2}',
      ],
      [
        '[most best|easiest|biggest|strongest|fastest|oldest|youngest|tallest|smallest|happiest|saddest|darkest|kindest|nicest|strangest|coldest|warmest|worst]',
        '{2}',
      ],
    ],
    wrong: ['It was [more easier] that way. → easier'],
    right: ['It was much easier.', 'She wanted more, better ones.'],
  },
  {
    id: 'A_PLURAL',
    message: 'After “a” stands one of them.',
    category: 'GRAMMAR',
    phrases: [
      ['a|one|another (young|old|tall|strange|small) [women] !only|<gerund>', 'woman'],
      ['a|one|another (young|old|tall|strange|small) [men] !only|<gerund>', 'man'],
      ['a|one|another (young|old|small|little) [children] !only', 'child'],
      [
        'two|three|four|five|six|seven|many|several (young|old|armed) [woman|man|child]',
        ([, , one]) => ({ woman: 'women', man: 'men', child: 'children' })[one!]!,
      ],
    ],
    wrong: ['A young [women] came in. → woman', 'Two [man] waited. → men'],
    right: ['A woman came in.', 'It was a women’s college.', 'One man waited.', 'Many a man has died.'],
  },
  {
    id: 'ONE_OF_THE_PLURAL',
    message: '“One of” several things needs the plural.',
    category: 'GRAMMAR',
    find: findOneOfSingular,
    wrong: ['He was one of my [friend]. → friends'],
    right: ['He was one of the family.', 'One of the garden walls fell.', 'She was one of my friends.'],
  },
  {
    id: 'I_LOWERCASE',
    message: 'The word “I” is always a capital.',
    category: 'CASING',
    find: findSmallI,
    wrong: ['And then [i] left. → I', 'I think [i’m] lost. → I’m'],
    right: ['I left.', 'See part i) and i.e. this.'],
  },
];

const subject = (object: string) => ({ him: 'he', her: 'she' })[object] ?? 'they';

function participle(words: string[], lexicon: Lexicon): string[] {
  return [lexicon.participleOf(words.at(-1)!) ?? ''].filter(Boolean);
}

const functionWords = new Set(
  'and as at if in is of on or up us it are an am all about was i to for the'.split(' '),
);

function* findArticles({ tokens }: Passage): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    if (token.lower !== 'a' && token.lower !== 'an') continue;
    const opens = index === 0 || tokens[index - 1]!.kind === 'mark';
    if (token.text !== token.lower && !(opens && /^An?$/.test(token.text))) continue;
    let next = tokens[index + 1];
    if (next && /^["“‘']$/.test(next.text)) next = tokens[index + 2];
    if (!next || tokens[index + 1]!.gap !== 'space') continue;
    const wanted = articleFor(next);
    if (wanted && wanted !== token.lower) {
      yield { from: token.from, to: token.to, replacements: [likeOriginal(wanted, token.text)] };
    }
  }
}

/** None where the ear may decide either way, or where no article can stand. */
function articleFor({ kind, text, lower }: Token): 'a' | 'an' | undefined {
  if (kind === 'number') return /^(?:8|1[18](?!\d))/.test(lower) ? 'an' : 'a';
  if (kind !== 'word' || text.length === 1 || functionWords.has(lower) || /^\p{Lu}[\p{Lu}\d]/u.test(text))
    return undefined;
  // A letter is said by its name: "an X-ray", "a U-turn".
  if (/^\p{L}[-‑]/u.test(text)) return undefined;
  if (/^(?:herb|histor|hotel|habitual|hallucin|heroic|hypoth|hysteri)/.test(lower)) return undefined;
  if (/^(?:hour|honest|honou?r|heir)/.test(lower)) return 'an';
  if (
    /^(?:uni(?:[qtfvcos]|l[ao]|pol|dir)|us(?:e|u|a[gb])|ut[eio]|u(?:ku|bi|ra[nl]|rin|fo)|eu|ewe|one(?!r)|once|oui)/.test(
      lower,
    )
  )
    return 'a';
  if (!/^[a-z]/.test(lower)) return undefined;
  return /^[aeiou]/.test(lower) ? 'an' : 'a';
}

const neverDoubled = new Set(cannotDouble.split('|'));
const emphatic = new Set(
  `very really long never please many far much quite there that had bye blah tick tock knock hush yeah okay right well
  more over again poor sweet dear good bad round little same help stop come easy slowly wait deep down higher faster
  closer worse older further only same alone always maybe what hear quick home cold dead ever boom bang drip clip
  clop chop drum rush ding dong night cuckoo hello hurry kill burn gone fire shame holy left look run tsk ha he no yes`.split(
    /\s+/,
  ),
);

function* findRepeatedWords({ tokens, text }: Passage, { lexicon }: { lexicon: Lexicon }): Iterable<Hit> {
  for (let index = 1; index < tokens.length; index++) {
    const [first, second] = [tokens[index - 1]!, tokens[index]!];
    if (first.lower !== second.lower || first.kind !== 'word' || second.gap !== 'space') continue;
    if (tokens[index + 1]?.lower === first.lower || tokens[index - 2]?.lower === first.lower) continue;
    const slip =
      neverDoubled.has(first.lower) ||
      (first.lower.length > 3 &&
        !emphatic.has(first.lower) &&
        first.text === first.lower &&
        !first.spoken &&
        lexicon.knows(first.lower));
    if (slip) yield { from: first.from, to: second.to, replacements: [text.slice(first.from, first.to)] };
  }
}

const groups = new Set(
  `family group crew party lot staff team pack crowd herd gang band council company army guard court public night
  village town house household congregation class committee jury press enemy clan tribe kind best first last`.split(
    /\s+/,
  ),
);

function* findOneOfSingular({ tokens }: Passage, { lexicon }: { lexicon: Lexicon }): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    if (token.lower !== 'one' || tokens[index + 1]?.lower !== 'of') continue;
    if (!/^(?:the|my|your|his|her|our|their|these|those)$/.test(tokens[index + 2]?.lower ?? '')) continue;
    const noun = tokens[index + 3];
    const after = tokens[index + 4];
    if (noun?.kind !== 'word' || noun.text !== noun.lower || groups.has(noun.lower)) continue;
    if (after && after.kind === 'word' && !/^(?:was|is|who|had|has)$/.test(after.lower)) continue;
    if (lexicon.isSingular(noun.lower) && !lexicon.isAdjective(noun.lower)) {
      yield { from: noun.from, to: noun.to, replacements: [thirdPerson(noun.lower)] };
    }
  }
}

function* findSmallI({ tokens }: Passage): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    if (!/^i(?:['’](?:m|ll|ve|d))?$/.test(token.text)) continue;
    const next = tokens[index + 1];
    if (
      token.text === 'i' &&
      (next?.gap === 'none' || tokens[index - 1]?.text === '(' || next?.kind !== 'word')
    )
      continue;
    yield { from: token.from, to: token.to, replacements: [`I${token.text.slice(1)}`] };
  }
}
