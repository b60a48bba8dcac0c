/**
 * The kinds of fact that people ask about themselves, such as where they live or what their dog is called. The sentence
 * model knows English only; by this table "Wo wohne ich?" finds "We moved to Ghent", and a question in one language what was
 * said in another.
 */
import { KEPT_FOOD_RULES, keptFoodTermsOf } from "./keptFoods.ts";
import {
  listTakenMedicines,
  MEDICINE_RULES,
  namesTakenMedicine,
  tellsOfMedicine,
  tellsOfMedicineChange,
} from "./medicines.ts";
import { sensitivityOf } from "./sensitiveMatters.ts";
import { createWordLists, WORD } from "./wordLists.ts";
import { beginsAsTask, indexTermsOf, saysMy } from "./words.ts";

/** In the form of `wordLists.ts`. */
const WORDS = {
  home: `переіх koltozt lakom. lakunk. stiamo. live. lived. living. moved. moving. address hometown *wohn umgezogen gezogen umzug adresse zuhause
    habite. habitons. habitais demenage emmenage domicile vivo. vivimos. vivia mudamos. mudado. mude. mudanza
    domicilio direccion vivir. arrendamos. abito. abitiamo. trasferit traslocat trasloco indirizzo moro. moramos. mudei endereco woon.
    wonen. woonde verhuisd verhuizen mieszkam mieszkamy przeprowadzi bydlim. bydlime. prestehova bor. flyttat
    flyttade flyttet flyttede asun. asumme muutimme yasiyorum yasiyoruz oturuyorum oturuyoruz tasindi живу. живем.
    переехал мешкаю اسكن اعيش انتقلنا انتقلت عنواني रहता रहती रहते शिफ्ट 살아 살고 사는 이사 살지 거주 주소 住んで 住む 引っ越 住所 住在 住哪 搬家 搬到
    tinggal. pindah. alamat locuiesc μενω. μενουμε διευθυνσ κατοικω μετακομ переех`,
  pet: `cadela gatinh kutya kutyan macska macskan пес. пса. собак коти. kopeg hayvan pet. pets. dog. dogs. puppy cat. cats. kitten rabbit hamster parrot haustier hund. hunde. hundin welpe
    katze kater. kaninchen animal. animaux chien. chienne chiot chat. chats. chatte lapin mascota perro perra gato.
    gata. cachorro conejo animale. cane. gatto. gatta. coniglio cao. cachorra coelho huisdier hond. honden kat.
    katten zwierz pies. kot. kota. pes. psa. psem. psy. pieska kotem. kotek kociak kocka katt. katten. koira kissa evcil kopek kedi собак кошк
    кот. кота. питом тварин كلب قطة पालतू कुत्त बिल्ल 반려 강아지 고양이 ペット 猫 犬 うさぎ 宠物 狗 anjing kucing peliharaan σκυλ γατα. γατας γατο γατουλ κατοικιδι`,
  job: `professora. enfermeir engenheir dolgozom. dolgozunk. munkam. munkahely mesleg job. work. teach. unterricht profession occupation career beruf. berufs arbeite. arbeiten. arbeitest metier travaille
    travaillons trabajo. trabajamos. dedico. profesion oficio. lavoro. lavoriamo. professione mestiere trabalho.
    profissao beroep werk. baan. pracuje pracujemy zawod. zawodu praca. pracuji povolani prace. jobbar jobber arbetar
    arbejder arbeider yrke ammatti tyosken meslek calisiyorum работаю професси працюю профес اعمل مهنتي وظيفت काम.
    नौकरी पढ़ाता. पढ़ाती. 직업 직장 일해 仕事 職業 勤め 働い 工作 职业 上班 pekerjaan bekerja lucrez *lehrerin *lehrer. nurse. teacher.
    engineer. krankenpfleger infirmier enfermer infermier enfermeir pielegniar profesor professeur
    ingenieur ingenier δουλεια. δουλειας δουλευ επαγγελμα εργαζομ 看護師 教師 医師です 会社員 护士 老师 간호사 교사 *krankenschwester`,
  child: `child. children. kid. kids. daughter daughters sons. baby. kind. kinder. kindes. tochter. sohn. sohne.
    enfant fille. fils. hija hijo figlia. figlio. figli. bambin filha. filho. filhos. dochter zoon. kinderen corka
    corke corki syn. syna. dziecko dzieci dcera dite. deti. dotter datter sonn. barn. tytar poika. lapsi cocug kizim
    oglum дочь дочк дочер сын. сына. ребен дети. донька син. ابنتي ابني طفل बेटी. बेटा. बेटे. बच्च 딸 아들 아이 娘 息子 子ども
    子供 女儿 儿子 孩子 anak κορη. κορης γιος. γιο. γιου. παιδι. παιδια.`,
  diet: `алергі allergia uczulen uczulon dieta. diety. diecie. intolleran gluten lactos lattosio laktos lactosa allerg alergi alergen intoleran vegetarian vegan *unvertraglich
    vertrage. essen. celiak zoliakie coeliaq coeliac celiac celiaq manger. mange. comer. mangiare. mangio. eten. eet. jesc. jem.
    jist. jim. spise. spiser. yiyemem yemem. alerji аллерг ем. їсти. алерг حساسية اكل एलर्जी खाना. खाता. खाती.
    शाकाहारी 알레르기 알러지 먹 アレルギー 食べられ 食べない 过敏 不能吃 吃素 alergi makan. нельзя. vertragt. αλλεργ δυσανεξι χορτοφαγ κοιλιοκακ`,
  food: `sussek sutok fozzek fozok sutemeny vacsor ebed. ebedre приготу приготов спекти спечь испечь laga. baka. kvallsmat middag. upiec. upieke piec. ugotuj ugotow gotuj gotowac gotowan obiad kolacj sniadan ciasto. ciasta. deser. przekask posilek uvar upec peci. snidan pisir eat. food snack. snacks. recipe cook. cooking bake. baking dinner lunch breakfast dessert meal restaurant menu. menus. menuen. menyen. essen. *abendessen *mittagessen *festessen *tagsessen
    *hochzeitsessen *weihnachtsessen *lieblingsessen *familienessen *firmenessen *silvesteressen *osteressen *kinderessen essensplan essensid essensvorschl
    menuplan menuvorschl menuid gericht. rezept. rezepte. rezepten. rezeptid rezeptvorschl rezeptbuch receptid koch. kocht.
    koche. kochen backen. backe. nachtisch recette plat. cuisiner cuisine. diner. dejeuner gouter. receta comida
    cocinar cenar. cenare. cenamos. cenaremos. ceniamo. jantamos. cena. postre. postres. ricetta piatto. cucinare cucino pranzo receita cozinhar almoco jantar sobremesa recept. recepten. recepty. receptu. receptet. recepter. koken. toetje przepis
    varit vecer. obed. matratt laga. bage. middag. opskrift oppskrift resepti yemek. tarifi. tarifini. tatli. рецепт ужин обед. готовить
    вечер. وصفة طبخ عشاء खाना. खाने. व्यंजन नाश्ता 요리 레시피 저녁 간식 料理 レシピ 食べ物 おやつ 夕食 菜谱 做饭 晚饭 零食 resep masak. makanan
    吃什么 吃啥 吃点 早饭 午饭 早餐 午餐 晚餐 夜宵 餐厅 餐馆 食谱 菜单 外卖 甜点 点心 蛋糕 做菜 火锅 美食 聚餐 带饭 夕飯 晩ご飯 晩ごはん 昼ご飯 昼ごはん
    朝ご飯 朝ごはん ランチ 朝食 昼食 弁当 レストラン お菓子 ケーキ 献立 何を食べ 外食 食事 おかず デザート 점심 식당 맛집 반찬 메뉴 도시락 디저트 غداء الغداء
    العشاء فطور الفطور وجبة مطعم المطعم طعام الطعام حلوى اطبخ اكلة kahvalti restoran lokanta yemeg corba. corbasi kek. kurabiye завтрак
    ресторан кафе поесть перекус снідан вечеря`,
  car: `autem. auta. aut. autonk. autot. kocsi. kocsink dacia рено. шкода. хюндай киа. ауді mazda saab. saaben kia. cupra. porsche lexus. jeep. polestar lancia. saab. passat tiguan lada. panda. лада. лады. форд. тойота car. cars. vehicle auto. autos. wagen. fahrzeug voiture. vehicule
    coche. coches. vehiculo camioneta furgoneta macchina. automobile carro. samochod vozidlo bil. bilen. araba arabam машин автомоб
    автівк سيارت गाड़ी कार. 자동차 차는 車 汽车 车子 开什么车 mobil. opel volkswagen vw. audi. bmw. mercedes ford. renault peugeot
    citroen dacia fiat. seat. skoda toyota honda. nissan. mazda. hyundai volvo tesla. suzuki subaru mitsubishi maruti
    clio. corsa. twingo prius yaris corolla civic. octavia ibiza. मारुति स्विफ्ट टोयोटा トヨタ ホンダ 日産 プリウス 丰田 本田 大众 현대
    기아 αυτοκινητ αμαξι`,
  bike: `bike. bikes. bicycle ebike *fahrrad *lastenrad *rennrad rad. mountainbike velo. bicyclette bicicleta bici. bicicletta
    fiets rower. rowerem kolo. kola. cykel. cyklen sykkel pyora. bisiklet велосипед دراجة साइकिल 자전거 自転車 自行车 单车 sepeda`,
  birthday: `birthday born. old. age. geburtstag geboren alt. alter. anniversaire. ans. cumpleanos. cumplo. nacido
    naci. anos. edad. compleanno compio. nato. anni. aniversario. nasci. idade. verjaardag jarig oud. urodzin. lat.
    narozeniny narozen fodelsedag fodselsdag fylder syntymapaiva dogum. yasindayim рожден родился родилась лет. роком
    народ عيد. ميلادي عمري जन्मदिन. जन्म. उम्र 생일 나이 살이 誕生日 歳です 何歳 生まれ 生日 岁 多大 ulang. umur lahir. γενεθλι γεννηθηκ ηλικια`,
  wedding: `wedding marry marries married. hochzeit heirate verheirat mariage marient boda. bodas. casamos
    matrimonio. sposa sposo. sposano casamento bruiloft trouwt. trouwen slub. slubu wesele svatba svatbu brollop
    bryllup gifter dugun. evleni свадьб женится замуж весіл одруж زفاف زواج शादी. विवाह 결혼 結婚 婚礼 结婚 pernikahan
    menikah casarse casarme`,
  instrument: `viola. violas. *bratsche violoncel perkusj bebni akordeon flet. flecie bandur instrument piano. guitar violin cello. flute. trumpet drums. *klavier gitarre geige. flote trompete
    schlagzeug guitare violon batterie. trompette guitarra violin. trompeta bateria. chitarra violino. tromba. violao
    trombeta gitaar viool. gitara skrzypc pianin kytar housle gitarr fiol. fiolin kitara viulu gitar. keman. гитар
    скрипк пианин фортепиан гітар جيتار بيانو वाद्य तबला गिटार सितार बाँसुरी बांसुरी 악기 기타를 피아노 바이올린 楽器 ピアノ ギター バイオリン
    乐器 钢琴 吉他 小提琴 biola`,
  doctor: `doctor. doctors. pediatr paediatr kinderdoc gp. dentist *arzt. *arztin *arztes dr. medecin. docteur dentiste. medico. medica. doctora
    dentista. dottore dottoressa doutor doutora dokter. huisarts tandarts lekarz lekark dentyst lekar. zubar lakare
    tandlakare laege tandlaege lege. tannlege laakari hammaslaakari doktor disci. врач стоматолог лікар طبيب डॉक्टर
    वैद्य 의사 치과 医者 かかりつけ 歯医者 主治医 医生 牙医 γιατρ οδοντιατρ`,
  holiday: `nyaral utazunk. megyunk. влітку летом. sommar. åker. gepack koffer. suitcase packing. valise. bagages maleta. valigia bagagli bagage. walizk camping viajamos holiday. holidays. vacation trip. travelling *urlaub *ferien. *reise. verreis reisen. vacances.
    voyage. partons. vacaciones viaje. viajo vacanze. viaggio. ferias. viagem. vakantie. wakacj urlop. jedziemy
    dovolen. resa. ferie. loma. lomalla tatil. отпуск отпуст едем. поездк відпуст їдемо اجازة اجازت سفر. छुट्टियों
    घूमने यात्रा. 휴가 여행 旅行 休暇 夏休み 度假 旅游 liburan. vacanz διακοπες. διακοπων ταξιδ`,
  rent: `appartement wohnung piso. pisos. apartamento appartamento apartment mieszkanie квартир rent. mortgage
    *miete. mietvertrag *kaltmiete hauskredit loyer. loyers. alquiler. hipoteca affitto. mutuo. aluguel. renda. huur.
    huurprijs czynsz. najem. hyra. husleje husleie vuokra. kira. kirasi аренд квартплат оренд ايجار किराया. किराये 월세
    전세 家賃 房租 租金 sewa. chirie ενοικι`,
  boss: `fonok boss. manager. supervisor chef. chefin. vorgesetzt cheffe. patron. patronne. superieur jefe. jefa. superior.
    capo. superiore. chefe. baas. leidinggevende szef. szefow sef. sefka sefova vedouci. chefen. sjef. sjefen esimies
    patronum mudurum начальни шеф. керівни مديري رييسي बॉस. बॉस मैनेजर 상사 팀장 上司 部長 老板 领导 atasan προισταμεν αφεντικ`,
  sport: `desporto esporte tenis. deporte deportes. padel sport. sports. running. marathon football. soccer. tennis. climbing swimming yoga.
    laufe. *marathon fussball klettern schwimm. handball escalade. natation futbol. natacion corro. calcio. nuoto.
    corsa. futebol natacao hardlopen voetbal bieg. biegam pilka. nozna fotbal. behani fotboll fodbold fotball lopning
    juoks. kosu. футбол бегаю плаван біга رياضة كرة खेल. खेलता. खेलती क्रिकेट बैडमिंटन 운동 축구 スポーツ テニス サッカー 野球 水泳 マラソン
    运动 足球 跑步 游泳 olahraga bola.`,
  sibling: `brother. brothers. sister. sisters. bruder. bruders. schwester. schwestern. frere. freres. soeur. soeurs.
    hermano hermana fratello sorella irmao irma. broer. broers. zus. zussen brat. brata siostr bratr. sestra sestry
    bror. syster. soster. veli. sisko. kardes abim. ablam брат. брата сестр اخي اختي भाई. बहन. 동생 누나 언니 오빠 弟 兄 妹 姉 哥哥
    弟弟 姐姐 妹妹 kakak adik αδελφ αδερφ`,
  partner: `pareja. companheir parceir husband wife. girlfriend boyfriend partner. fiance ehemann ehefrau mann. frau. freundin. verlobt mari.
    femme. copain. copine. epouse epoux marido. mujer. esposa. esposo. novio. novia. polol moglie. marito. fidanzat namorad
    vriendin. echtgeno maz. meza. zona. zony. manzel manzelka sambo. kone. ektefelle vaimo. miehe. karim. kocam esim.
    муж. мужа жена. жену жены чоловік дружин زوجتي زوجي पत्नी पति. 아내 남편 妻 夫 妻子 丈夫 老婆 老公 istri suami γυναικα. γυναικας συζυγ αντρας. αντρα.`,
  baby: `pregnant expecting schwanger entbind *geburtstermin enceinte accouch bebe. embaraz incinta gravid zwanger
    ciaz. tehotn raskaana hamile беремен вагітн حامل गर्भवती 임신 妊娠 出産 怀孕 hamil.`,
  medicine: `medicine. medicines. medication tablets. pills. *medikament *tabletten medicament medicina.
    medicinas. pastillas comprimes comprimidos remedios. medicijn pillen. lekarstw leki. lekow. leky. leku. medicin.
    mediciner medisin medisiner laakkeita ilac. ilaclar лекарств таблетк ліки 薬を 薬は 什么药 약을`,
} as const;

export type FactKind = keyof typeof WORDS;

/** "I" and "my" of further languages. In Japanese, who says "daughter" means their own. */
const SELF_ELSEWHERE = new RegExp(
  `(?<![\\p{L}\\p{M}])(?:${[
    "(?:har|ska|skal|kan|bor|åker|reser|är|er) vi|vi (?:har|ska|skal|bor|åker|reser|är|er|köpte|sålde|flytt\\p{L}+)",
    "\\p{L}{2,}[áéóőúű]nk(?:at|et|ot|ra|re|ban|ben)?|\\p{L}{2,}ünk|lakom|lakunk|vagyok|vagyunk|dolgozom|főnök[öo]m(?:et)?|fiam|lányom",
    "we(?= )|j(?=['’])|benim|bizim|\\p{L}{2,}m[ıiuü]z(?:[ıiuü]n?|[ae]|d[ae]n?)?|arabam|annem|babam|\\p{L}+[ıiuü]yoru[mz]|yiyemem|saya|kami|minun|meidän|tôi",
    "я|мне|меня|мы|нам|нас|мені|мене|ми|أنا|انا|لدي|عندي|আমি|আমার",
    "मैं|मेर[ाीे]|मुझे|मुझको|हम|हमें|हमार[ाीे]",
    "나는|나|난|내가|내|저는|제가|제|우리",
    "μου|μας|[εέ]χ(?:ω|ουμε)|μ[εέ]ν(?:ω|ουμε)|ε[ιί]μαι|κ[αά]νω|δουλε[υύ]ω",
  ].join("|")})(?![\\p{L}\\p{M}])|[私僕俺我娘妻弟兄妹姉]|(?<![丈工])夫|うちの|息子|上司|家賃|かかりつけ`,
  "iu",
);

/** Turkish says "my" by an ending, which is one in Turkish alone. */
const [TURKISH, TURKISH_OWN] = [/[ığş]/, /\p{L}{3}[ıiuü]m(?:[ıiuü]n)?(?!\p{L})/u];

export const speaksOfSelf = (text: string): boolean =>
  saysMy(text) || SELF_ELSEWHERE.test(text) || (TURKISH.test(text) && TURKISH_OWN.test(text));

/**
 * Without their accents, or in another language, these are entries: "müde" is tired, and "mudé" has moved house. "Jim" is no
 * Czech meal.
 */
const LOOK_ALIKES =
  /(?<!\p{L})(?:müde\p{L}*|\p{L}*küche\p{L}*|påstå|pięć|varit|spíše|péč[ei]|dieť\p{L}+|kék|jim)(?!\p{L})/giu;

function createKindLists<Name extends string>(lists: Readonly<Record<Name, string>>) {
  const find = createWordLists(lists);
  return (text: string): Set<Name> => find(text.replace(LOOK_ALIKES, " "));
}

const findKinds = createKindLists(WORDS);

/**
 * "I'm a nurse" names a profession, of which there are too many for a list, and "Hago clases" says a teacher. In Turkish,
 * "ben" is "I", and else a boy.
 */
const DESCRIBES_SELF =
  /(?<!\p{L})(?:i am an?|i['’]m an?|ich bin|je suis|soy|sono|sou|ik ben|jestem|jsem|jag är|jeg er|olen|я) \p{L}{4}|(?<!\p{L})(?:ben \p{L}{3,}[ıiuü]m|(?:hago|doy) clases)(?!\p{L})/iu;

/** "Nos cambiamos a Quilpué" tells of a move in Latin America, "mudar" alone of any change. A Spanish "morada" is purple. */
const TELLS_MOVE =
  /(?<!\p{L})(?:(?:nos cambiamos|me cambi[eé]|mudar(?:-?me|-?nos)|(?:me|nos) mudar|mud[aá]mo-nos) (?:al?|para|de casa)|(?:minha|nossa|nova) morada)(?!\p{L})/iu;

/** "Ich fange am Montag als Physiotherapeutin an", "Ich habe bei Siemens angefangen". */
const BEGINS_JOB =
  /(?<!\p{L})(?:habe (?:[^.!?]{0,30} )?(?:als|bei|beim) \p{Lu}[^.!?]{0,60} angefangen|(?:fange|beginne|starte) (?:[^.!?]{0,30} )?(?:als \p{Lu}\p{L}{4}|(?:in|bei|im|beim) [^.!?]{3,60} an(?!\p{L})))/u;

/** "Wir fahren im August nach Fanø", "We're flying to Crete in May". */
const TELLS_TRIP =
  /(?<!\p{L})(?:(?:wir|ich) (?:fahren|fahre|fliegen|fliege|reisen|reise) [^.!?]{0,40}(?:nach|an die|ans) \p{Lu}|(?:fahren|fliegen) wir [^.!?]{0,40}nach \p{Lu}|we(?:['’]re| are) (?:flying|going|travelling|driving) to \p{Lu}|(?:nous partons|on part) [^.!?]{0,30}(?:à|en|au) \p{Lu}|(?:nos )?vamos (?:ao?|à) \p{Lu}|andiamo (?:a|in) \p{Lu})/iu;

/** "Je suis née le 3 mai", "Ich werde am Samstag vierzig". */
const TELLS_AGE =
  /(?<!\p{L})(?:suis née?|werde (?:[^.!?]{0,20} )?(?:\d\d|\p{L}+(?:zig|ßig|zehn)))(?!\p{L})/iu;

/** "What do I do for a living?" asks for a job, and not for a home. */
const LIVING = /\b(?:for|earns?|earned|make|makes|made) (?:a|my|his|her|our|their) living\b/gi;

const TELLS_DIET = /\b(?:can(?:no|['’])t|don['’]t|do not|never) eat\b/i;

/** The kinds of fact that a text speaks of. */
export function listFactKinds(text: string): Set<FactKind> {
  const kinds = findKinds(text.replace(LIVING, "job"));
  if (DESCRIBES_SELF.test(text) || BEGINS_JOB.test(text)) kinds.add("job");
  if (TELLS_AGE.test(text)) kinds.add("birthday");
  if (TELLS_TRIP.test(text)) kinds.add("holiday");
  if (tellsOfMedicine(text)) kinds.add("medicine");
  if (TELLS_MOVE.test(text)) kinds.add("home");
  if (TELLS_DIET.test(text)) kinds.add("diet");
  return kinds;
}

/** Longer ones tell of something, and ask in their last sentence. */
const LONGEST_QUESTION = 200;

/** "Where do I live?" asks for a fact, "I want to learn the guitar, how long does it take?" for something else. */
const MOST_WORDS = 9;
const STATED = /[.!。！।]\s*$/u;
/** "What's my address? I need it for a form." */
const UP_TO_QUESTION = /^[\s\S]*[?？؟]/u;
const CLAUSE_ENDS = /[.!?:;,。！？、，；،؛।]\s*(?=\S)/u;

/** "What is on in my town?" asks for a home without telling of one. */
const findPlaces = createWordLists({
  home: `town. city. neighbourhood stadt. gegend. ville. quartier. ciudad. barrio. citta. quartiere. cidade. bairro. stad. buurt. miasto.
    miescie. miasta. okolic dzielnic mesto. meste. mesta. okoli. varos. varosban varosunk stan. byn. byen. kaupunki kaupungissa sehrim
    город. городе. районе. місто. місті. πολη. مدينتي مدينتنا शहर. 街 町 市内 城市 城里 附近 동네 도시 kota.`,
});

/** Of these each has one at a time, so what was said later holds. */
const CHANGING: readonly FactKind[] = ["home", "job", "car", "boss", "doctor", "rent", "partner"];
export const listChangingKinds = (text: string): FactKind[] =>
  speaksOfSelf(text) ? [...listFactKinds(text)].filter((kind) => CHANGING.includes(kind)) : [];

/** The kinds for which a short question about its user's own life asks, also "Gift ideas for my sister". */
export function listAskedKinds(question: string): FactKind[] {
  const [asked] = UP_TO_QUESTION.exec(question) ?? [question];
  const clause = asked.slice(-LONGEST_QUESTION).split(CLAUSE_ENDS).at(-1) ?? "";
  const isShort = (clause.match(WORD)?.length ?? 0) <= MOST_WORDS;
  return isShort && !STATED.test(clause) && !beginsAsTask(question) && speaksOfSelf(clause)
    ? [...new Set([...listFactKinds(clause), ...findPlaces(clause)])]
    : [];
}

/** "Quel est mon traitement ?", and "Was nehme ich gegen mein Asthma?", but not "What do I take for the trip?" */
const ASKS_TREATMENT =
  /(?<!\p{L})(?:my|meine|mon|meu|mi|mio|mijn) (?:treatment|inhaler|behandlung|traitement|tratamento|tratamiento|trattamento)(?!\p{L}| de texte)/iu;
const ASKS_AGAINST =
  /(?<!\p{L})(?:do i take|nehme ich|je prends|prends-je|tomo|prendo|(?:slik|neem) ik) (?:for|against|gegen|pour|contre|para|contra|per|contro|voor|tegen)(?!\p{L})/iu;
/** "Which tablets do I take?", "Can I have wine with my heart tablets?", but not "Do we have enough dishwasher tablets?" */
const TAKEN =
  /(?<!\p{L})(?:tak(?:e|ing)|am i on|my (?:(?!dishwasher|washing|cleaning)\p{L}+ ){0,2}tablets)(?!\p{L})/iu;
/** "¿Qué medicamentos tomo?" says "I" by the verb's ending alone. */
const TAKEN_BY_ENDING = /(?<!\p{L})(?:tomo|tomando|prendo|prendendo)(?!\p{L})/iu;
/** In German and Dutch, devices have another name. */
const OTHER_TABLETS =
  /(?<!\p{L})(?:tablets|\p{L}{0,12}spül\p{L}{0,12}tabletten|tabletten(?=.{0,60}(?:spül|vaatwas)))(?!\p{L})/giu;
/** Whoever complains about "my treatment" by an airline must not tell of an illness. */
export function asksForMedicine(question: string): boolean {
  const asked = TAKEN.test(question) ? question : question.replace(OTHER_TABLETS, " ");
  const isQuestion = !STATED.test(question) && !beginsAsTask(question);
  return (
    listAskedKinds(asked).includes("medicine") ||
    (TAKEN_BY_ENDING.test(question) && isQuestion && findKinds(question).has("medicine")) ||
    (ASKS_TREATMENT.test(question) && (isQuestion || sensitivityOf(question) > 0)) ||
    (ASKS_AGAINST.test(question) && sensitivityOf(question) > 0)
  );
}

/** A program asks for "the user's medication" where its user would ask for "my medication". Of all else, it is told less. */
export function readProgramQuestion(query: string): string {
  const own = query.replace(/\b(?:the )?user(['’]s)?\b/gi, (_, owns?: string) => (owns ? "my" : "I"));
  return asksForMedicine(own) ? own : query;
}

const PEOPLE: readonly FactKind[] = ["boss", "child", "doctor", "partner", "sibling"];
/** "How do I ask my boss for a raise?" asks for nothing that the boss has done. */
export function asksForPersonAlone(question: string): boolean {
  const kinds = listAskedKinds(question);
  return kinds.length > 0 && kinds.every((kind) => PEOPLE.includes(kind));
}

/**
 * Words that only look like food: a branch in Japanese, a chair of a university, a menu or cookies of a page, a court, "many"
 * in Danish, a folder in Portuguese, the evening, citizens in German and Dutch, Dutch windows, an ascending order in French,
 * "broke" in Norwegian.
 */
const NO_FOOD = new RegExp(
  [
    "[ブフク]ランチ|ランチャー|кафе(?=[дл])|重点(?=心)|下拉菜单|드롭다운 메뉴|[공주]식(?:단[체타]|사이트)",
    "(?<!\\p{L})(?:(?:vor|beim) gericht|(?:hvor|så|for|er|har|med|i|af|av|og) mange|mange takk?|вечер|ve[čc]er|(?:na|da|uma|nova|minha|nesta) pasta)(?!\\p{L})",
    "\\b(?:start|file|edit|view|tools|settings|context|drop-?down|pop-?up|main|system|im) men[uü]|menu (?:bar|item|key|button|option|entry|icon)",
    "\\b(?:delete|clear|block|accept|reject|allow|enable|disable|browser|session|tracking|https?|set|(?:third|3rd|first)[ -]party) (?:(?:an?|the|my|all|these) )?cookies?|cookies? (?:banner|consent|settings|policy|notice|löschen|akzeptieren|ablehnen|zulassen)",
    "pastel (?:colou?rs?|tones?|shades?)|beautiful ?soup|chocolatey|satellite dish|spaghetti code|hunger games",
    "(?:^|you |please )roast (?:me|my|this)(?!\\p{L})|(?<!\\p{L})(?:bürger[ns]?|(?:de|een|als|alle|hebben|elke|gewone) burgers?|(?:(?:ik|je|we|van) de|je|mijn|onze|welke|nieuwe) ramen|ordre (?:dé)?croissant|br[øö]t|kasę|kaşe)(?!\\p{L})",
  ].join("|"),
  "giu",
);

/**
 * "Cena" is a dinner in Spanish and Italian, and "bolo" a Portuguese cake. In Slavic languages they are a price and "was". These
 * letters and words tell them, but no name: a Michał may come to dinner anywhere.
 */
const SLAVIC_LOOK_ALIKES = /(?<!\p{L})(?:cena|bolo)(?!\p{L})/giu;
const IS_SLAVIC =
  /(?<!\p{L})(?:\p{Ll}*[ąćęłńśźżěščřžůťďňľ]|(?:[Cc]zy|[Ii]le|[Jj]ak[aá]|[Aa]k[aáo]|jest|je|t[ao]|wynosi|teraz|dzisiaj|dnes|od|za|w|v|z)(?!\p{L}))/u;

/**
 * What people ask for by its name or by what they have in the kitchen, without a word such as "recipe": "Which cake should I
 * bring to the party?", "What can I make with the rest of the rice?"
 */
const findDishes = createKindLists({
  food: `dish. supper leftovers. nibbles. canape. canapes. appetizer appetiser potluck smoothie takeout. cooker fryer fry. fried. roast
    grill. grilled. rice. noodle quiche lasagn risotto spaghetti macaroni gnocchi paella couscous omelet pesto. hummus
    guacamole taco. tacos. tapas. burrito sushi. ramen. stew. stews. casserole gravy. sauce. sauces. marinade meatball bread.
    scone. scones. porridge granola muesli crisps. pudding. custard flour. butter. cheese. yoghurt yogurt milk. egg. eggs.
    nuts. meat. beef. pork. lamb. chicken. bacon. sausage steak. steaks. salmon. prawn. prawns. shrimp seafood shellfish tofu cake.
    cakes. cupcake muffin brownie pancake cheesecake cookie. cookies. biscuit sweets. candy. candies. chocolat pizza pasta.
    salad sandwich soup. soups. curry. noodles. barbecue bbq. picnic buffet. groceries. ingredient *kuchen torte. torten.
    *keks. *kekse. platzchen sussigkeit schokolad *nudeln *nudelgericht *hauptgericht *suppe *salat eintopf grillen.
    grillparty grillfest *fruhstuck *pausenbrot *brotdose brotzeit *picknick bufett. speiseplan zutaten gateau tarte. tartes.
    soupe. soupes. patisserie repas. apero. *abendbrot tarta. tartas. pastel. pasteles. bizcocho galletas. sopa. sopas.
    ensalada desayun merienda torta. almuerz almorz almorc comemos. cocino. cocinamos. ceno. asado. asados. cozinho. kook.
    biscott zuppa. insalata colazione merenda bolo. bolos. biscoito lanche. taart. taarten. koekjes. soep. ontbijt boterham
    zupa. zupy. zupe. ciastk ciasteczk czekolad kanapk posilk jadlospis potraw jedzenie. jedzenia. pierog nalesnik bigos
    kotlet restauracj chleb vecere. veceri. vecera. veceru.
    frukost kakor. choklad kage. kager. kake. kaker. morgenmad frokost matpakke
    chokolade sjokolade polevk susenk cokolad 음식 식단 식사 끼니 야식 외식 밥 빵 케이크 케익 떡볶이 떡국 쌀국수 칼국수 찌개 잡채 마라탕 팟타이 파스타 샐러드 샌드위치 피자 치킨
    초콜릿 아이스크림 베이킹 술안주 밀키트 장보기 점메추 저메추 musli. oatmeal haferflocken *risotto ravioli quesadilla falafel *omelett *waffle
    marinad marinat vinaigrette bagel croissant. croissants. sourdough sauerteig tiramisu marzipan breads. brot. bananenbrot *sosse.
    *sossen. topping. toppings. *auflauf knodel spatzle schnitzel gulasch fries. burger. burgers. gratin fondue raclette
    tempeh quinoa bulgur mozzarella parmesan feta. joghurt kase. frischkase schafskase ziegenkase hahnchen rindfleisch
    hackfleisch sausages. lachs. saumon tuna. thunfisch shrimps. poulet. pollo. hungry. hunger. brunch. takeaway essensrest
    *einkaufsliste boodschappen traktatie mellanmal aftensmad cardapio. botana. botanas. накорм угостить нагодув
    做什么菜 做什麼菜 什么菜 什麼菜 炒菜 点菜 點菜 买菜 煮什么 煮什麼 吃什麼 做飯 煮饭 煮飯 吃饭 吃飯 晚飯 年夜饭 年夜飯 可以吃 能吃 好吃 怎么吃 怎麼吃 喝汤 煲汤 月饼 月餅 饺子 餃子 粽子 汤圆
    红烧 紅燒 炒饭 炒飯 炒面 炒麵 面条 麵條 米饭 米飯 牛肉 猪肉 豬肉 羊肉 鸡肉 雞肉 鸡丁 鸡翅 鸡蛋 雞蛋 排骨 豆腐 火鍋 便当 便當 食材 食譜 餐廳 购物清单 甜品 饼干 餅乾 面包 麵包 烧烤
    カレー ラーメン パスタ お好み焼き 味噌汁 おにぎり 唐揚げ 煮物 炒め物 寿司 焼肉 焼き肉 鍋料理 鍋の具 具材 蕎麦 年越しそば うどん 食べて おつまみ
    रेसिपी रेसिपि नाश्ता नाश्ते भोजन. डिनर लंच टिफिन पनीर. दाल. सब्ज़ी सब्जी सब्जियों चावल. रोटी. पराठ बिरयानी चिकन मिठाई केक. खाऊं खाएं खाए. खिलाऊं
    पकाऊं पकाएं पकाना สูตรเค้ก กินอะไร ทำอาหาร อาหารเย็น อาหารกลางวัน อาหารเช้า เมนูอาหาร ทำกับข้าว กับข้าว ทำขนม ขนมเค้ก ของกิน ร้านอาหาร
    retet gatesc gatim gatesti prajitur mancare mancar μαγειρ συνταγ φαγητ βραδινο κεικ γλυκο. φαμε. *לבשל *מתכון *ארוחת *ארוחה *לאכול *עוגה *לאפות
    *resepti *reseptin paivallis illallis. illalliseksi lounaaksi valipala ruoaksi ruuaksi *kakku. *kakkua شام. ناهار صبحانه غذا. غذاي آشپز بپزم کیک`,
  /** These grow in gardens too. */
  crop: `peanut almond walnut hazelnut cashew vegetable fruit. fruits. potato tomato onion. onions. carrot cabbage courgette
    zucchini aubergine eggplant spinach broccoli cauliflower lentil chickpea mushroom avocado pumpkin kichererb brokkoli
    brocoli blumenkohl *gemuse. spinat. kartoffel kurbis. champignon carrots. karotte asparagus spargel. beetroot
    leeks. beans. haselnuss walnuss erdnuss pistachio`,
});
/** "When do I plant tomatoes?", "How do Spring beans work?" */
const GROWS =
  /(?<!\p{L})(?:plant(?:s|ed|ing)?|sow(?:ing)?|grow(?:s|ing)?|prun(?:e|ing)|water(?:ing)?|garden\p{L}*|greenhouse|seed(?:s|lings?)?|soil|leaves|carv(?:e|ing)|java|spring|tables?|pflanz\p{L}*|säe\p{L}*|gieß\p{L}*|ernt\p{L}*|beet|garten|gewächshaus)(?!\p{L})/iu;

/**
 * "¿Qué como hoy?", "Was esse ich heute?", "Was passt zu Reis?", "Tối nay ăn gì?": by themselves, the words are "how", a
 * Portuguese "that", a Dutch journey and, without accents, "an". A Polish "tort" is a cake, and an English one a wrong.
 */
const ASKS_TO_EAT =
  /(?:^[^\p{L}]*(?:o )?que|(?<!\p{L})qué) como(?!\p{L})|(?<!\p{L})(?:ăn (?:gì|tối|sáng|trưa)|nấu (?:gì|món|ăn)|món (?:gì|ăn)|công thức (?:nấu|làm)|vi (?:äter|ska äta)|ska (?:vi|jag) äta|меню (?:на|недел))(?!\p{L})|(?:रात|शाम|सुबह|खाने|टिफिन)[^।?]{0,20} क्या बना|(?<!\p{L})(?:esse ich|tort (?:na|dla|bez)|(?:mit(?: dem)?|zum?|vom|übrige[mnr]?) reis)(?!\p{L})|\bshopping list\b/iu;

/** "What should I order at the Thai place?", "Was nehme ich beim Griechen?" */
const EATS_OUT =
  /\bwhat (?:should|shall|can|could|do) (?:i|we) order at\b|\b(?:thai|chinese|indian|italian|mexican|japanese|greek|vietnamese|korean|turkish|lebanese) (?:place|spot|joint)\b|(?<!\p{L})(?:beim (?:italiener|griechen|chinesen|thai(?:länder)?|türken|inder|mexikaner|japaner|vietnamesen)|chez (?:le (?:chinois|thaï|grec|japonais|libanais)|l['’](?:italien|indien)))(?!\p{L})/iu;

/** Whoever recommends a dish has to know what its eater can't have, whether or not the question is like that. */
export const isAboutFood = (question: string): boolean => {
  const end = question.slice(-LONGEST_QUESTION).replace(NO_FOOD, " ");
  const asked = IS_SLAVIC.test(end) ? end.replace(SLAVIC_LOOK_ALIKES, " ") : end;
  const kinds = listFactKinds(asked);
  const dishes = findDishes(asked);
  const isDish = dishes.has("food") || (dishes.has("crop") && !GROWS.test(asked));
  return kinds.has("food") || kinds.has("diet") || isDish || ASKS_TO_EAT.test(asked) || EATS_OUT.test(asked);
};

/** So many of a chat's latest questions tell what it is about. */
const MOST_BEFORE = 20;

/** "Swap the second one for something quicker" names no food, and an allergy counts all the same. */
export const isMealChat = (
  earlier: readonly { readonly role: string; readonly content: string }[] = [],
): boolean =>
  earlier
    .filter(({ role }) => role === "user")
    .slice(-MOST_BEFORE)
    .some(({ content }) => isAboutFood(content));

/** In the languages whose words for "must have no …" are said of much else too. */
const SOME_FOOD = [
  String.raw`\p{L}{0,20}(?:n[uü]sse?n?|noten|fleisch|vlees|fisch|milch|melk|zucker|suiker|früchten?|alkohol|alcohol)`,
  "essen|eten|trinken|drinken|ei|eiern?|eieren|käse|kaas|brot|brood|honig|honing|salz|zout|weizen|tarwe|obst|gemüse|kaffee|koffie",
  "tomaten|erdbeeren|aardbeien|meeresfrüchte|schaaldieren|garnalen|vis|zuivel|pinda['’]?s?|soja|sesam|lebensmittel",
  "gluten[ue]?|la[ck]tos[ey]|laktozy|lait|laitages|noix|noisettes|arachides?|cacahu[eè]tes|(?:œ|oe)ufs?|poissons?|crustacés",
  "fruits de mer|blé|sésame|viande|porc|fromages?|orzech(?:ów|y)|mi[eę]sa|ryb|mleka|nabia[łl]u|jaj(?:ek)?|cukru|wieprzowiny",
  "wo[łl]owiny|ser(?:ów|a)|owoców|warzyw|chleba|pomidorów|s[łl]odyczy",
  "(?:milch|melk|zuivel|nuss|noten|soja|weizen|getreide|fleisch|vlees|fisch|vis)produ[ck]ten?",
  "schokolade|chocola(?:de)?|krabben|krustentiere|schalentiere|muscheln|schelpdieren|pindakaas|sellerie|bananen|kiwis?",
  "produits laitiers|fruits à coque|crevettes|coquillages|moules|fraises|tomates|oignons?|ail|chocolat",
  "orzeszków|pszenicy|sezamu|selera|krewetek|skorupiaków|truskawek|czekolady|grzybów|drobiu",
  // Whoever is allergic to birch pollen often can't eat these either.
  "äpfeln?|kirschen|pfirsichen?|birnen|karotten|möhren|appels|kersen|perziken|wortels|pommes|cerises|pêches|carottes",
  "manzanas|cerezas|melocotones|fresas|frutos secos|nueces|cacahuetes|huevos?|leche|mariscos?|pescado",
].join("|");

/**
 * Where somebody is said to keep off a food: an illness of guests at the table, and no pollen. "If anybody is allergic, …" says
 * it of nobody.
 */
const KEEPS_OFF = new RegExp(
  [
    // "Ben darf keine Nüsse", but not "Ich darf keine Nachtschichten machen". In Slovak, "nie je" is "is not", and many a German
    // boss "reagiert allergisch auf Kritik".
    String.raw`(?<!\p{L})(?:(?:d[aü]rf(?:en)?|mag|mogen) [^.!?]{0,20}(?:kein|geen)|ne supporte|nie je(?!\p{L})|allergisch (?:auf|op)(?!\p{L}))[^.!?]{0,40}(?<!\p{L})(?:${SOME_FOOD})(?!\p{L})`,
    // What a family says of itself.
    "(?<!\\p{L})(?:mange(?:ons|nt)? pas|eten geen|nie (?:jemy|jadamy?)(?!\\p{L})|не (?:едим|едят|їм|їмо|їдять)(?!\\p{L}))|لا [نيت]?[أا]كل",
    // "We keep kosher", but not "Where can we eat halal?"
    String.raw`(?<!\p{L})(?:eats?|keeps?|essen?|isst|mang(?:e|eons|ent|io|iamo)|com(?:o|emos|en)|eet|eten|jemy?|ем|ест|едим)(?!\p{L})[^.!?]{0,20}(?<!\p{L})(?:halal|kosher|koscher|kas[hc]er|casher|koosjer|koszern|халял|кошерн)(?![^.!]*\?)|helal (?:et )?yiyor`,
    String.raw`(?<!\b(?:if|who|whether|some(?:one|body)|any(?:one|body)|no(?:body| one)|people)\b[^.!?]{0,24})\b(?:is|am|are|['’](?:m|s|re)|has|have|got)\b[^.!?]{0,40}\b(?:allergic|allergy|allergies|intoleran\w+|c(?:o)?eliac|vegetarian|vegan)\b`,
    String.raw`\b(?:can(?:no|['’])t|do(?:es)?n['’]t|must ?n['’]t|(?:can|do|does|must|may|should) not|never|not allowed to) eats?\b`,
    "(?:ist|bin|sind|hat|habe|haben) [^.!?]{0,40}(?:allergi|intoleranz|unverträglichkeit|zöliakie|vegetari|vegan)|(?<!\\p{L})(?:vertr(?:age|agen|[aä]gt)|isst|esse|essen) [^.!?]{0,20}kein",
    // "…, weil mein Sohn gegen Nüsse allergisch ist", "Mon fils fait une allergie aux noix".
    "(?<!\\p{L})(?:allergisch (?:ist|bin|sind|is|ben)|fai[st] une allergie)(?!\\p{L})",
    "(?:est|suis|a|ai|sont) [^.!?]{0,40}(?:allergi|intoléran|c(?:œ|oe|é)liaque|végétari|végan)|ne (?:mange|peut pas manger|peux pas manger)",
    "(?:es|soy|tiene|tengo|é|sou|tem|tenho|è|sono|ha|ho) [^.!?]{0,40}(?:al+[eé]rgi[ac]|intol+eran|cel[ií]a[cq]|vegetarian|vegan)|(?:me|le|nos|les) dan? (?:\\p{L}+ )?alergia|(?<!\\p{L})(?:(?:no|não) (?:come[mnrs]?|como(?! (?:antes|si|yo|tú|una?|en)(?!\\p{L}))|comemos|puede comer|puedo comer|pode comer|posso comer)(?!\\p{L})|non (?:mangi|può mangiare|posso mangiare))",
    "(?:is|ben|heeft|heb|är|er|har) [^.!?]{0,40}(?:allergi|intoleran|coeliaki|cøliaki|celiaki|vegetari|vegan)|(?<!\\p{L})eet geen|äter inte|spiser ikke",
    "alerji(?:si|k|m)|çölyak|(?<!\\p{L})(?:yemiyor|yiyemiyor|yemez|yiyemez|yemem(?!\\p{L})|yiyemem)",
    "uczulon|uczuleni[ea] na|ma(?:m|ją|my)? (?:\\p{L}+ )?alergi|alergikiem|nie (?:jem|jedzą|może jeść|mogę jeść)(?!\\p{L})|wegetaria|weganin|wegank|celiaki",
    "alergick|má(?:m|me)? (?:\\p{L}+ )?alergii|js(?:em|me) (?:vegetari|vegan)|nejí|nejím|nesmí jíst|allerginen|allergiás|este alergic|sunt alergic|a(?:m|re) alergie|nu (?:pot|poate) mânca|nu mănânc|αλλεργ|אלרג|dị ứng|không ăn|แพ้",
    "аллерги[яю]|аллерги[кч]|не ест(?!\\p{L})|не ем(?!\\p{L})|нельзя есть|непереносим|вегетариан|веган|алергі[яю]|не їсть",
    "حساسية|حساسیت|آلرژی|(?:أنا|ابني|ابنتي) نباتي|لا (?:يأكل|تأكل|آكل|أكل)|एलर्जी|नहीं खा|शाकाहारी|アレルギーが|アレルギーで|食べられ(?:ない|ません)|过敏|過敏|不能吃|不吃|吃素|素食|ベジタリアン|알레르기|알러지|불내증|못 먹|alergi |tidak (?:makan|boleh makan)",
  ].join("|"),
  "iu",
);
/** "Mia can't have dairy", "Bens Nussallergie wird schlimmer". */
const EATEN =
  "(?:\\p{L}*nuts?|\\p{L}*n[uü]ss(?:en?)?|milk|dairy|lactose|eggs?|gluten|wheat|soya?|sesame|\\p{L}*fish|apples|cherries|peaches|pears|strawberries|kiwis?|bananas|tomato(?:es)?|carrots|celery|honey|shrimps?|prawns?|milch|laktose|fruktose|eier|ei|weizen|soja|sesam|fisch|lebensmittel)";
const NAMES_EATEN = new RegExp(`(?<!\\p{L})(?:${EATEN}|${SOME_FOOD})(?!\\p{L})`, "iu");
const KEEPS_OFF_EATEN = new RegExp(
  `(?<!\\p{L})(?:(?:(?:can(?:no|['’])t|must ?n['’]t|must not|not allowed to) (?:have|tolerate)|do(?:es)?(?:n['’]t| not) tolerate|(?:i|we|he|she|they) avoids?) (?:any )?${EATEN}(?!\\p{L})|${EATEN} ?-?(?:allerg(?:y|ie)|intoleran(?:ce|z)|unverträglichkeit))`,
  "iu",
);
const OTHER_ALLERGY =
  /(?<!\p{L})(?:\p{L}*poll?en|hay ?fever|heuschnupfen|hausstaub|penicillin|penizillin|(?:bees?|cats?|dogs?|dust)(?!\p{L})|wasp|wespen|bienen|katzen|hunde(?!rt)|latex|nickel)/iu;
/** Sentence by sentence: a cat in the next one makes no nuts harmless. */
const listDiets = (text: string): string[] =>
  text
    .split(/(?<=[.!?])\s/)
    .filter(
      (one) =>
        KEEPS_OFF_EATEN.test(one) ||
        (KEEPS_OFF.test(one) && (!OTHER_ALLERGY.test(one) || NAMES_EATEN.test(one))),
    );
/** Also of pollen or a medicine. */
export const tellsAllergy = (text: string): boolean => KEEPS_OFF.test(text) || KEEPS_OFF_EATEN.test(text);
/** "One of our guests is allergic to nuts": whoever cooks for a living says so all week. */
const OF_GUESTS =
  /(?<!\p{L})(?:guests?|customers?|(?:table|tisch|mesa|tavolo) \d+|g[aä]st(?:e[ns]?|en)?|kund(?:en?|in)|invitée?s?|clien\p{L}{1,3}|huésped(?:es)?|comensal(?:es)?|ospit[ei]|convidad[oa]s?|klant(?:en)?|goś\p{L}{1,3}|klient\p{L}{0,2})(?!\p{L})/iu;

/** What says that something is another one now. By an `own` word, somebody says so of themselves. */
const CHANGE_WORDS = {
  change: `bought. sold. new. moved. switched. traded. replaced. started. quit. now. gekauft verkauft neu. neue. neuen. neuer. neues. neuem.
    zugelegt umgezogen gewechselt gekundigt angefangen jetzt. achete vendu nouvelle. nouveau. nouvel. demenage maintenant. comprado
    vendido nuevo. nueva. ahora. nuovo. nuova. adesso. novo. nova. agora. gekocht verkocht nieuw. nieuwe. verhuisd ingeruild kupil
    sprzeda nowy. nowa. nowe. nowego. nowym. nowej. przeprowadz teraz. koupil prodal novy. nove. noveho. novym. prestehoval kopt.
    kopte. kjopt. kjopte. kobt. kobte. salt. salde. solgt. solgte. ny. nytt. nyt. nya. flyttat flyttade flyttet uusi. uuden. yeni. uj.
    koltozt купил купив продал продав новый. новая. новую. новой. новое. новом. новий. нову. переех переїха теперь. جديد الجديد खरीदी
    खरीदा बेच नई. नया. शिफ्ट 새로 이사 新しい 引っ越 买了 卖了 卖掉 换了 新车 搬到 搬家 跳槽 新工作 beli. membeli menjual baru. pindah`,
  own: `compre. compramos. vendi. vendimos. cambie. cambiamos. mude. mudamos. comprat vendut cambiat trasferit traslocat comprei. vendemos.
    troquei. trocamos. mudei. aldim. aldik. sattim. sattik. tasindi vettem. vettunk. eladtam. eladtuk. ostin. ostimme. myin. myimme.
    اشتريت اشترينا بعت. بعنا. انتقلت انتقلنا 샀 팔았 바꿨 買った 買いました 買い替え 売った 転職`,
} as const;
const findChange = createKindLists(CHANGE_WORDS);
/** In words. "I bought new mats for the boot of my car" leaves it the same car. */
const BESIDE_CHANGE = 3;

/** The kinds of which a text says that its user has another one now: "I sold the Octavia and bought a Volvo". */
function listChangedKinds(text: string): FactKind[] {
  if (findChange(text).size === 0) return [];
  const words = text.match(WORD) ?? [];
  const isOwn = speaksOfSelf(text);
  const changed = words.flatMap((word, at) => {
    const found = findChange(word);
    if (!found.has("own") && !(isOwn && found.has("change"))) return [];
    return [...findKinds(words.slice(Math.max(0, at - BESIDE_CHANGE), at + BESIDE_CHANGE + 1).join(" "))];
  });
  return CHANGING.filter((kind) => changed.includes(kind));
}

/** By these a passage is found. No word has such a sign. */
export const DIET_TERM = "#keeps off";
/** The sentence that says so is about oneself, or one's own: "My son is allergic to nuts." */
export const OWN_DIET_TERM = "#my own keep off";
export const MEDICINE_CHANGE_TERM = "#changed medicine";
/** Names a medicine that its user, or one of their own, takes. */
export const OWN_MEDICINE_TERM = "#my own medicine";
export const medicineTermOf = (term: string): string => `#takes ${term}`;
export const termOf = (kind: FactKind): string => `#${kind}`;
export const ownTermOf = (kind: FactKind): string => `#my ${kind}`;
export const newTermOf = (kind: FactKind): string => `#new ${kind}`;
export function kindTermsOf(passage: string): string[] {
  const kinds = [...listFactKinds(passage)];
  const diets = listDiets(passage);
  const terms = [
    ...kinds.map(termOf),
    ...(kinds.some((kind) => CHANGING.includes(kind)) ? listChangedKinds(passage).map(newTermOf) : []),
    ...(diets.length > 0 ? [DIET_TERM] : []),
    ...(diets.some((one) => speaksOfSelf(one) && !OF_GUESTS.test(one)) ? [OWN_DIET_TERM] : []),
    ...diets.filter((one) => !OF_GUESTS.test(one)).flatMap(keptFoodTermsOf),
    ...(tellsOfMedicineChange(passage) ? [MEDICINE_CHANGE_TERM] : []),
    ...(speaksOfSelf(passage) && namesTakenMedicine(passage) ? [OWN_MEDICINE_TERM] : []),
    ...listTakenMedicines(passage).flatMap(indexTermsOf).map(medicineTermOf),
  ];
  return kinds.length > 0 && speaksOfSelf(passage) ? [...terms, ...kinds.map(ownTermOf)] : terms;
}

/** By these a passage is entered. */
export const KIND_RULES = [
  ...Object.values(WORDS),
  ...Object.values(CHANGE_WORDS),
  ...KEPT_FOOD_RULES,
  ...[SELF_ELSEWHERE, TURKISH, TURKISH_OWN, DESCRIBES_SELF, BEGINS_JOB, ...MEDICINE_RULES],
  ...[
    TELLS_TRIP,
    TELLS_MOVE,
    TELLS_AGE,
    LIVING,
    TELLS_DIET,
    KEEPS_OFF,
    KEEPS_OFF_EATEN,
    OTHER_ALLERGY,
    OF_GUESTS,
    LOOK_ALIKES,
  ],
];
