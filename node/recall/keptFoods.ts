/**
 * What somebody can't eat, in a dozen kinds: who writes "I'm vegetarian" in each question about dinner has told of a child's
 * nut allergy only once, and both count for the next cake.
 */
import { createWordLists } from "./wordLists.ts";

/** In the form of `wordLists.ts`. What is in none of them counts by its day alone. */
const WORDS = {
  nuts: `*nuss. *nusse *nussen. *nuts. nut. cashew pistach pistac pistaz almond mandel walnut pecan macadamia noix. noisett amande
    nuez. nueces. almendr avellan noce. noci. nocciol mandorl noz. nozes. amendoa avela. noot. noten. hazelno orzech migdal orech
    nott. notter pahkin findik ceviz badem. орех горіх ナッツ 坚果 堅果 견과`,
  peanuts: `peanut *erdnuss *erdnusse cacahuet cacahuat arachid amendoim pinda. pindas. pindakaas jordnot peanott арахис
    ピーナッツ 花生 땅콩`,
  milk: `milk dairy lactos laktos lattosi milch *kase. cheese leche lait. laitage laitier latte. latticin melk. zuivel mleko mleka nabial
    mlek молок 牛乳 牛奶 乳糖 우유`,
  eggs: `egg. eggs. ei. eier. eiern. huevo œuf oeuf uova. uovo. ovo. ovos. eieren jajk jajek vejc яйц 卵 鸡蛋 雞蛋 계란 달걀`,
  gluten: `gluten glutin wheat weizen celiac coeliac celiaq cœliaq coeliaq celiak coeliak zoliak celiach trigo. ble. tarwe pszenic
    глютен пшениц 小麦 麸质`,
  fish: "fish. *fisch. pescado poisson pesce. peixe. vis. ryb. ryby. fisk. рыб 魚 鱼 생선",
  shellfish: `shellfish seafood shrimp prawn crab. crabs. lobster mussel oyster meeresfrucht krustentier schalentier krabben garnele muschel
    marisc gamba crustac crevett coquillage crostace gamber camarao schaaldier schelpdier garnal krewet skorupiak креветк えび 海鲜 海鮮 새우`,
  soya: "soy. soya. soja. sojabohn soia. соя сои 大豆 콩",
  sesame: "sesam susam sezam кунжут ごま 芝麻 참깨",
  celery:
    "celery sellerie celeri. apio. sedano. aipo. selder seler. mustard senf. moutarde mostaza senape mostarda mosterd",
  fruit: `fruct frukt apple apples apfel apfeln pomme. pommes. manzana mela. mele. strawberr erdbeer fraise fresa. fresas. fragol kiwi peach
    pfirsich cherry cherries kirsch banana banane tomat citrus`,
  meat: `vegetar wegetar vegan wegan weganin halal helal kosher koscher casher pork schweinefleisch fleisch. meat. carne. viande. вегетар веган
    халяль 素食 吃素 ベジタリアン शाकाहारी نباتي`,
} as const;

type Food = keyof typeof WORDS;
const findFoods = createWordLists<Food>(WORDS);

const ASKS = /[?？؟]\s*$/u;
const termOf = (food: Food, asks: boolean) => `#keeps off ${food}${asks ? "?" : ""}`;

/** By these the sentence is found that tells what somebody can't eat. One that only asks about it takes no other's place. */
export const keptFoodTermsOf = (sentence: string): string[] =>
  [...findFoods(sentence)].map((food) => termOf(food, ASKS.test(sentence)));
export const KEPT_FOOD_TERMS = (Object.keys(WORDS) as Food[]).flatMap((food) => [
  termOf(food, false),
  termOf(food, true),
]);

/** By these a passage is entered. */
export const KEPT_FOOD_RULES = Object.values(WORDS);
