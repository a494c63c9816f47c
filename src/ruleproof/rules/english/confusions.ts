import type { Rule } from '../rule';

const body =
  'eyes|heads|hands|faces|hearts|minds|lives|voices|names|shoulders|feet|arms|clothes|parents|children';

const belongings =
  'dog|cat|horse|house|home|car|ship|boat|father|mother|son|daughter|brother|sister|friend|friends|name|names|life|leader|book|room|hair|face|heart';

/** Words that sound alike, or look it, told apart by the words around them. */
export const confusions: Rule[] = [
  {
    id: 'COULD_OF',
    message: 'The verb here is “have”; in speech it only sounds like “of”.',
    category: 'CONFUSED_WORDS',
    phrases: [["could|should|would|might|must|couldn't|shouldn't|wouldn't (not) [of] !course", 'have']],
    wrong: ['He could [of] told me. → have', 'You shouldn’t [of] come. → have'],
    right: ['He could, of course, have told me.', 'We would of course help.'],
  },
  {
    id: 'ITS_IT_IS',
    message: '“Its” shows that something belongs to it. For “it is” or “it has” write “it’s”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[its] a|an|the|not|been|my|your|his|our|too|because|gonna|okay|getting', 'it’s'],
      ['^ [its] going|raining|snowing|getting', 'it’s'],
      [
        '^ [its] true|over|cold|hot|late|dark|fine|all|nothing $|that|outside|now|in|here|again|and|but',
        'it’s',
      ],
      ['^ [its] only|just|probably a|the|me|you|him|her|us|them|that|because', 'it’s'],
      ['^ [its] time $|to|for|we|you|i', 'it’s'],
    ],
    wrong: ['I think [its] a trap. → it’s', '[Its] been years. → It’s', '[Its] raining again. → It’s'],
    right: [
      'The dog wagged its tail.',
      'Its true name was lost.',
      'Its only door was shut.',
      'In its time it was feared.',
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
    wrong: ['The cat has a mind of [it’s] own. → its', 'The dog wagged [it’s] tail. → its'],
    right: [
      'I like it because it’s old.',
      'It’s tail wind all the way.',
      'Now that I think of it, it’s time.',
    ],
  },
  {
    id: 'YOUR_YOU_ARE',
    message: '“Your” shows what belongs to you. For “you are” write “you’re”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[your] welcome $', 'you’re'],
      ['[your] a|an|the|my|not|gonna|kidding|joking', 'you’re'],
      [
        '^ [your] going|coming|doing|getting|being|right|wrong|late|crazy|mad !to|side|hand|arm|leg|eye|foot|ear',
        'you’re',
      ],
      ['^ [your] going to', 'you’re'],
    ],
    wrong: [
      '“[Your] welcome.” → You’re',
      'I hear [your] a doctor. → you’re',
      '[Your] going to fall. → You’re',
    ],
    right: ['Your welcome was warm.', 'It is on your right.', 'Your right hand is bleeding.'],
  },
  {
    id: 'YOU_ARE_YOUR',
    message: '“You’re” means “you are”. What belongs to you is “your”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [`^ [you're] ${belongings} is|was|had|has|were|are`, 'your'],
      ["[you're] own", 'your'],
      ["in|on|of|from|with|at|under|into|behind|to [you're] <noun> !enough|to", 'your'],
      [
        "like|love|take|open|close|shut|wash|drop|lower|raise|watch|use|hold|keep|bring|mind|give [you're] hat|coat|hair|dress|eyes|hand|hands|mouth|step|tongue|voice|head|gun|sword|weapon|weapons|phone|bag|shoes|things",
        'your',
      ],
    ],
    wrong: [
      '[You’re] house is lovely. → Your',
      'Mind [you’re] own business. → your',
      'Look in [you’re] pocket. → your',
      'Watch [you’re] step. → your',
    ],
    right: ['You’re home.', 'Come in, you’re late.'],
  },
  {
    id: 'THEIR_THERE',
    message: '“Their” shows what belongs to them; a place, or what exists, is “there”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["[their] is|are|was|were|isn't|wasn't|aren't|weren't", 'there'],
      [
        "over|sit|stand|stood|sat|waiting|get|got|been|go|went|stay|lives|lived|live [their|they're] $",
        'there',
      ],
    ],
    wrong: ['[Their] was a knock at the door. → There', 'She lived over [their]. → there'],
    right: ['Their house was dark.', 'There was a knock.', 'They watched over their flocks.'],
  },
  {
    id: 'THERE_THEIR',
    message: 'What belongs to them is “their”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [`^ [there|they're] ${belongings} is|was|had|has|were|are`, 'their'],
      ["[there|they're] own", 'their'],
      [
        `in|on|of|with|at|by|shook|opened|closed|raised|turned|lowered|rubbed|lose|lost|loose|losing [there|they're] ${body}`,
        'their',
      ],
      [
        "left|took|packed|gathered|grabbed|put|wore|carried|drew|dropped|forgot|found [there|they're] coats|hats|bags|shoes|boots|clothes|weapons|swords|guns|horses|belongings|drinks|homes|jobs|wives|husbands|children|parents",
        'their',
      ],
    ],
    wrong: [
      '[There] dog was old. → Their',
      'They left [there] coats behind. → their',
      'They built it with [there] own hands. → their',
      'They shook [there] heads. → their',
    ],
    right: ['From there he watched.', 'They’re owned by the crown.'],
  },
  {
    id: 'THEIR_THEY_ARE',
    message: 'For “they are” write “they’re”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['^ [their|there] going|coming|not|gone|leaving|all !the|of|is|was|to <gerund|adjective>', 'they’re'],
      ['^ [their|there] not|going to', 'they’re'],
    ],
    wrong: ['[Their] not coming back. → They’re', '[Their] going to kill us. → They’re'],
    right: ['Their coming was a surprise.', 'There all was quiet.'],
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
    wrong: [
      '“[Whose] there?” → Who’s',
      'I know [who’s] fault it is. → whose',
      '[Who’s] coat is this? → Whose',
    ],
    right: ['Whose house is this?', 'Who’s coming?'],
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
    ],
    wrong: [
      'I would stay rather [then] run. → than',
      'She was taller [then] her brother. → than',
      'It cost more [then] a house. → than',
    ],
    right: ['She looked once more, then turned.', 'He felt better then.', 'Rather than run, she stayed.'],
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
      ['^ [to] late|much|many $', 'too'],
      [
        "is|was|were|am|are|been|i'm|he's|she's|it's|we're [to] tired|late|early|young|old|weak|afraid|busy|drunk|sick|ill|scared|small|dark to",
        'too',
      ],
    ],
    wrong: ['It was [to] late. → too', 'He is far [to] young. → too', 'She was [to] tired to talk. → too'],
    right: ['He was kind to many people.', 'From early to late she worked.', 'It was too late.'],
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
    ],
    wrong: ['I will [loose] my mind. → lose', 'We are [loosing] control. → losing'],
    right: ['Loose the hounds!', 'He wore a loose shirt.', 'Don’t lose hope.'],
  },
  {
    id: 'PAST_PASSED',
    message: '“Passed” is what somebody did; where they went is “past”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      [
        'walk|walked|went|ran|drove|rode|flew|hurried|rushed|strode|slipped|swept|strolled|marched|looked|stared|pushed|brushed|go|get|got (right|straight|just) [passed] <determiner|object>',
        'past',
      ],
      ['half|quarter [passed] <number>|one', 'past'],
      ['in the [passed] $', 'past'],
    ],
    wrong: ['She walked [passed] the church. → past', 'It was half [passed] nine. → past'],
    right: ['She passed the church.', 'The hour she went passed slowly.', 'They had passed the church.'],
  },
  {
    id: 'QUIET_QUITE',
    message: '“Quiet” is without noise; “quite” means rather.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['[quiet] a|an few|lot|bit|while|sight|good|some', 'quite'],
      ['be|keep|stay|kept|stayed|went|fell [quite] $', 'quiet'],
      ['[quite] as a mouse|grave|tomb', 'quiet'],
    ],
    wrong: ['There were [quiet] a few of them. → quite', '“Be [quite]!” → quiet'],
    right: ['It was quiet a moment ago.', 'Not quite.', 'Quite a few came.'],
  },
  {
    id: 'BREATH_BREATHE',
    message: '“Breathe” is what you do, a “breath” is what you take.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ['can|could not [breath]', 'breathe'],
      [
        'a|his|her|my|their|your|last|another|one (deep|long|sharp|last|single|slow|shaky|ragged|shallow|steadying) [breathe]',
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
      [
        "to|will|would|can|can't|cannot|could|couldn't|must|not|please [except] <determiner> (<adjective>) offer|invitation|apology|apologies|gift|challenge|truth|fact|money|terms|fate|defeat|blame|thanks",
        'accept',
      ],
      [
        'everyone|everybody|everything|nothing|nobody|all|anyone [accept] <determiner|object>|for|<name>',
        'except',
      ],
    ],
    wrong: ['I will not [except] the money. → accept', 'Everyone [accept] him left. → except'],
    right: ['Everyone except him left.', 'Not that I cared, except the money was gone.'],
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
    ],
    wrong: [
      'The [affects] were terrible. → effects',
      'The [affect] of the drug wore off. → effect',
      'It did not [effect] him. → affect',
    ],
    right: ['The effect was immediate.', 'It did not affect him.', 'They hoped to effect a change.'],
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
    ],
    wrong: ['He [lead] them to the river. → led', 'He was [lead] into a cell. → led'],
    right: ['The pipe was lead.', 'You lead, I follow.'],
  },
  {
    id: 'WERE_WHERE',
    message: '“Where” asks for a place; “were” is the past of “are”.',
    category: 'CONFUSED_WORDS',
    phrases: [
      ["^ [we're] are|is|did|do|does", 'where'],
      ['^ [were] are|is|did|do|does|have|has|will|would|can', 'where'],
      ['they|we [where] <gerund>|not|all|both|just|still|never|already', 'were'],
      ['wonder|wondered|wondering|ask|asked|knows [were] <determiner>|he|she|they|it|i|we|you', 'where'],
      ["that's [were]", 'where'],
    ],
    wrong: [
      '[Were] are you going? → Where',
      'They [where] waiting. → were',
      'I wonder [were] he went. → where',
    ],
    right: ['They were waiting where he left them.', 'I wonder where they are.'],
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
    ],
    wrong: ['“Come [hear].” → here', 'I can [here] you. → hear'],
    right: ['Come here.', 'She could hear him.', 'Speak up, I can’t hear.'],
  },
  {
    id: 'KNOW_NO',
    message: 'What is in your head, you know.',
    category: 'CONFUSED_WORDS',
    phrases: [["don't|didn't|i|doesn't [no] what|that|how|why|where|who|if|him|her|them|you|it", 'know']],
    wrong: ['I don’t [no] what to say. → know'],
    right: ['“No, what is it?”', 'There is no way.'],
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
    ],
    wrong: ['She ran [threw] the woods. → through'],
    right: ['She threw the ball.', 'He ran and threw the rope.'],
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
];
