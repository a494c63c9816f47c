/** Words of stories that the dictionaries leave out. */
const everywhere = `
aah aargh ach agh ahem argh aw aww bah brr duh eek eep eh er erm ew eww gah gonna gotta grr ha hah haha heh hm hmm
hmph huh hullo kinda lemme meh mhm mm mmm mmhmm nah nope nuh oho ooh oof oops ouch ow oy pfft phew pssst psst rawr
sh shh shhh shush sorta tch tsk tut ugh uh uhh um umm wanna whoa whoosh woah wow yay yeah yep yikes yuck yup zzz
em til tis twas twere twill cause bout round ol goin o'er ne'er e'er ma'am y'all o'clock c'mon d'you
okay ok alright axe axes ye backstory bedside bloodstained candlelit daydreaming doorjamb downstream dreamlike earbuds
firelit flagstone flagstones floorboard floorboards footfall footfalls gaslight gravelly greatcoat gunmetal
hairline headscarf heartbeats highborn hilltop lamplight lamplit lowborn moonlit nightstand overcoat pocketknife
rainwater riverbank riverbed roadside rooftop rooftops saddlebag saddlebags selfie smartphone snowmelt starlit
streetlamp streetlamps sunlit sunbaked teacup threadbare torchlight torchlit treeline tripwire wifi hearted haired handed minded windblown
windowsill windowsills woodsmoke wildfire worktop unspooled unblinking unhurried unsmiling unsaid
`;

const newZealand = `
aotearoa aroha haka hangi hui iwi jandal jandals kai karakia kauri kaumatua kea kereru kia kiwi koru kumara mana
maori māori marae moana moko morena ora pakeha pākehā paua pohutukawa pōhutukawa pounamu rangatira taonga tamariki
tui utu waiata waka whanau whānau whare
`;

export function vocabularyOf(language: string): Set<string> {
  if (!language.startsWith('en')) return new Set();
  return new Set((everywhere + (language === 'en-NZ' ? newZealand : '')).split(/\s+/).filter(Boolean));
}
