/*
 * Turns a table of easily confused words into a single rule. Each row holds a phrase with the
 * wrong word in brackets, the word that is meant, and a sentence that shows the mistake. The
 * phrase and the correction go into the rule's patterns, the sentence into its wrong examples, so
 * a row cannot be added without one. Because the written words are correctly spelt, the context in
 * a row is all that tells a mistake from proper use. It must therefore be narrow enough to exclude
 * sentences in which the written word is right.
 */
import type { Replacement, Rule } from '../rule';

const somebody = 'he|she|i|we|they|who|nobody|everybody|everyone';
/**
 * Forms of "have", after which a participle is due: "must have herd" means "heard", "had scene"
 * means "seen". The string is a bare list of alternatives, so a row can extend it with further
 * words, as the one for "scene" does with "never" and "ever". After these forms "one" can also be
 * a plain number, as in "he had one", so that row asks for more context: in "They had one the war"
 * an article and a word like "war" or "race" must follow before "won" is proposed. Apostrophes are
 * written straight here; the example "couldn’t" further up the table shows that curly ones in the
 * text match too.
 */
const had = "had|has|have|having|hadn't|hasn't|haven't|i've|you've|we've|they've|he'd|she'd";

/**
 * Correctly spelt words whose context needs a word that sounds or looks like them: the phrase in the syntax of
 * `phrases.ts`, the intended word and an example.
 */
const soundAlikes: [phrase: string, meant: string, example: string][] = [
  // Short words that are often mistyped.
  [
    'some|most|many|none|both|each|front|because|sort|kind|lot|afraid|tired|proud|instead|number|rest|care|piece|sight [off] <determiner|object>',
    'of',
    'She was afraid [off] the dark. → of',
  ],
  ['[of] toward|towards', 'off', 'He was looking [of] toward the house. → off'],
  [
    'away|back|down|far|up|out|home|come|came|run|ran|fled|hid|escaped|returned|different|exempt|safe|apart|absent|letter [form] <determiner|object>|here|there|behind',
    'from',
    'He turned away [form] the window. → from',
  ],
  [`${somebody} [though] <subject>|that|so|of|about|the|it`, 'thought', 'I [though] he was dead. → thought'],
  ['even [thought] <subject|determiner>', 'though', 'He went, even [thought] it rained. → though'],
  ['as [thought] <subject>', 'though', 'She looked as [thought] she knew. → though'],
  [
    'went|walked|looked|came|ran|go|passed|rode|drove|pushed|broke|slipped|way [though|thought|trough] <determiner|object>',
    'through',
    'They walked [though] the gate. → through',
  ],
  [`${somebody} [wood]`, 'would', 'He knew that she [wood] come. → would'],
  ['there|it|that|this [wood] be|have|never|not|take|seem', 'would', 'There [wood] be trouble. → would'],
  ['they|we [our] not|all|the|a|so|too|here|no|going|coming', 'are', 'They [our] not here. → are'],
  [
    'to|not|you [no] it|him|her|them|that $|and|but|was|is|were',
    'know',
    'He did not seem to [no] it. → know',
  ],
  ['ever [sense] $|then|that|he|she|they|the|i|we', 'since', 'He had limped ever [sense]. → since'],
  // Verbs.
  ['he|she|i|who|nobody|everybody [herd]', 'heard', 'She [herd] him sigh. → heard'],
  [`${had} [herd]`, 'heard', 'You must have [herd] of it. → heard'],
  [`${had}|never|ever [scene]`, 'seen', 'He had [scene] it before. → seen'],
  [
    `${had} (just|all) [one] the|a war|battle|race|game|prize|fight|match|bet`,
    'won',
    'They had [one] the war. → won',
  ],
  [
    'he|she|it|they|we|i [blue] out|the|up|down|on|through|across|his|her',
    'blew',
    'She [blue] out the candle. → blew',
  ],
  [
    'he|she|they|we|i [road] to|into|away|through|on|out|back|off|along|all',
    'rode',
    'They [road] into town. → rode',
  ],
  ['he|she|they|had|have [scent] <determiner|object>|for|word', 'sent', 'He [scent] her a letter. → sent'],
  [
    'was|were|is|are|got|felt|grew|so|too|very|looked [board] $|by|with|of',
    'bored',
    'She was [board] by his stories. → bored',
  ],
  [
    'was|were|been|got|get [court] at|by|on|up|stealing|trying',
    'caught',
    'He was [court] by the guards. → caught',
  ],
  ['was|were|been|being|got|had [throne]', 'thrown', 'He was [throne] from his horse. → thrown'],
  [
    'was|were|been|hands|horse|boat [tide] to|up|behind|together',
    'tied',
    'His hands were [tide] behind him. → tied',
  ],
  [
    "to|can't|couldn't|must|will|please|would|don't|not [weight] $|for|until|here|there|outside",
    'wait',
    'She could not [weight] for him. → wait',
  ],
  ["to|didn't|don't|must|will|would|could [chose]", 'choose', 'He had to [chose] one of them. → choose'],
  [
    'to|would|could|not [steel] the|some|food|from|money|it|my|his|her|anything',
    'steal',
    'He came to [steel] the crown. → steal',
  ],
  [
    'to|will|would|must|could [right] a (long|short) letter|note|book|poem|story|song',
    'write',
    'She sat down to [right] a letter. → write',
  ],
  [
    "didn't|couldn't|can't|don't|let's|would [by] a|an|some|it|him|her|them",
    'buy',
    'He couldn’t [by] a horse. → buy',
  ],
  ['to|must|would|could [flea] $|the|from|before|into', 'flee', 'They had to [flea] from the city. → flee'],
  ["to|tried|must|didn't [worn] him|her|them|you|us|me", 'warn', 'She tried to [worn] him. → warn'],
  [
    'always|never|must|would [where] a|an|the|his|her|my|black|white|it',
    'wear',
    'She must [where] a hat. → wear',
  ],
  [
    'to|could|would|not [brake] the|his|her|my|your|free|down|into|out !car|truck|train|fall',
    'break',
    'It would [brake] her heart. → break',
  ],
  [
    '[wondered|wondering] around|through|off|away|along|aimlessly',
    'wander*',
    'He [wondered] around the town. → wandered',
  ],
  ['[wandered|wandering] if|why|whether', 'wonder*', 'She [wandered] why he came. → wondered'],
  ['[reek|reeked|reeking|wreck|wrecked|wrecking] havoc', 'wreak*', 'The storm [wrecked] havoc. → wreaked'],
  [
    'tried|wanted|began|had|going|ready|forgot|need|needed [too] go|come|see|be|have|get|take|make|find|say|tell|run|leave|speak|keep|stop|help',
    'to',
    'He tried [too] speak. → to',
  ],
  // Adjectives.
  ['so|too|very|went|turned|grew|looked|deathly [pail]', 'pale', 'He went [pail]. → pale'],
  ['was|were|is|are|felt|so|too|very [soar] $|and|from', 'sore', 'His feet were [soar]. → sore'],
  ['am|is|are|was|were|so|too|be [scarred] of', 'scared', 'He was [scarred] of the dark. → scared'],
  [
    "not|was|were|be|is|isn't|wasn't|aren't [aloud] to|in|near",
    'allowed',
    'She was not [aloud] to speak. → allowed',
  ],
  [
    'said|read|laughed|wondered|thought|spoke|cried|out [allowed] $',
    'aloud',
    'He read it out [allowed]. → aloud',
  ],
  [
    'pulled|drawn|stretched|rope|line|string|wire (went|was|grew) [taught]',
    'taut',
    'The rope went [taught]. → taut',
  ],
  ['stood|stayed|remained|was|were [stationery]', 'stationary', 'The train stood [stationery]. → stationary'],
  [
    'went|go|ran|walked|came|looked|sat|stood|rode [strait] $|up|ahead|at|into|back|to|for|home|past|through',
    'straight',
    'He went [strait] home. → straight',
  ],
  [
    '[shear] terror|luck|force|size|cliff|drop|joy|will|panic|weight|number',
    'sheer',
    'It was [shear] luck. → sheer',
  ],
  [
    '[course] cloth|hair|voice|rope|sand|wool|fabric|linen|skin|grass|laugh|blanket',
    'coarse',
    'He wore [course] cloth. → coarse',
  ],
  ['[grate] deal|man|many|war|hall|pleasure|relief', 'great', 'They talked a [grate] deal. → great'],
  ['a|the [fowl] smell|stench|mood|taste|weather|temper', 'foul', 'There was a [fowl] smell. → foul'],
  [
    'a|the [grizzly] sight|scene|discovery|murder|task|death|details',
    'grisly',
    'It was a [grizzly] murder. → grisly',
  ],
  // Nouns.
  [
    'gave|paid|pay|give|him|her|me|them a|the (great|fine|nice) [complement]',
    'compliment',
    'He paid her a [complement]. → compliment',
  ],
  [
    'the|a|this|that|his|her [hole] time|thing|day|world|way|place|family|house|story|truth|life|lot|night|week|month|year|town|village|pie|cake|tower|city|crew|point|idea',
    'whole',
    'They ate the [hole] pie. → whole',
  ],
  [
    'held|hold|took|take|dropped|pulled|gripped|gathered|loosened|grabbed|seized|tightened the|his|her [reigns]',
    'reins',
    'He dropped the [reigns]. → reins',
  ],
  [
    'on|upon|the|his (royal|empty|golden|iron) [thrown] $|and|room|of',
    'throne',
    'The king sat on his [thrown]. → throne',
  ],
  ['down|up|along the [isle] !of', 'aisle', 'She walked down the [isle]. → aisle'],
  ['before|at|on|to the (stone|high) [alter] !ego', 'altar', 'They knelt before the [alter]. → altar'],
  ['easy|its|their|of [pray] $|and|was', 'prey', 'He was easy [pray]. → prey'],
  ['guardian|fallen|avenging [angle]', 'angel', 'She was his guardian [angle]. → angel'],
  [
    'a|an|the|this|that (old|ancient|dark) [prophesy] $|that|of|was',
    'prophecy',
    'It was an old [prophesy]. → prophecy',
  ],
  ['the|a [canon] fired|roared|boomed|ball|fire', 'cannon', 'The [canon] roared. → cannon'],
  ['to|in|fight|fought a [dual]', 'duel', 'He fought a [dual]. → duel'],
  ['the|a (big|wild) [heard] of', 'herd', 'They met a [heard] of goats. → herd'],
  ['wagged|swished|flicked <determiner> (long|bushy) [tale]', 'tail', 'The dog wagged its [tale]. → tail'],
  ['fairy|tall [tail]', 'tale', 'It was a fairy [tail]. → tale'],
  [
    '[lightening] flashed|bolt|struck|storm|strike|split|lit',
    'lightning',
    'The [lightening] struck twice. → lightning',
  ],
  ['thunder and [lightening]', 'lightning', 'It came with thunder and [lightening]. → lightning'],
  ['in [vein] $', 'vain', 'He called her in [vein]. → vain'],
  ['of [coarse] $|not|he|she|i|they|we|you|it', 'course', 'Of [coarse] not. → course'],
  ['lost|caught|catch|lose [site] of', 'sight', 'They lost [site] of him. → sight'],
  ['out of|first|at [site] $', 'sight', 'He was out of [site]. → sight'],
  ['upon|bless|save|sold my|his|her|your [sole]', 'soul', 'Upon my [sole], he sang. → soul'],
  ['in|with|of|sharp|great|terrible|the [pane] $|and|in|of', 'pain', 'He cried out in [pane]. → pain'],
  [
    'his|her|my|long|dark|black|fair|curly|red [hare] $|was|fell|hung|stood|and',
    'hair',
    'She combed her [hare]. → hair',
  ],
  [
    'good|next|this|every|early|one [mourning] $|when|he|she|they|the|after',
    'morning',
    'One [mourning] he left. → morning',
  ],
  ['[cereal] killer|killers', 'serial', 'He was a [cereal] killer. → serial'],
  ['bridal|honeymoon|hotel [suit]', 'suite', 'They took the bridal [suit]. → suite'],
  [
    'the [heroin] of the|our|his|her|this story|book|novel|tale|play|film',
    'heroine',
    'She was the [heroin] of the play. → heroine',
  ],
  ['bag|sack|cup|handful of [flower]', 'flour', 'He bought a sack of [flower]. → flour'],
  ['piece|smell|slab|plate|pound of [meet]', 'meat', 'She cut a piece of [meet]. → meat'],
];

/** A star at the end of the intended word takes the ending of the written one. */
const keepingEnding = (correction: string): Replacement =>
  correction.endsWith('*')
    ? (words) =>
        correction.slice(0, -1) + (words.map((word) => /(?:ed|ing)$/.exec(word)?.[0]).find(Boolean) ?? '')
    : correction;

/**
 * Patterns and wrong examples come from the same rows, so the two cannot drift apart. A plain
 * correction is used as it stands. A starred one becomes a function that drops the star and
 * appends the "ed" or "ing" of the written word: "wondered" with "wander*" gives "wandered", and
 * "reek", which has neither ending, gives "wreak". Nothing else in the spelling is adjusted, so a
 * star suits only verbs that take both endings unchanged; "write*" would yield "writeing". The
 * right sentences guard the contexts: in "The thrown stone missed him." the word "stone" is none
 * of those allowed after "thrown", so "throne" is not proposed.
 */
export const soundAlike: Rule = {
  id: 'SOUND_ALIKE',
  message: 'This word sounds or looks like the one that is meant here.',
  category: 'CONFUSED_WORDS',
  phrases: soundAlikes.map(([phrase, correction]) => [phrase, keepingEnding(correction)]),
  wrong: soundAlikes.map(([, , example]) => example),
  right: [
    'The thrown stone missed him.',
    'She knew the board of the school.',
    'They form a circle around the fire.',
    'He took two off the shelf.',
    'They herd sheep.',
    'He is the one who won.',
    'It was he, though he never said so.',
  ],
};
