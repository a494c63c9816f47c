/*
 * Finds faults of English grammar: articles, repeated words, verb forms, agreement, pronouns and a
 * small “i”. Simple faults are described as phrases in the table of rules, while those that depend
 * on more context have a generator that walks through the tokens and yields the offsets of each
 * fault with its replacements. The generators look at neighbouring tokens, ask the lexicon or word
 * classes where spelling is not enough, and skip a doubtful case. They keep no state between
 * calls; the word lists they share are only read.
 */
import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import { likeOriginal } from '../phrases';
import type { Facts, Hit, Rule } from '../rule';
import { disagreements, thirdPerson } from './agreement';
import { unclearNumber } from './subjects';

/**
 * Square brackets in a phrase enclose the words to be replaced, as they do in the examples. A
 * phrase without a second entry reports the fault without a suggestion, as for “Me and Tom”. Rules
 * with `narration` leave dialect in quoted speech alone: “He don’t care” is right there. Rules
 * that use `disagreements` pass their own id, so renaming one means changing both places. The
 * finders may stand further down because function declarations are hoisted, and `subject` is
 * reached only through callbacks that run later.
 */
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
      'A unanimous vote in an 1868 paper.',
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
    id: 'AND_I_ME',
    message: 'After this word stands “me”, “him” or “her”.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['between you|him|her|them|<name> and [i]', 'me'],
      ['to|for|with|from|at|behind you|him|her|them|<name> and [i] $', 'me'],
      ['told|asked|invited|wanted|sent|drove|showed him|her|them|<name> and [i] $|to|home|back|out', 'me'],
      ['to|with|from|between [he] and his|her|<name>|i|me', 'him'],
      ['to|with|from|between [she] and his|her|<name>|i|me', 'her'],
    ],
    wrong: [
      'I gave it to [he] and his wife. → him',
      'Between you and [I], it was over. → me',
      'He gave it to John and [I]. → me',
      'He told Sarah and [I] to wait. → me',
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
      ['^ [me and <name>] <past>|was|were|are|have|had|go|both'],
    ],
    wrong: [
      '[Him and me] went home. → He and I',
      '[Me and my friend] were late. → My friend and I',
      '[Me and Tom] went home.',
    ],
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
    id: 'HE_VERB_AGR',
    message: 'This form of the verb does not go with who does it.',
    category: 'GRAMMAR',
    narration: true,
    find: disagreements('HE_VERB_AGR'),
    wrong: [
      'He [go] to school. → goes',
      'She laughed when he [say] it. → says',
      'It [seem] late. → seems',
      'They [knows] him well. → know',
      'Her brother [want] the money. → wants',
      'He [run] down the stairs. → ran',
      'She and her mother [walks] to the well. → walk',
      'Everybody in the village [know] his name. → knows',
      'The man beside the horses [lift] his hand. → lifts',
      'The stairs [creaks] under his weight. → creak',
    ],
    right: [
      'A night watch on the walls.',
      'An arch look expressed her surprise.',
      'Should he go?',
      'They let him go.',
      'He had to go.',
      '“He go home now,” said the boy.',
      'Make it look old.',
      'He said it like the price of a loaf.',
      'She need not go.',
      'The devil take him.',
    ],
  },
  {
    id: 'BE_AGR',
    message: 'This form of the verb does not go with its subject.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      ['^ i [has]', 'have'],
      ['^ i [is|are]', 'am'],
      ['^ he|she|it [am]', 'is'],
    ],
    find: disagreements('BE_AGR'),
    wrong: [
      'They [was] late. → were',
      'We [is] ready. → are',
      'Why [was] they late? → were',
      'He [have] gone. → has',
    ],
    right: [
      'Neither of them was late.',
      'Each of you has a key.',
      'If he were here, he would know.',
      'A fine friend have you been.',
    ],
  },
  {
    id: 'THINGS_WAS',
    message: 'This form of the verb does not go with its subject: one thing, or several.',
    category: 'GRAMMAR',
    narration: true,
    find: disagreements('THINGS_WAS'),
    wrong: [
      'The dogs [was] barking. → were',
      'These things [is] old. → are',
      'The box of letters [were] missing. → was',
      'The man by the windows [were] asleep. → was',
      'The old dogs in the yard [was] barking. → were',
      'She said the letters [was] gone. → were',
      'There [was] many people. → were',
      'There [was] footsteps behind him. → were',
      'There [were] a man behind him. → was',
      'He looked at Anna, who [were] asleep. → was',
      'The lamp and the chair [was] broken. → were',
      'Her mother and father [was] waiting. → were',
      'Here [is] the keys you wanted. → are',
      'Neither of the doors [were] locked. → was',
      'The boy who lived above the shops [were] asleep. → was',
      'The books she had borrowed [was] on the table. → were',
      'The captain, along with his officers, [were] drunk. → was',
      '[Was] the windows open? → Were',
      'Behind the curtain [was] two small doors. → were',
      'The rest of the apples [was] rotten. → were',
    ],
    right: [
      'There was many a night like that.',
      'Washing dishes was his life.',
      'If the man were here, he would know.',
      'The king and the queen were late.',
      'The crew were tired.',
      'The living are few.',
      'The news was bad.',
      'The man with the keys was late.',
      'He took the lamp and the chair was free.',
      'The price of the dogs was high.',
      'The dogs’ house was empty.',
      'The quarrel between the old man and his sons was bitter.',
      'All but Jane were there.',
      'He hated the Dalmar who have moved here.',
      'Romeo and Juliet is a play.',
      'The way the mill works is a secret.',
      'The moment she looked up the lights were out.',
      'He saw the degree to which people are bored.',
      'In the morning came the men and asked for bread.',
      'He was a leader of men who was loved.',
      'There were a man and a woman.',
    ],
  },
  {
    id: 'ONE_OF_WAS',
    message: '“One of them” is one, and so is its verb.',
    category: 'GRAMMAR',
    narration: true,
    find: disagreements('ONE_OF_WAS'),
    wrong: ['One of the windows [were] open. → was', 'The number of ships [were] growing. → was'],
    right: ['One of the windows was open.', 'A number of letters were missing.'],
  },
  {
    id: 'EVERYONE_HAS',
    message: 'This word means one at a time, and so does its verb.',
    category: 'GRAMMAR',
    narration: true,
    find: disagreements('EVERYONE_HAS'),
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
      ["didn't|doesn't|don't (even|really|ever|actually|just|quite|fully|always) !used [<misplaced>]", base],
      ['did|does|do not|never (even|really|ever|actually|just|quite|fully|always) !used [<misplaced>]', base],
      ["did|didn't <subject>|anyone|anybody|someone|<name> (ever|really|just|not|even) [<misplaced>]", base],
      ['did <determiner> <noun> (ever|really) [<misplaced>]', base],
    ],
    wrong: [
      'She didn’t [went] home. → go',
      'He did not [wanted] it. → want',
      'Why did she [came]? → come',
      'Did he [went]? → go',
      'I did not [felt] it. → feel',
      'What did the man [said]? → say',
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
    narration: true,
    phrases: [
      ['^ <subject> <modal> (not) [<past>]', base],
      ["couldn't|wouldn't|shouldn't|can't|won't|cannot [<misplaced>]", base],
      ['could|would|should|might|must|will|can not [<misplaced>]', base],
      ['<modal> (not|never|also|still) [has] !to', 'have'],
      ['want|wants|wanted|going|began|tried|trying|started|decided to [<past>]', base],
    ],
    wrong: ['He could [went] home. → go', 'She must [has] known. → have', 'She wanted to [took] it. → take'],
    right: [
      '“I couldn’t stood it,” said Huck.',
      'All she could saw wood with was blunt.',
      'He would leave.',
      'The man she had spoken to walked away.',
    ],
  },
  {
    id: 'HAVE_PARTICIPLE',
    message: 'After “have” the verb needs its participle.',
    category: 'GRAMMAR',
    narration: true,
    find: findPreterites,
    wrong: [
      'She had [went] home. → gone',
      'I should have [wrote] sooner. → written',
      'They’ve [broke] it. → broken',
      'The old man had already [went] home. → gone',
      'The letter had been [wrote] in a hurry. → written',
    ],
    right: [
      'She had gone home.',
      'All they had went up in flames.',
      'The money they had went to the boy.',
      'She had rose petals in her hair.',
      'The sky was rose and gold, and he was broke.',
      'He had walked far.',
    ],
  },
  {
    id: 'DOUBLE_COMPARATIVE',
    message: 'One comparison is enough.',
    category: 'GRAMMAR',
    phrases: [
      ['[more <comparative>|worse|better]', '{2}'],
      [
        '[most best|easiest|biggest|strongest|fastest|oldest|youngest|tallest|smallest|happiest|saddest|darkest|kindest|nicest|strangest|coldest|warmest|worst]',
        '{2}',
      ],
    ],
    wrong: ['It was [more easier] that way. → easier', 'She was [more prettier] than Ann. → prettier'],
    right: ['It was much easier.', 'She wanted more, better ones.'],
  },
  {
    id: 'A_PLURAL',
    message: 'After “a” stands one of them.',
    category: 'GRAMMAR',
    phrases: [
      ['a|an|one|another (young|old|tall|strange|small) [women] !only|<gerund>', 'woman'],
      ['a|an|one|another (young|old|tall|strange|small) [men] !only|<gerund>', 'man'],
      ['a|an|one|another (young|old|small|little) [children] !only', 'child'],
      [
        'two|three|four|five|six|seven|many|several (young|old|armed) [woman|man|child] !<noun>',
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
    right: [
      'He was one of the family.',
      'One of the nine was lost.',
      'One of the garden walls fell.',
      'She was one of my friends.',
    ],
  },
  {
    id: 'LESS_FEWER',
    message: 'What can be counted is “fewer”.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      [
        'there|was|were|had|are|with|and|saw [less] people|men|women|children|soldiers|friends|words|ships|horses',
        'fewer',
      ],
    ],
    wrong: ['There were [less] people in the square. → fewer'],
    right: ['It took less than ten days.', 'He had less hope.'],
  },
  {
    id: 'WHO_WHICH',
    message: 'Somebody is “who”; “which” is for things.',
    category: 'GRAMMAR',
    narration: true,
    phrases: [
      [
        'man|woman|boy|girl|men|women|soldier|stranger|king|queen|doctor [which] was|were|had|has|stood|sat|came|lived|did',
        'who',
      ],
    ],
    wrong: ['The man [which] had spoken stood up. → who'],
    right: ['The house of the man, which was old, burned.'],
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

/**
 * Turns the object form into the subject form for “me and him”, which becomes “he and I”. Whatever
 * is neither “him” nor “her” becomes “they”, which fits the one other word its phrases allow,
 * “them”.
 */
const subject = (object: string) => ({ him: 'he', her: 'she' })[object] ?? 'they';

/**
 * Relies on the wrong verb being the last word of the phrase, as it is in each phrase that uses
 * this function. A phrase with another word after the brackets could hand over the wrong one. If
 * the lexicon has no base form, the result is an empty list, so nothing is suggested.
 */
function base(words: string[], lexicon: Lexicon): string | string[] {
  return lexicon.baseOfMisplaced(words.at(-1)!) ?? [];
}

/** Finds a past tense instead of a participle: "the boy had went", "it was wrote in a hurry". */
function* findPreterites({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, spoken, from, to }] of tokens.entries()) {
    const participle = spoken ? undefined : lexicon.participleOf(lower);
    if (!participle) continue;
    // One adverb may stand between the auxiliary and the verb: “had already went”. With two of
    // them, the second would be taken for the auxiliary, and nothing is reported.
    const isAdverb = /^(?:never|already|just|only|\p{L}+ly)$/u.test(tokens[index - 1]?.lower ?? '');
    // Takes the tokens from at most seven places back and leaves out the adverb. For “The old man
    // had already went” this gives “the old man had”.
    const earlier = tokens
      .slice(Math.max(0, index - 7), isAdverb ? index - 1 : index)
      .map((token) => token.lower);
    // Reversed, the nearest word comes first: “The money they had went” gives “had”, “they” and
    // “money”. The defaults keep the tests working at the start of a text. In “She had went home”
    // the third is empty, so no relative clause is assumed and “gone” is suggested.
    const [auxiliary = '', pronoun = '', noun = ''] = earlier.toReversed();
    const hit = { from, to, replacements: [participle] };
    // After a form of “be” the relative clauses below play no part, but some past tenses are also
    // adjectives or nouns and are left alone.
    if (/^(?:be|been|being|was|were)$/.test(auxiliary)) {
      // "He was broke", "the sky was rose".
      if (!/^(?:rose|broke|bore|woke|saw|was|were|did)$/.test(lower)) yield hit;
    } else if (/(?:^ha(?:d|s|ve)(?:n't)?|'ve)$/.test(auxiliary)) {
      // "The money they had went to the boy", "what little she had fell from her hand".
      const isRelative =
        (/^(?:i|you|he|she|it|we|they)$/.test(pronoun) && /^\w/.test(noun)) ||
        earlier.some((word) => /^(?:all|what|whatever|everything|anything|nothing|that)$/.test(word));
      // "She had rose petals in her hair."
      const isNoun = /^(?:rose|saw|bore|fell)$/.test(lower) && lexicon.isNoun(tokens[index + 1]?.lower ?? '');
      // Either reading is enough to drop the hit, because “had” is then a full verb and the next
      // word does not belong to it.
      if (!isRelative && !isNoun) yield hit;
    }
  }
}

/** Words that follow no article. Before them, "a" is a letter, as in "from a to b". */
const functionWords = new Set(
  'and as at if in is of on or up us it are an am all about was i to for the'.split(' '),
);

/**
 * Compares each “a” or “an” with the article that the sound of the next word calls for. Where
 * `articleFor` gives no answer, the article stays as it is.
 */
function* findArticles({ tokens }: Passage): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    if (token.lower !== 'a' && token.lower !== 'an') continue;
    // At the start of the text or after a mark, a capital A can be an ordinary article. Elsewhere
    // it is taken for a letter.
    const opens = index === 0 || tokens[index - 1]!.kind === 'mark';
    // "Plan A is off."
    const isLetter = token.text !== token.lower && !opens;
    // “AN” in capitals is left alone even where it could open a sentence.
    if (isLetter || token.text === 'AN') continue;
    let next = tokens[index + 1];
    // Looks past an opening quotation mark, so that in a “old” man the word “old” decides and not
    // the mark.
    if (next && /^["“‘']$/.test(next.text)) next = tokens[index + 2];
    // The gap belongs to the token directly after the article, even if that is a quotation mark:
    // the space stands before the mark, not before the word inside. This also leaves out an “a”
    // joined to what follows, as in “a)”.
    if (!next || tokens[index + 1]!.gap !== 'space') continue;
    const article = articleFor(next);
    if (article && article !== token.lower) {
      yield { from: token.from, to: token.to, replacements: [likeOriginal(article, token.text)] };
    }
  }
}

/** The article for the sound at the beginning of a word; undefined if both are possible or none is. */
function articleFor({ kind, text, lower }: Token): 'a' | 'an' | undefined {
  // Numbers are judged by how they are read. Whatever begins with 8 takes “an”, and so do 11 and
  // 18, alone or with two more digits: 1868 is “eighteen sixty-eight”. For 180 the pattern fails,
  // because a single digit is left over, and the answer is “a”.
  if (kind === 'number') return /^(?:8|1[18](?:\d\d)?(?!\d))/.test(lower) ? 'an' : 'a';
  // A capital followed by another capital or a digit suggests an abbreviation. It may be spelled
  // out or read as a word, so the right article cannot be told from the letters.
  if (kind !== 'word' || text.length === 1 || functionWords.has(lower) || /^\p{Lu}[\p{Lu}\d]/u.test(text))
    return undefined;
  // A letter is said by its name: "an X-ray", "a U-turn".
  if (/^\p{L}[-‑]/u.test(text)) return undefined;
  // Both articles are in use before these words, so neither is corrected.
  if (/^(?:herb|histor|hotel|habitual|hallucin|heroic|hypoth|hysteri)/.test(lower)) return undefined;
  // The h is silent here. These words must be caught before the last line, which would see a
  // consonant and answer “a”.
  if (/^(?:hour|honest|honou?r|heir)/.test(lower)) return 'an';
  // These begin with a vowel letter but are spoken with the sound of “you” or “won”. The letters
  // after “uni” decide: “uniform” and “unique” match, while “unimportant” does not and gets “an”
  // below. “One-eyed” matches, but “onerous” is kept out by the r.
  if (
    /^(?:unan|uni(?:[qtfvcos]|l[ao]|pol|dir)|us(?:e|u|a[gb])|ut[eio]|u(?:ku|bi|ra[nl]|rin|fo)|eu|ewe|one(?!r)|once|oui)/.test(
      lower,
    )
  )
    return 'a';
  // Words that begin with an accented or foreign letter are not judged.
  if (!/^[a-z]/.test(lower)) return undefined;
  return /^[aeiou]/.test(lower) ? 'an' : 'a';
}

/** Words that may be repeated, as in "had had", and words that are repeated for their sound or for emphasis. */
const saidTwice = new Set(
  `had very really long far many much so no oh ah ha ho la tick tock knock hush bye blah yeah okay tap thud beep boom bang
  drip clip clop chop drum ding dong cuckoo tsk tut pip big deep`.split(/\s+/),
);
/** Words that may be repeated in speech: "Hurry hurry!" */
const calledTwice = new Set(
  `there now well hey wait go good bad old never he please more over again poor sweet dear round little same help stop come easy slowly down higher faster closer worse
  older further only alone always maybe what why hear quick home cold dead ever rush night hello hurry kill burn gone fire
  shame holy left right look run yes up all mayday sorry ready wake think one`.split(/\s+/),
);

/**
 * Words that can open or introduce a clause which ends in a verb. The verb of the main sentence
 * may then follow at once, and if it is the same verb, the repetition is right.
 */
const relatives =
  /^(?:what|whatever|who|whoever|whom|which|where|how|that|those|all|everything|nothing|anything|things?|problem|trouble|truth|point)$/;

/**
 * Reports a word that follows itself after a plain space, unless the repetition can be meant. Each
 * check below removes one kind of correct repetition, so a pair is reported only if it passes them
 * all.
 */
function* findRepeatedWords({ tokens, text }: Passage): Iterable<Hit> {
  for (let index = 1; index < tokens.length; index++) {
    // `before` is missing for the first pair and `after` for the last, so both have to be read
    // with care; the two words between them exist at every step of the loop.
    const [before, first, second, after] = [
      tokens[index - 2],
      tokens[index - 1]!,
      tokens[index]!,
      tokens[index + 1],
    ];
    const word = first.lower;
    // The comparison uses the small letters, so “The the” is found. A comma between the words is a
    // token of its own and keeps them from being neighbours: “a long, long way” passes.
    if (word !== second.lower || first.kind !== 'word' || second.gap !== 'space') continue;
    // Three in a row are taken for emphasis, as in “No no no!”. Both sides are checked, because
    // otherwise the first or the last pair of the three would be reported.
    if (after?.lower === word || before?.lower === word || saidTwice.has(word)) continue;
    // The wider list counts only in quoted speech. In narration “there there” is still reported.
    if (first.spoken && calledTwice.has(word)) continue;
    // "Bora Bora", "Tom Tom"; but not "The the".
    if (second.text !== second.lower) continue;
    if (word === 'that' && !/^(?:he|she|it|they|we|i|you|the|a|his|her|their|my)$/.test(after?.lower ?? ''))
      continue;
    // "He gave her her coat", "she told you you were late", "they came in in a hurry".
    if (/^(?:her|you|in|on|it)$/.test(word) && before && readClasses(['they', before.text, word])[1] === 'v')
      continue;
    // "What it is is a trap", "those who can can stay".
    const isRelative = tokens
      .slice(Math.max(0, index - 7), index - 1)
      .some(({ lower }) => relatives.test(lower));
    // The added “they” puts the word where a verb is expected, so that a word with several
    // readings is read as one. Its own class letter is then cut off before the test.
    if (isRelative && /^[vx]/.test(readClasses(['they', word]).slice(1))) continue;
    // The hit covers both words, and the first is kept as written, so “The the” becomes “The” with
    // its capital.
    yield { from: first.from, to: second.to, replacements: [text.slice(first.from, first.to)] };
  }
}

/** Words for a group, which need no plural: "one of the rest", "one of the nine", "one of the first". */
const severalAlready =
  /^(?:two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|\p{L}+teen|\p{L}+ty|circle|ring|set|sex|night|best|worst|first|last)$/u;

/**
 * Looks for “one of”, a determiner and then a singular noun. The noun must come directly after the
 * determiner: “one of my old friend” is not reported, because “old” stands in its place.
 */
function* findOneOfSingular({ tokens }: Passage, { lexicon }: { lexicon: Lexicon }): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    if (token.lower !== 'one' || tokens[index + 1]?.lower !== 'of') continue;
    if (!/^(?:the|my|your|his|her|our|their|these|those)$/.test(tokens[index + 2]?.lower ?? '')) continue;
    const noun = tokens[index + 3];
    // A capital may mean a name, as in “one of the Dalmar”, and some nouns do not show whether
    // they are singular or plural. Both are left alone.
    if (noun?.kind !== 'word' || noun.text !== noun.lower || unclearNumber.has(noun.lower)) continue;
    // "One of those must go."
    const mayAct = /^th[eo]se$/.test(tokens[index + 2]!.lower) && lexicon.isVerb(noun.lower);
    // The endings in the list are broad. They are there for “thirteen” and “twenty”, but “one of
    // the party” passes through them too.
    if (severalAlready.test(noun.lower) || mayAct) continue;
    // "One of the garden walls", "one of those in the house".
    const classes = readClasses(tokens.slice(index + 2, index + 8).map(({ text }) => text));
    // The class letters must begin with a determiner and a noun, with no further noun behind it,
    // even after adjectives. “The garden walls” begins with `dnn` and is rejected, because the
    // noun that counts is “walls”; “my friend” before a period passes.
    if (!/^dn(?!a*n)/.test(classes)) continue;
    // A word that can also be an adjective may stand for a whole group, as in “one of the poor”,
    // and gets no plural.
    if (lexicon.isSingular(noun.lower) && !lexicon.isAdjective(noun.lower)) {
      // Plurals are formed like the third person of verbs.
      yield { from: noun.from, to: noun.to, replacements: [thirdPerson(noun.lower)] };
    }
  }
}

/**
 * Finds “i” as a pronoun, alone or in “i’m”, “i’ll”, “i’ve” and “i’d”. The contractions are clear
 * by themselves, so only the bare letter has to pass the tests of its surroundings.
 */
function* findSmallI({ tokens }: Passage): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    // Tests the text as written, since the lowered form would also match a correct “I”.
    if (!/^i(?:['’](?:m|ll|ve|d))?$/.test(token.text)) continue;
    // A bare “i” counts only if a separate word follows. At the end of a text or before a mark it
    // is passed over, so “he and i.” is not reported here.
    const next = tokens[index + 1];
    // "(i)" is a number, and "i.e." an abbreviation.
    if (
      token.text === 'i' &&
      (next?.gap === 'none' || tokens[index - 1]?.text === '(' || next?.kind !== 'word')
    )
      continue;
    // Only the first letter is replaced. The rest is copied, so a straight or curly apostrophe
    // stays as it was.
    yield { from: token.from, to: token.to, replacements: [`I${token.text.slice(1)}`] };
  }
}
