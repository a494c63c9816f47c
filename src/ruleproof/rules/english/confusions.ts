/*
 * A table of rules for words that sound or look alike, where the neighbours decide which one is
 * meant. A rule lists short phrases with the doubtful word in brackets and the replacement beside
 * them; where one phrase covers several forms, a function picks the replacement from the matched
 * words, as “loosing” gives “losing”. Some rules add a `find` for cases that fixed lists of
 * neighbours cannot cover. Several come in opposite pairs, such as `ITS_IT_IS` and `IT_IS_ITS`, so
 * a change to one should be checked against the examples of the other.
 */
import type { Rule } from '../rule';
import { needsContraction, needsPossessive } from './possessives';
import { findThen, findToo, findWhere } from './then-where-too';

/**
 * Goes into a phrase of `THERE_THEIR` after verbs like “knew” or “met”. In “She knew there mother
 * well” the three places are filled by “knew”, “there” and “mother”, and “their” is offered. After
 * such verbs “there” may just as well be a place, so only nouns that name somebody’s relatives
 * count. The text is put between other alternatives: it must not begin or end with a bar, and a
 * space inside an entry would begin a new place in the phrase.
 */
const kin = 'mother|father|parents|brother|brothers|sister|sisters|son|sons|daughter|daughters|uncle|aunt';
/**
 * Plurals, because “their” speaks of several owners, each with his own. `THERE_THEIR` uses the
 * list twice: at the beginning of a sentence before a past form or “met”, as in “There eyes met”,
 * and after prepositions such as “in” or “over”. The second use is the delicate one, because “over
 * there” is also a place: “Over there people stared.” stays unreported since “people” is not in
 * the list. A noun that often follows a place should therefore not be added.
 */
const body =
  'eyes|heads|hands|faces|hearts|minds|lives|voices|names|shoulders|feet|arms|clothes|parents|children';

/** Words after which a clause, and so a contraction, can begin. */
const openers =
  'if|when|because|think|know|sure|hope|glad|maybe|perhaps|unless|since|say|says|said|guess|suppose|although|though|while|until';

/** Words for the state of somebody or something, for use before `links`. */
const states =
  '(still|all|so|too|just|already|really|very) ready|tired|angry|awake|asleep|alive|dead|afraid|hungry|safe|sorry|alone|sure|wrong|right|late|better|worse|over|gone|mad|crazy|lost|hurt|cold|dark|true|possible|impossible|dangerous|here|lying|wrong';
const links = 'to|of|for|with|that|than|this|about|now|again|and|or|but';

/** Things that can belong to a person but cannot describe one. */
const owned =
  'name|bag|coat|hat|hand|hands|eyes|face|hair|head|heart|mind|mouth|voice|mother|father|parents|room|house|shoes|boots|clothes|keys|phone|horse|sword|gun|life|turn|fault|job';

/**
 * Places where somebody lies, for two phrases of `LIE_LAY`. “Laid” and “laying” are right when a
 * thing is put down or an egg is laid, so the place has to show that a body is resting: “was
 * laying in the grass” becomes “lying”, while “The hen was laying in the barn.” is left alone
 * because “barn” is not here. “Back” and “side” serve for “laid on his back”. The phrases put
 * “the”, “his”, “her” or “my” in front, so the entries carry no article.
 */
const beds = 'bed|floor|grass|ground|sofa|couch|sand|snow|back|side|grave|road|street|sun';

/** Words that sound or look alike, told apart by their context. */
export const confusions: Rule[] = [
  {
    id: 'COULD_OF',
    message: 'The verb here is “have”; in speech it only sounds like “of”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        "could|should|would|must|couldn't|shouldn't|wouldn't|i'd|he'd|she'd|we'd|they'd|you'd (not|never|always|easily|still|at) (least) [of] !course",
        'have',
      ],
      ['<subject>|who|that|there might|may (not|never|well) [of] !course', 'have'],
      ['ought to [of] <past>|been|gone|done|known|seen', 'have'],
    ],
    wrong: ['He could [of] told me. → have', 'You shouldn’t [of] come. → have'],
    right: ['He could, of course, have told me.', 'We would of course help.'],
  },
  {
    id: 'ITS_IT_IS',
    message: '“Its” shows that something belongs to it. For “it is” or “it has” write “it’s”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[its] a|an|the|been|my|your|his|our|because|gonna|okay', 'it’s'],
      ['^ [its] going|raining|snowing|getting', 'it’s'],
      [
        '^ [its] true|over|cold|hot|late|dark|fine|all|nothing $|that|outside|now|in|here|again|and|but',
        'it’s',
      ],
      [`${openers} [its] ${states} $|${links}`, 'it’s'],
    ],
    find: needsContraction(['its'], 'it’s'),
    wrong: [
      'I think [its] a trap. → it’s',
      '[Its] been years. → It’s',
      '[Its] raining again. → It’s',
      'Maybe [its] better this way. → it’s',
      'I know [its] here somewhere. → it’s',
    ],
    right: [
      'There was no danger of its being lost.',
      'He spoke of its not having rained.',
      'It was lost, and its not being known helped nobody.',
      'The town and its sprawling harbour slept.',

      'The dog wagged its tail.',
      'Its true name was lost.',
      'Its only door was shut.',
      'In its time it was feared.',
      'I know its better side.',
      'He heard its going.',
      'If its wing heals, it will fly.',
    ],
  },
  {
    id: 'IT_IS_ITS',
    message: '“It’s” means “it is” or “it has”. What belongs to it is “its”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["[it's] own", 'its'],
      [
        "in|on|of|from|with|by|under|over|into|onto|behind|beneath|inside|around|against|above|below|lost|shook|wagged|raised|lifted|opened|closed|spread [it's] <noun> !who|that|which",
        'its',
      ],
    ],
    find: needsPossessive(["it's"], 'its'),
    wrong: [
      'The cat has a mind of [it’s] own. → its',
      'The dog wagged [it’s] tail. → its',
      'The village kept [it’s] secrets. → its',
      'The storm had spent [it’s] strength. → its',
    ],
    right: [
      'I like it because it’s old.',
      'It’s tail wind all the way.',
      'Now that I think of it, it’s time.',
      'He knew it’s time.',
      'He said it’s fog.',
      'That night it’s rain.',
    ],
  },
  {
    id: 'YOUR_YOU_ARE',
    message: '“Your” shows what belongs to you. For “you are” write “you’re”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['^ [your] welcome $', 'you’re'],
      ['^ [your] right|wrong|late|crazy|mad !was|is|of|to|side|hand|arm|leg|eye|foot|ear', 'you’re'],
      [`${openers} [your] ${states} $|${links}`, 'you’re'],
      ['glad|happy|when|if [your] home $|early|late|safe', 'you’re'],
    ],
    find: needsContraction(['your'], 'you’re'),
    wrong: [
      '“[Your] welcome.” → You’re',
      'I hear [your] a doctor. → you’re',
      '[Your] going to fall. → You’re',
      'I know [your] tired. → you’re',
      'When [your] ready, knock. → you’re',
    ],
    right: [
      'Your coming here was a mistake.',
      'I remember your leaving.',
      'It was strange, my dear, your spending the night there.',

      'Your welcome was warm.',
      'It is on your right.',
      'Your right hand is bleeding.',
      'I know your tired eyes.',
      'Tell me if your right arm hurts.',
    ],
  },
  {
    id: 'YOU_ARE_YOUR',
    message: '“You’re” means “you are”. What belongs to you is “your”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["[you're] own", 'your'],
      ["in|on|of|from|with|at|under|into|behind|to [you're] <noun> !enough|to", 'your'],
      [`[you're] ${owned}`, 'your'],
    ],
    find: needsPossessive(["you're"], 'your'),
    wrong: [
      '[You’re] house is lovely. → Your',
      'Mind [you’re] own business. → your',
      'Look in [you’re] pocket. → your',
      'Watch [you’re] step. → your',
      'Put down [you’re] bag. → your',
      'What’s [you’re] name? → your',
    ],
    right: [
      'The horse you’re training is lame.',
      'If you’re sitting down, stay there.',
      'You’re good company.',
      'You’re home.',
      'Come in, you’re late.',
      'You’re family.',
      'You’re king now.',
    ],
  },
  {
    id: 'THEIR_THERE',
    message: '“Their” shows what belongs to them; a place, or what exists, is “there”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        "[their|they're] is|are|was|were|isn't|wasn't|aren't|weren't|has|had|would|must|could|should|seemed|came",
        'there',
      ],
      [
        "over|sit|stand|stood|sat|waiting|get|got|been|go|went|stay|lives|lived|live [their|they're] $",
        'there',
      ],
      ['[their] .|,|!|?|;|”', 'there'],
      [
        'been|go|went|get|got|stay|stayed|stood|sat|live|lived|out|over|back [their] before|again|now|already|too|yet|alone|first|like|waiting|when|until|for|with',
        'there',
      ],
      ['over|out|up|down [their] by|near|behind|in|on|at|and|with', 'there'],
    ],
    wrong: [
      '[Their] was a knock at the door. → There',
      'She lived over [their]. → there',
      'There was no one [their]. → there',
    ],
    right: [
      'Their house was dark.',
      'There was a knock.',
      'They watched over their flocks.',
      'The farm was theirs.',
    ],
  },
  {
    id: 'THERE_THEIR',
    message: 'What belongs to them is “their”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["[there|they're] own", 'their'],
      ['is|was this|that [there] <noun> $', 'their'],
      ['what|who|where are|were [there] <noun> $', 'their'],
      [`^ [there|they're] ${body}|boots|horses <past>|met`, 'their'],
      [`knew|forgot|met|loved|missed|buried|remembered [there|they're] ${kin}|names`, 'their'],
      [`in|from|over|through|around|under|behind|between [there] ${body}|beds|rooms`, 'their'],
    ],
    find: needsPossessive(['there', "they're"], 'their'),
    wrong: [
      '[There] dog was old. → Their',
      'They left [there] coats behind. → their',
      'They built it with [there] own hands. → their',
      'They shook [there] heads. → their',
      'The soldiers cleaned [there] rifles. → their',
      'They sold [there] farm. → their',
      'He lost [they’re] way. → their',
      'She knew [there] mother well. → their',
      'The twins forgot [they’re] names. → their',
    ],
    right: [
      'Over there people stared.',
      'They dined there again.',

      'From there he watched.',
      'They’re owned by the crown.',
      'They stood there hours.',
      'He lived there years ago.',
      'He found people there.',
      'She put it there last night.',
    ],
  },
  {
    id: 'THEIR_THEY_ARE',
    message: 'For “they are” write “they’re”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['^ [their|there] going|coming|not|gone|leaving|all !the|of|is|was|to <gerund|adjective>', 'they’re'],
      [`${openers} [their|there] ${states} $|${links}`, 'they’re'],
      ['^ [there] the best|worst|ones in|of|we|i|who', 'they’re'],
      ['^ [there] dead|gone|alive|late|asleep|safe|lost|awake|ready $', 'they’re'],
    ],
    find: needsContraction(['their', 'there'], 'they’re'),
    wrong: [
      '[Their] not coming back. → They’re',
      '[Their] going to kill us. → They’re',
      'If [there] late again, we leave. → they’re',
      'Do you know if [their] still awake? → they’re',
    ],
    right: [
      'Since their being in love she smiled.',
      'Here and there rolling hills rose.',

      'Their coming was a surprise.',
      'There all was quiet.',
      'If there is time.',
      'I think there better men fell.',
      'Coming home was good.',
    ],
  },
  {
    id: 'WHOSE_WHO_IS',
    message: '“Whose” asks what belongs to somebody; “who’s” means “who is” or “who has”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[whose] going|coming|been|there|that $', 'who’s'],
      ['[whose] going|coming|been to|with|in|on|here|there|a|the', 'who’s'],
      [
        "[who's] house|fault|idea|turn|side|name|car|book|voice|face|blood|hand|hands|eyes|son|daughter",
        'whose',
      ],
      ["^ [who's] <noun> is|are|was|were this|that|it|these|those", 'whose'],
    ],
    find: function* (passage, facts) {
      // A rule has a single `find`, so this one runs two searches, one for each direction of the
      // mistake. This half looks for “who’s” before something that is owned, as in “Anna, who’s
      // letters he had read”. Both halves go through the whole passage, so the hits come grouped
      // by direction and not in the order of the text.
      yield* needsPossessive(["who's"], 'whose')(passage, facts);
      // The other direction: “a man whose never late” needs “who’s”. The two halves are given
      // different words to look for, so they do not compete for the same one.
      yield* needsContraction(['whose'], 'who’s')(passage, facts);
    },
    wrong: [
      '“[Whose] there?” → Who’s',
      'I know [who’s] fault it is. → whose',
      '[Who’s] coat is this? → Whose',
      'He met Anna, [who’s] letters he had read. → whose',
      'He met a man [whose] never late. → who’s',
    ],
    right: [
      'A man whose late wife he had known came in.',
      'Whose house is this?',
      'Who’s coming?',
      'She knows who’s boss.',
    ],
  },
  {
    id: 'THEN_THAN',
    message: 'A comparison needs “than”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['rather [then]', 'than'],
      [
        'more|less|other [then] a|an|one|two|three|ever|before|usual|anyone|anything|enough|half|twice|that|just',
        'than',
      ],
      ['better|worse [then] ever|before|usual|anyone|anything|nothing|most|me|him|them|us|that', 'than'],
      [
        'is|was|were|are|be|been|much|far|even|no|looked|felt|seemed <comparative> [then] <determiner|object>|i|he|she|they|we|before|ever',
        'than',
      ],
      ['rather <word> [then] !$', 'than'],
      ['more|less <adjective>|often|likely|slowly|quickly [then] !$|he|she|i|they|we|it', 'than'],
      ['cost|costs|weighed|knew|know|knows|earned|is|was|be|had more|less [then] <subject>', 'than'],
    ],
    find: findThen,
    wrong: [
      'I would stay rather [then] run. → than',
      'She was taller [then] her brother. → than',
      'It cost more [then] a house. → than',
      'I would rather die [then] go back. → than',
      'It gave her more pain [then] she had feared. → than',
    ],
    right: [
      'She looked once more, then turned.',
      'He took one more look then he had to go.',
      'He felt better then.',
      'Rather than run, she stayed.',
      'I would rather go then.',
    ],
  },
  {
    id: 'TO_TOO',
    message: 'More than enough is “too”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        "is|was|were|are|be|been|far|way|it's|that's|i'm|he's|she's|not|all [to] much|many|late|early|soon|small|big|hard|dark|cold|hot|tired|weak|young|old|heavy|loud !as|for|to|from",
        'too',
      ],
      ['^ [to] late|much $', 'too'],
      ['gone|go|goes|went|going [to] far|fast $', 'too'],
      [
        "is|was|were|are|am|be|been|felt|seemed|looked|grew|got|it's|i'm|he's|she's [to] <quality> $|to|for|and|but|now",
        'too',
      ],
      ['have|had|has|with|drank|drunk|ate|eaten|said|spent|asked [to] much|many', 'too'],
      [
        "is|was|were|am|are|been|i'm|he's|she's|it's|we're [to] tired|late|early|young|old|weak|afraid|busy|drunk|sick|ill|scared|small|dark to",
        'too',
      ],
    ],
    find: findToo,
    wrong: [
      'It was [to] late. → too',
      'He is far [to] young. → too',
      'She was [to] tired to talk. → too',
      'He ran in [too] find her. → to',
    ],
    right: [
      'He was kind to many people.',
      'From early to late she worked.',
      'It was too late.',
      'He was too sound asleep.',
      'Here too the wind blew.',
    ],
  },
  {
    id: 'LOSE_LOOSE',
    message: 'What you no longer have, you lose. “Loose” is the opposite of tight.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        '[loose|loosing|loosed] my|your|his|her|its|our|their|a|the|some mind|way|temper|job|weight|control|time|hope|faith|nerve|interest|balance|game|war|battle|money|home|house|life|footing',
        ([first]) => (first === 'loose' ? 'lose' : first === 'loosing' ? 'losing' : 'lost'),
      ],
      [
        '[loose|loosing] control|weight|hope|interest|faith|touch|sight',
        ([first]) => (first === 'loose' ? 'lose' : 'losing'),
      ],
      [
        'to|will|would|could|might|not|never|you|we|i|they [loose] this|that|it|him|her|you|me|us|them|everything|everyone|anyone|anything|hope',
        'lose',
      ],
      [
        "to|will|would|could|might|must|can|can't|couldn't|don't|didn't|won't [loose] !the|his|her|their|an",
        'lose',
      ],
      [
        'is|was|were|are|came|come|comes|broke|break|hung|hang|hanging|let|set|cut|shook|too|some|a [lose]',
        'loose',
      ],
    ],
    wrong: [
      'I will [loose] my mind. → lose',
      'We are [loosing] control. → losing',
      'He didn’t want to [loose] her. → lose',
      'The rope was [lose]. → loose',
    ],
    right: [
      'Loose the hounds!',
      'He wore a loose shirt.',
      'Don’t lose hope.',
      'They let loose the dogs.',
      'Was it his to lose?',
    ],
  },
  {
    id: 'PAST_PASSED',
    message: '“Passed” is what somebody did; where they went is “past”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'crept|glided|sailed|sped|raced|squeezed|stumbled|shuffled|strolled|stepped|jogged|glanced|far|just|right|walk|walked|went|ran|drove|rode|flew|hurried|rushed|strode|slipped|swept|strolled|marched|looked|stared|pushed|brushed|go|get|got (right|straight|just) [passed] <determiner|object>',
        'past',
      ],
      ['half|quarter [passed] <number>|one', 'past'],
      ['in the [passed] $', 'past'],
      ['^ he|she|they|i|we|it [past] him|her|them|me|us|the|a|his|my', 'passed'],
      ['years|months|weeks|days|hours|minutes [past] before|until|since|without|and', 'passed'],
      [
        "had|has|have|hadn't|hasn't|haven't (just|already|not) [past] $|<determiner|object>|by|through|over|out|on|away|since",
        'passed',
      ],
      ['time|moment|day|night|hour|storm|danger [past] quickly|slowly|quietly|before|without', 'passed'],
    ],
    wrong: [
      'She walked [passed] the church. → past',
      'It was half [passed] nine. → past',
      'He [past] her the salt. → passed',
    ],
    right: [
      'She passed the church.',
      'The hour she went passed slowly.',
      'They had passed the church.',
      'It was ten minutes past the hour.',
    ],
  },
  {
    id: 'QUIET_QUITE',
    message: '“Quiet” is without noise; “quite” means rather.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[quiet] a|an few|lot|bit|while|sight|good|some', 'quite'],
      ['be|keep|stay|kept|stayed|went|fell [quite] $', 'quiet'],
      ['[quite] as a mouse|grave|tomb', 'quiet'],
      ['[quiet] a surprise|shock|sight|feat|story|achievement|change|woman|character', 'quite'],
      ['was|is|were|so|very|too|all [quite] $|now|again|except', 'quiet'],
      ['lay|sat|stay|stayed|keep|kept [quite] for|until|while|and|now|when', 'quiet'],
      ['is|was|were|am|are|been|seem|seems|seemed|looked|not [quiet] <adjective|past> !enough', 'quite'],
    ],
    wrong: [
      'There were [quiet] a few of them. → quite',
      '“Be [quite]!” → quiet',
      'It was [quiet] a surprise. → quite',
      'The house was [quite] now. → quiet',
    ],
    right: ['It was quiet a moment ago.', 'Not quite.', 'Quite a few came.', 'Was he sure? Not quite.'],
  },
  {
    id: 'BREATH_BREATHE',
    message: '“Breathe” is what you do, a “breath” is what you take.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['can|could not [breath]', 'breathe'],
      [
        'a|his|her|my|their|your|the|last|another|one (deep|long|sharp|last|single|slow|shaky|ragged|shallow|steadying) [breathe]',
        'breath',
      ],
      ["can't|couldn't|cannot|hardly|barely|could|can [breath]", 'breathe'],
      ['trying|able|tried|wanted|how|began|started|need|needed|forgot|struggled to [breath]', 'breathe'],
    ],
    wrong: ['He took a deep [breathe]. → breath', 'I couldn’t [breath]. → breathe'],
    right: ['He held his breath.', 'Let the wine breathe.'],
  },
  {
    id: 'ADVICE_ADVISE',
    message: '“Advice” is what you get, “advise” is what somebody does.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['some|any|of|my|your|his|her|their|the (good|sound|bad|best|last) [advise] $|was|is|and', 'advice'],
      ['to|would|could|can|must|i [advice] <object|determiner>|against', 'advise'],
    ],
    wrong: ['Take my [advise]. → advice', 'I [advice] you to leave. → advise'],
    right: ['I advise you to leave.', 'She asked for advice.'],
  },
  {
    id: 'ACCEPT_EXCEPT',
    message: 'What you take, you accept; what is left out is excepted.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['i [except] your|his|her|their|the apology|offer|invitation|gift|challenge|terms', 'accept'],
      ["can't|cannot|couldn't|won't [except] that|this|it", 'accept'],
      ["will|would|won't|can't|cannot|wouldn't (not|never) [except] <determiner|object>", 'accept'],
      [
        "to|will|would|can|can't|cannot|could|couldn't|must|not|please [except] <determiner> (<adjective>) offer|invitation|apology|apologies|gift|challenge|truth|fact|money|terms|fate|defeat|blame|thanks",
        'accept',
      ],
      [
        'everyone|everybody|everything|nothing|nobody|all|anyone [accept] <determiner|object>|for|<name>',
        'except',
      ],
      ['^ he|she|they|i|we [excepted] <determiner>|it', 'accepted'],
    ],
    wrong: [
      'I will not [except] the money. → accept',
      'Everyone [accept] him left. → except',
      'She [excepted] the gift. → accepted',
    ],
    right: [
      'Everyone except him left.',
      'Not that I cared, except the money was gone.',
      'Present company excepted.',
    ],
  },
  {
    id: 'AFFECT_EFFECT',
    message: 'To affect something is to have an effect on it.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['^ the [affects] were|are|of', 'effects'],
      [
        'the|an|no|any|side|little|some|this|that|desired (immediate|desired|same|opposite|strange|calming) [affect|affects] $|on|of|was|is|and',
        ([, , word]) => (word === 'affects' ? 'effects' : 'effect'),
      ],
      ['took|take|takes|into [affect]', 'effect'],
      [
        "will|would|did|didn't|won't|can|could|not|to [effect] me|him|her|us|them|you|my|your|his|our|their",
        'affect',
      ],
      ['<modal> [effect] the|everyone|everything !change|changes|escape|rescue|release|cure', 'affect'],
      ['[effected] me|him|us|them|you|everyone', 'affected'],
      ['[effected] her $|badly|deeply|most|more', 'affected'],
    ],
    wrong: [
      'The [affects] were terrible. → effects',
      'The [affect] of the drug wore off. → effect',
      'It did not [effect] him. → affect',
      'The news [effected] her badly. → affected',
    ],
    right: [
      'The effect was immediate.',
      'It did not affect him.',
      'They hoped to effect a change.',
      'The doctor effected her release.',
    ],
  },
  {
    id: 'LEAD_LED',
    message: 'The past tense of “lead” is “led”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['^ he|she [lead] him|her|them|me|us|the|a', 'led'],
      [
        'had|was|were|been|has|being [lead] to|into|by|him|her|them|me|us|away|through|astray|up|down|back|off|out',
        'led',
      ],
      [
        'path|road|trail|corridor|door|track|street|passage|tunnel|hallway [lead] to|down|up|into|through|past|out|back|nowhere|away',
        ['led', 'leads'],
      ],
    ],
    wrong: [
      'He [lead] them to the river. → led',
      'He was [lead] into a cell. → led',
      'The path [lead] down to the river. → led',
    ],
    right: ['The pipe was lead.', 'You lead, I follow.', 'The stairs lead down.'],
  },
  {
    id: 'WERE_WHERE',
    message: '“Where” asks for a place; “were” is the past of “are”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["^ [we're] are|is|did|do|does", 'where'],
      ['^ [were] are|is|did|do|does|have|has|will|would|can', 'where'],
      ['they|we [where] <gerund>|not|all|both|just|still|never|already', 'were'],
      ['^ they|we [where] late|too|so|there|here|tired|alone|happy|hungry|afraid|lost|gone|in|at|on', 'were'],
      ['wonder|wondered|wondering|ask|asked|knows [were] <determiner>|he|she|they|it|i|we|you', 'where'],
      ["that's [were]", 'where'],
      ['know|knew|see|remember|forgot|tell|told|idea [were] he|she|they|it|i|we|you|the', 'where'],
    ],
    find: findWhere,
    wrong: [
      '[Were] are you going? → Where',
      'They [where] waiting. → were',
      'We [where] late. → were',
      'I wonder [were] he went. → where',
      'He didn’t know [were] she was. → where',
      'The others [where] invited. → were',
    ],
    right: [
      'He looked for places where women sang.',
      'They used old boards where possible.',
      'They were waiting where he left them.',
      'I wonder where they are.',
      'The men he knew were tired.',
    ],
  },
  {
    id: 'HEAR_HERE',
    message: 'You hear a sound; you are here.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['come|came|over|right|get|been|stay|stayed|from|out|up|down|are|is|am|was [hear] $', 'here'],
      [
        "can|can't|could|couldn't|cannot [here] you|him|her|me|it|them|us|the|a|my|your|that|something|nothing",
        'hear',
      ],
      ['^ i|we [here] <object>|he|she|they|that|a|the|something', 'hear'],
    ],
    wrong: [
      '“Come [hear].” → here',
      'I can [here] you. → hear',
      'I [here] you are leaving. → hear',
      'I [here] him coming. → hear',
    ],
    right: ['Come here.', 'She could hear him.', 'Speak up, I can’t hear.', 'Are we here?'],
  },
  {
    id: 'KNOW_NO',
    message: 'What is in your head, you know.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["don't|didn't|i|doesn't [no] what|that|how|why|where|who|if|him|her|them|you|it", 'know'],
      ['not|to|you|they|we [no] what|how|why|where|who|if|whether', 'know'],
    ],
    wrong: ['I don’t [no] what to say. → know', 'He did not [no] what to say. → know'],
    right: ['“No, what is it?”', 'There is no way.', 'He had no one.'],
  },
  {
    id: 'THREW_THROUGH',
    message: 'What you go into and out of, you go through.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'go|went|walked|ran|blew|flew|rode|drove|slipped|crawled|broke|pushed|looked|get|got|came|come|right|passed|going|halfway|all [threw] <determiner|object>',
        'through',
      ],
      [
        'climbed|stepped|stared|reached|fell|leapt|jumped|peered|led|poured|squeezed|burst|shone|crept|hurried [threw] <determiner|object>',
        'through',
      ],
      ['^ he|she|they|i|we [through] the|a|his|her|my|it|him|himself|herself|up|open|back', 'threw'],
    ],
    wrong: [
      'She ran [threw] the woods. → through',
      'He [through] the letter into the fire. → threw',
      'She climbed [threw] the window. → through',
    ],
    right: [
      'She threw the ball.',
      'He ran and threw the rope.',
      'The woman he looked through the glass at was gone.',
    ],
  },
  {
    id: 'OF_OFF',
    message: 'Away from something is “off”.',
    category: 'CONFUSED_WORDS',
    phrases: [['fell|jumped|climbed|stepped|hopped|slid|leapt|rolled|slipped [of] <determiner>', 'off']],
    wrong: ['He fell [of] the roof. → off'],
    right: ['He fell off the roof.', 'He died of the fever.'],
  },
  {
    id: 'A_PART_OF',
    message: 'What belongs to a whole is “a part” of it; “apart” means separate.',
    category: 'CONFUSED_WORDS',
    phrases: [['be|being|was|am|become|became|is|feel|felt [apart] of', 'a part']],
    wrong: ['I want to be [apart] of it. → a part'],
    right: ['They stood apart.', 'She was a part of it.'],
  },
  {
    id: 'EVERY_DAY',
    message: 'How often something happens is “every day”; “everyday” means ordinary.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[everyday] i|he|she|we|they|it', 'every day'],
      ['came|went|comes|goes|go|it|there|him|her|them|here|work|worked [everyday] $', 'every day'],
    ],
    wrong: ['He came [everyday]. → every day', '[Everyday] she waited. → Every day'],
    right: ['It was an everyday matter.', 'He came every day.'],
  },
  {
    id: 'A_WHILE',
    message: 'After “for” or “in” write “a while” as two words.',
    category: 'CONFUSED_WORDS',
    phrases: [['for|in|after [awhile]', 'a while']],
    wrong: ['He was gone for [awhile]. → a while'],
    right: ['Stay awhile.', 'For a while nobody spoke.'],
  },
  {
    id: 'SUPPOSED_TO',
    message: 'The verb needs its ending: “supposed to”, “used to”.',
    category: 'GRAMMAR',
    phrases: [
      ["i'm|i|am|are|get|got|was|were (not) [use] to it|this|that|him|her|them|being", 'used'],
      ["am|is|are|was|were|be|i'm|you're|he's|she's|it's|we're|they're|not|what's [suppose] to", 'supposed'],
      [
        '^ i|he|she|we|they [use] to be|have|live|think|love|like|know|play|work|dream|sing|come|go|say|tell|call|sit|hate|want|believe|feel|wonder|dance|swim|visit',
        'used',
      ],
    ],
    wrong: [
      'She got [use] to it. → used',
      'You were [suppose] to wait. → supposed',
      'I [use] to live here. → used',
    ],
    right: ['I suppose to them it matters.', 'The knife I use to cut bread.', 'Did you use to live here?'],
  },
  {
    id: 'LETS_LET_US',
    message: 'For “let us” write “let’s”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        '^ [lets] go|get|see|not|just|say|do|make|take|talk|try|eat|find|start|keep|hope|face|have|be|wait|leave|move|run',
        'let’s',
      ],
    ],
    wrong: ['“[Lets] go.” → Let’s'],
    right: ['She lets go of the rope.', 'He lets her win.'],
  },
  {
    id: 'WONT_CANT',
    message: 'An apostrophe is missing.',
    category: 'TYPOS',
    phrases: [
      ['i|you|he|she|it|we|they|that|this|who|there [wont]', 'won’t'],
      ['i|you|he|she|it|we|they|that|this|who [cant]', 'can’t'],
    ],
    wrong: ['I [wont] go. → won’t', 'She [cant] see. → can’t'],
    right: ['He rose early, as was his wont.', 'She won’t.'],
  },
  {
    id: 'PIECE_PEACE',
    message: 'A part of something is a “piece”; “peace” is the end of war.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'a|the|another|last|small|big [peace|peaces] of cake|paper|string|wood|bread|glass|meat|cheese|cloth|rope|advice|news|work',
        'piece',
      ],
      ['[piece] of mind', 'peace'],
      ['rest in [piece]', 'peace'],
    ],
    wrong: ['Give me a [peace] of cake. → piece', 'She wanted [piece] of mind. → peace'],
    right: ['There was a peace of sorts.', 'I gave him a piece of cake.'],
  },
  {
    id: 'WEEK_WEAK',
    message: 'Seven days are a “week”; “weak” is the opposite of strong.',
    category: 'CONFUSED_WORDS',
    phrases: [['last|next|this|every|per|each [weak] $|and|he|she|i|we|they', 'week']],
    wrong: ['It happened last [weak]. → week'],
    right: ['The weak and the strong.', 'Every weak man fell.'],
  },
  {
    id: 'PORE_POUR',
    message: 'Who studies something closely pores over it.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        '[pour|pours|poured|pouring] over a|the|his|her|their|some|these|those|old book|books|map|maps|letters|papers|documents|page|pages|files|notes|records|plans|manuscript|ledger|ledgers',
        ([verb]) =>
          verb!
            .replace('pour', 'por')
            .replace(/^por$/, 'pore')
            .replace(/^pors$/, 'pores'),
      ],
    ],
    wrong: ['She [poured] over the maps. → pored'],
    right: ['The sun poured over the hills.', 'She pored over the maps.'],
  },
  {
    id: 'MISHEARD_PHRASE',
    message: 'This saying is usually written another way.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['for all [intensive] purposes', 'intents and'],
      ['[one in the same]', 'one and the same'],
      ['[case and point]', 'case in point'],
      ['[peaked|peeked] my|his|her|their|your|our|the interest|curiosity', 'piqued'],
      ['[baited] breath', 'bated'],
      ['deep [seeded]', 'seated'],
      ['hunger [pains]', 'pangs'],
      ['sneak [peak|peaks]', 'peek'],
      ['[tow] the line', 'toe'],
      ['[wet] your|my|his|her|our|their appetite', 'whet'],
      ['[mute] point', 'moot'],
      ['[beckon call]', 'beck and call'],
      ['[statue] of limitations', 'statute'],
      ['on [tender hooks]', 'tenterhooks'],
      ['free [reign]', 'rein'],
      ['[slight] of hand', 'sleight'],
      ['[bare] with me|us', 'bear'],
      ['[bare] in mind', 'bear'],
      ['as [per say]', 'per se'],
      ['[low] and behold', 'lo'],
      ['make|made [due] with|without', 'do'],
      ['[payed] for|the|my|his|her|a|him|me|off|back|attention|no', 'paid'],
      ['[starred] at|into|back|up|down', 'stared'],
      ['[peaked|peaking] around|through', ([verb]) => verb!.replace('peak', 'peek')],
      [
        '[pealed|pealing] a|an|the|some apple|apples|orange|oranges|potato|potatoes|onion|onions|carrot|carrots',
        ([verb]) => verb!.replace('peal', 'peel'),
      ],
      ['hair was|is [died]', 'dyed'],
      [
        "didn't|not|doesn't|nothing|never [phase|phased] me|him|her|them|us",
        ([, word]) => (word === 'phase' ? 'faze' : 'fazed'),
      ],
      ['nip it in the [butt]', 'bud'],
      ['[on accident]', 'by accident'],
      ['[in regards to]', 'in regard to'],
    ],
    wrong: [
      'She waited with [baited] breath. → bated',
      'For all [intensive] purposes he was dead. → intents and',
      'It didn’t [phase] her. → faze',
      'She [starred] at him. → stared',
      'They [payed] the bill. → paid',
    ],
    right: ['With bated breath they listened.', 'He gave the horse free rein.', 'He payed out the rope.'],
  },
  {
    id: 'WHETHER_WEATHER',
    message: '“Weather” is rain or sunshine; what is open is “whether”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'wonder|wondered|wondering|know|knew|asked|ask|see|sure|decide|decided|matter|question|doubt|doubted [weather] he|she|it|i|they|we|you|or|to|the|this|that|there',
        'whether',
      ],
      ['the|bad|good|cold|warm|fine|stormy|wet [whether]', 'weather'],
    ],
    wrong: ['She wondered [weather] he would come. → whether', 'It was bad [whether]. → weather'],
    right: ['I know weather like this.', 'It does not matter whether he comes.'],
  },
  {
    id: 'BRAKE_BREAK',
    message: 'What stops a car is a “brake”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'hit|hitting|slammed|slam|pumped|pulled|stepped|stamped|on (on) the [break|breaks] $|and|hard',
        ([, , , word]) => (word === 'breaks' ? 'brakes' : 'brake'),
      ],
    ],
    wrong: ['He stepped on the [break]. → brake', 'She slammed on the [breaks]. → brakes'],
    right: ['He hit the break room.', 'After the break they went on.'],
  },
  {
    id: 'HEAL_HEEL',
    message: 'A wound heals; a heel is part of the foot.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'wound|wounds|cut|cuts|burn|burns|bruise|bruises|scar|scars|bone|bones (will|would|did|could|had) (not|never|slowly|quickly) [heel|heeled]',
        ([, , , word]) => (word === 'heel' ? 'heal' : 'healed'),
      ],
    ],
    wrong: ['The wound would not [heel]. → heal'],
    right: ['The cut will heal.', 'She bruised her heel.'],
  },
  {
    id: 'KNEW_NEW',
    message: 'The past of “know” is “knew”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        '^ he|she|they|i|we|you|nobody|everyone [new] <determiner>|it|what|how|why|where|who|better|nothing|everything|him|them',
        'knew',
      ],
    ],
    wrong: ['She [new] the answer. → knew'],
    right: ['She knew the answer.', 'Were they new?'],
  },
  {
    id: 'BARE_BEAR',
    message: 'What you can stand, you can bear; “bare” is without cover.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["can't|couldn't|could|cannot|not|hardly|barely [bare] to|the|it|that|him|them|another|this", 'bear'],
      ['his|her|my|their|with|on [bear] hands|feet|arms|chest|skin|shoulders|legs|head', 'bare'],
      ['feet|arms|legs|shoulders|branches|walls|shelves were|are [bear]', 'bare'],
    ],
    wrong: ['She could not [bare] the silence. → bear', 'He fought with [bear] hands. → bare'],
    right: ['The bear slept.', 'His arms were bare.'],
  },
  {
    id: 'HOARSE_HORSE',
    message: 'A voice is hoarse; a horse has four legs.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['voice|throat was|is|sounded|grew|went|turned|became (still|too|so|already) [horse]', 'hoarse'],
      ['a [horse] whisper|voice|laugh|cry|cough|shout', 'hoarse'],
    ],
    wrong: ['Her voice was [horse] from shouting. → hoarse'],
    right: ['Her horse was tired.'],
  },
  {
    id: 'WAIST_WASTE',
    message: 'The middle of the body is the “waist”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[waste] deep|high', 'waist'],
      ['around|round|by his|her|my|their|the [waste] $', 'waist'],
    ],
    wrong: ['He was [waste] deep in the water. → waist'],
    right: ['Don’t waste time.'],
  },
  {
    id: 'WAVE_WAIVE',
    message: 'Whoever greets with a hand waves.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[waived|waive|waiving] (back) to|at <object|determiner>', ([word]) => word!.replace('waiv', 'wav')],
      ['[waived|waive|waiving] goodbye|back', ([word]) => word!.replace('waiv', 'wav')],
      [
        '[waived|waive|waiving] him|them|me|us over|off|away|through|on|back|goodbye',
        ([word]) => word!.replace('waiv', 'wav'),
      ],
    ],
    wrong: ['She [waived] to him. → waved'],
    right: ['She waived her rights.', 'They waived the fee.'],
  },
  {
    id: 'ALL_READY',
    message: 'What has happened by now has happened “already”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        "had|has|have|was|is|it's|were|he'd|she'd [all ready] <past>|been|gone|done|there|here|dead|dark|late",
        'already',
      ],
    ],
    wrong: ['He had [all ready] left. → already'],
    right: ['They were all ready to leave.', 'It was already dark.'],
  },
  {
    id: 'LIE_LAY',
    message: 'Whoever goes to bed lies down, and yesterday lay down.',
    category: 'CONFUSED_WORDS',
    narration: true,
    phrases: [
      ['^ he|she|i|they|we [laid] down $|on|in|beside|next|and|to', 'lay'],
      ['^ he|she|i|they|we [laid] on|in|beside|under|there|awake|still !<determiner|object> <word>', 'lay'],
      [`^ he|she|i|they|we [laid] on|in|across the|his|her|my ${beds}`, 'lay'],
      ['had|has|have [laid] awake|asleep|there|still', 'lain'],
      [`was|were|been [laying] on|in|across the|his|her|my ${beds}`, 'lying'],
      ['was|were|been [laying] awake|asleep|there|still', 'lying'],
    ],
    wrong: [
      'She [laid] down on the bed. → lay',
      'He [laid] awake for hours. → lay',
      'She [laid] on the bed and wept. → lay',
      'He had [laid] awake all night. → lain',
      'The child was [laying] in the grass. → lying',
    ],
    right: ['She laid the book down.', 'They laid down their arms.', 'The hen was laying in the barn.'],
  },
  {
    id: 'BESIDE_BESIDES',
    message: 'What is next to something is “beside” it.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'sat|stood|lay|knelt|sit|sits|lie|slept|sitting|standing|lying|kneeling|walked|walking|right|down [besides] <object|determiner|name>',
        'beside',
      ],
    ],
    wrong: ['He sat [besides] her. → beside'],
    right: ['Besides, he was tired.', 'There was nobody besides him.'],
  },
  {
    id: 'SIGH_SIGN',
    message: 'What is breathed out in relief is a “sigh”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'gave|heaved|breathed|out a (great|deep|long|small|loud) [sign] of relief|contentment|resignation|frustration',
        'sigh',
      ],
    ],
    wrong: ['He gave a [sign] of relief. → sigh'],
    right: ['It was a sign of the times.', 'He gave a sign.'],
  },
  {
    id: 'STAIR_STARE',
    message: 'Steps are “stairs”; a long look is a “stare”.',
    category: 'CONFUSED_WORDS',
    phrases: [['down|up|climbed|on the (cellar|back|front|stone|wooden|narrow) [stares]', 'stairs']],
    wrong: ['He sat down on the [stares]. → stairs'],
    right: ['The stares of the crowd burned.'],
  },
  {
    id: 'GAIT_GATE',
    message: 'What opens in a fence is a “gate”; how somebody walks is a “gait”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'through|opened|closed|locked|shut|to|at|outside the (front|back|garden|iron|wooden|city) [gait] !of',
        'gate',
      ],
    ],
    wrong: ['He tied the horse to the [gait]. → gate'],
    right: ['He knew the gait of a sailor.'],
  },
  {
    id: 'SHUDDER_SHUTTER',
    message: 'Whoever trembles shudders; shutters close a window.',
    category: 'CONFUSED_WORDS',
    phrases: [['^ he|she|i|they [shuttered] $|at|and|with|again', 'shuddered']],
    wrong: ['He [shuttered] at the thought. → shuddered'],
    right: ['They shuttered the windows.'],
  },
];
