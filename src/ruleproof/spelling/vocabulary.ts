/*
 * Supplies what a spelling check may accept beyond a dictionary: a set of single words for a
 * language, and the ranges of borrowed expressions in a text. The word lists are split anew for
 * each request, while the expressions become one pattern when the module loads. Building it turns
 * "à" into [àa], then the commas into alternatives, then the spaces into a choice of white space
 * or hyphen. This order matters: the commas are found by the white space behind them, and the
 * accent step would otherwise also wrap the non-breaking hyphen, which is not ASCII, inside the
 * last choice.
 */
import { type Span, withStraightApostrophes } from '../text/passage';

/** Words that are usual in fiction but missing in the dictionaries. */
const everywhere = `
aah aargh ach agh ahem argh aw aww bah brr duh eek eep eh er erm ew eww gah gonna gotta grr ha hah haha heh hm hmm
hmph huh hullo kinda lemme meh mhm mm mmm mmhmm nah nope nuh oho ooh oof oops ouch ow oy pfft phew pssst psst rawr sh
shh shhh shush sorta tch tsk tut ugh uh uhh um umm wanna whoa whoosh woah wow yay yeah yep yikes yuck yup zzz em til
tis twas twere twill cause bout round ol goin o'er ne'er e'er ma'am y'all o'clock c'mon d'you okay ok alright axe axes
ye backstory bedside bloodstained candlelit daydreaming doorjamb downstream dreamlike earbuds firelit flagstone
flagstones floorboard floorboards footfall footfalls gaslight gravelly greatcoat gunmetal hairline headscarf
heartbeats highborn hilltop lamplight lamplit lowborn moonlit nightstand overcoat pocketknife rainwater riverbank
riverbed roadside rooftop rooftops saddlebag saddlebags selfie smartphone snowmelt starlit streetlamp streetlamps
sunlit sunbaked teacup threadbare torchlight torchlit treeline tripwire wifi hearted haired handed minded windblown
windowsill windowsills woodsmoke wildfire worktop unspooled unblinking unhurried unsmiling unsaid doorframe doorframes
armoire armoires sigil sigils spellbook spellbooks shapeshift shapeshifted shapeshifter shapeshifters hellhound
hellhounds revenant revenants fae elven dwarven dwarves starship starships starfighter starfighters starport
shuttlecraft exosuit comms datapad viewscreen forcefield terraforming cryosleep starfield moonrise moonset waterskin
wineskin foredeck seafoam seagrass stormcloud stormclouds sunburnt knucklebones ribcage ribcages glovebox seatbelt
seatbelts carpark gearstick stovetop countertop countertops backsplash bedframe bedsheets hoofbeat hoofbeats
hoofprints henhouse laneway bellringer bellringers handbell handbells belltower bellpull stablehand stablehands
pocketwatch grandad gramps nana whispery snuck dreamt kneeled hiccupped sniggered stubbled goateed downturned
otherworld archmage mage mages backlit barstool barstools bassline bloodlust brainstem bushfire chainmail chestplate
crewmate crewmates crossguard cupbearer dirtbag dreamscape eyepatch facedown faceplate fairytale fingerless fletched
fletching forepaw forepaws ghostlike grandmaster grandsire gravesite greatsword guildmaster halfling halflings
handprint handprints handspan inkpot jailor keycard keycards keyring knifepoint lakeshore lockbox lockpick lockpicks
lockpicking longsword longswords loveseat lycanthrope manticore merfolk midmorning midafternoon midstride minotaur
minotaurs nametag nametags nanites outlander outlanders papercut passcode phaser plotline ratcatcher rearview
safehouse scrollwork scrubland shortbow shortsword showerhead spearman spearmen spellcaster spellcasters spellcasting
steepled stepmum stepmom stepdad swordfight swordswoman teleport teleported teleporting teleporter toolbelt toolshed
touchpad treehouse treehouses tricorne undead upslope downslope upswept valkyrie valkyries vambrace vambraces walkie
talkie warband warbands warchief warhammer waystation wetsuit wingbeat wingbeats wyrm wyrms wyvern wyverns youngling
younglings orc orcs droid droids campfire campfires flashlight flashlights gunslinger hoodie hoodies midair newlyweds
nighttime passerby passersby roommate roommates saltwater someplace steampunk storefront storefronts texted texting
touchscreen turtleneck wildflower wildflowers pickaxe pickaxes chimneypiece yoghurt yoghurts
abided affright amidst amongst ay bandana barouche barouches beaux bickerings bodiless bombazine broodings caddy
chivalric coppice copestone costermonger costermongers cousinly cupbearers curricle curtsey curtseyed curtseying
curtseys darkling dews endwise exultingly farthingale flambeaux footpad footpads forbad forlornness freebooting
gaieties gauntleted gibe gibes gipsies gipsy glebe glim glitteringly grandmama grandmamma grandpapa greatcoated
greybeard greybeards gurglings hallo hallooed helter skelter hippogriff hippogriffs hoar hootings huzza indecorum
ineffaceable innuendoes intelligences jubilations knockings leathern lipless masterless mayhap mazy meads mittened
moccasined monied mown mumblings muslins naturedly natured naught nought oddish pantaloon pelisse plagiaristic
plaintiveness pomps ponderings puissant punchbowl quitted reasonings reticule ribboned roly sakes sashed satins sawn
shindy shiverings shoeless shudderings sighings slippered sobbings solitarily solitudes stockinged sunwards
suppressions surcoat surcoats surpassingly swart tearless tearlessly throbbings throned tremblings twilights
unappeasable unawed unbegun undercroft undercrofts undiscoverable undutiful unfelt unfeignedly unmoor unmoored
unspoilt unthought velvets vesture wailings waterless whiskey whiskeys whisperingly wonderments yestermorn zag zig
cookstove blackfly y'know s'pose wi-fi
`;

/**
 * These words are added for "en-NZ" alone, so that "hui" or "kai" is not accepted in other kinds
 * of English. A set compares whole strings, so a spelling with a macron and one without need an
 * entry each, as in "maori māori". The borrowed expressions differ here, because their pattern
 * makes the accents optional.
 */
const newZealand = `
aotearoa aroha haka hangi hui iwi jandal jandals kai karakia kauri kaumatua kea kereru kia kiwi koru kumara mana
maori māori marae moana moko morena ora pakeha pākehā paua pohutukawa pōhutukawa pounamu rangatira taonga tamariki
tui utu waiata waka whanau whānau whare
`;

/**
 * Any code that begins with "en" gets the common words, but the New Zealand ones need exactly
 * "en-NZ": "en-nz" would get only the common list. Each call builds a new set, so a caller may add
 * to its own without changing another's. The entries keep the form they have in the lists, lower
 * case with straight apostrophes, and a lookup must use that form: "O’clock" is not found,
 * "o'clock" is.
 */
export function vocabularyOf(language: string): Set<string> {
  // Another language, such as "uk-UA", gets an empty set and not undefined, so the result can be
  // used in the same way for every language.
  if (!language.startsWith('en')) return new Set();
  // Both lists begin and end with a line break, so joining them cannot fuse "wi-fi" with
  // "aotearoa". The same breaks make the split give an empty string at either end, which the
  // filter removes; otherwise the empty string would count as a word. Only white space divides the
  // entries, so "o'er" stays whole, and a comma typed here would become part of its word.
  return new Set((everywhere + (language === 'en-NZ' ? newZealand : '')).split(/\s+/).filter(Boolean));
}

/** Expressions whose single words are misspelt elsewhere: "carte" is correct only in "à la carte". */
const borrowed = `
à la carte, à trois, ad infinitum, ad nauseam, al dente, al fresco, alma mater, ancien régime, au contraire, au fait,
au gratin, au lait, au pair, au pairs, au revoir, avant garde, beau monde, bête noire, bon appétit, bon mot, bon mots,
bon vivant, bon voyage, bona fide, bona fides, carpe diem, carte blanche, cause célèbre, caveat emptor, c'est la vie,
comme il faut, cordon bleu, coup d'état, coup de grâce, coup de théâtre, crème brûlée, crème de la crème,
crème de menthe, cri de coeur, cul de sac, cul de sacs, de facto, de rigueur, de trop, déjà vu, double entendre,
double entendres, du jour, eau de cologne, eau de toilette, en masse, enfant terrible, esprit de corps, ex libris,
fait accompli, femme fatale, femmes fatales, film noir, fleur de lis, fleur de lys, grand prix, habeas corpus,
haute couture, haute cuisine, hors d'oeuvre, hors d'oeuvres, hors de combat, idée fixe, in flagrante delicto,
in memoriam, ipso facto, je ne sais quoi, joie de vivre, laissez faire, maître d'hôtel, mea culpa, memento mori,
mise en scène, modus operandi, mot juste, noblesse oblige, nom de guerre, nom de plume, nouveau riche, objet d'art,
objets d'art, papier mâché, per se, persona non grata, petit four, petits fours, pièce de résistance, pied à terre,
post mortem, post mortems, prima donna, prima donnas, prima facie, prix fixe, pro bono, raison d'être, rigor mortis,
roman à clef, sang froid, savoir faire, sotto voce, sub rosa, table d'hôte, tableau vivant, tabula rasa, terra firma,
terra incognita, tête à tête, tour de force, trompe l'oeil, vis à vis, volte face, vox populi`;

/** The accents may be missing, and hyphens may join the words. */
const borrowedPattern = new RegExp(
  `(?<!\\p{L})(?:${borrowed
    .trim()
    .replace(/[^\p{ASCII}]/gu, (letter) => `[${letter}${letter.normalize('NFD')[0]}]`)
    .split(/,\s+/)
    .join('|')
    .replace(/\s+/g, '[\\s‑-]')})(?!\\p{L})`,
  'giu',
);

/**
 * Straightening swaps one UTF-16 unit for one, so the offsets also hold for the text as given. In
 * "He dined a la carte" the result is from 9 to 19. The ranges come in text order and do not
 * overlap; without a match the array is empty. Exactly one separator may stand between two words,
 * so "cul-de-sac" is found, but not "cul  de sac" with two spaces. "Au pairs" is found although
 * "au pair" is tried first, because no letter may follow a match. The global pattern can be
 * shared, since matchAll works on a copy of it.
 */
export const borrowedExpressions = (text: string): Span[] =>
  Array.from(withStraightApostrophes(text).matchAll(borrowedPattern), ({ 0: found, index }) => ({
    from: index,
    to: index + found.length,
  }));
