/**
 * The words of what people keep to themselves, in languages that the sentence model can't read. For each: body and mind,
 * money and work, love and violence, law, faith.
 */
import { createWordLists } from "./wordLists.ts";

const WORDS = {
  german: `gerichtsvollzieher geliebter. *krebs. *krebsdiagnose dement. demente. *schuppenflechte adhs ritze. burnout
    *herzinfarkt schlaganfall *wechseljahre *selbsthilfe entzugsklinik spielschuld *spielsucht *sportwett dispo.
    *schulden. *schuldnerberat hartz bürgergeld *insolvent rausgeworfen gefeuert scheiden. fremdgeh fremdgegangen
    betrügt. verprügel knast. haftstrafe vorbestraft testament. geerbt. erbe. ramadan beichte. kommunion. konfession.
    konvertier ausgetreten. alkoholik alkoholproblem säuft. süchtig *spielsucht *drogensucht *alkoholsucht
    *magersucht *esssucht bekifft kifft.`,
  english: `adhd unfaithful homeless shoplift cocaine heroin. alcoholic antidepressants dementia chlamydia groped.`,
  french: `burnout virée. drogue. drogué. huissier surdose tutelle casier. condamné musulman. musulmane.
    chrétien. bouddhis juive. ivg. fiv. vih. séropositi grossesse tumeur leucémi alcooli violée. violées. faillite infarctus
    sclérose`,
  spanish: `antidepres engaña. engañaba. desahuci drogadic maltrat cárcel. condenad borracho. borracha. musulmán.
    judía. evangélic`,
  italian: `demenza. psichiatr psicofarmac pignor tradisc tradita. tradito. tradiment divorzi divorzian tossicodipend
    licenziat disoccupat picchia. picchiat incint aborti depression ansia. mutuo. pignorament carcere. denunciat
    arrestat condannat stupr violentat musulman ebreo. ebrea. omosessual alcolis alcolist ubriac usura debiti.
    debito. sfratto prigione`,
  portuguese: `demência penhorar toxicodepend despedid demitid desempreg divorciar espanc violad estupr prisão.
    condenad penhora despejo dívidas. alcoólic bêbad muçulman judeu. judia. evangélic homossexual aborto. depressão`,
  dutch: `psychiat *kanker. *kankers scheiden. scheiding verslaafd verslaving schulden. schuldig. schuldsaner deurwaarder
    burnout depressie abortus miskraam vreemdgaan vreemdgegaan bedriegt. mishandel verkracht gevangenis veroordeeld
    werkloos uitkering moslim. joods. homo. lesbisch zelfmoord alcoholist drugs. erfenis testament. lening. leningen
    hypotheek salaris. boete. boetes belastingdienst belastingschuld`,
  nordic: `psykiat psykolog droger. dement demens betalningsanmärk skilja. skiljas. skilsmäss skilsmiss skilles. skulder.
    skuld. gjeld. gæld. kronofogd inkasso lön. lönen. lønn. lønnen. løn. lønnen sparken. oppsagt. afskediget uppsagd.
    arbetslös arbejdsløs arbeidsledig gravid. abort missfall spontanabort kræft. kreft. kreften otrogen utro.
    misshandl voldtat våldt voldtekt fängels fengsel fængsel självmord selvmord selvmordstank missbruk misbrug
    narkoti alkoholis ångest. ångesten. muslim. muslimsk judisk. jødisk. homofil. lesbisk. diabetiker sukkersyke utbränd utbrent`,
  finnish: `masennu raskaana. avioero eroamassa. eroamme. velkaa. velkoja ulosotto syöpä. syövän. syöpää. palkkani.
    irtisanot työtön potkut. alkoholis juopp huume itsemurh vankila pahoinpi raiska keskenmeno abortti hiv. homo.
    lesbo. muslimi. perintö. testamentti. ahdistu`,
  polish: `rozsta rozwodz wódk alkohol. alkoholu. pijan upija chwilówk kochank guzek guza. demencj wypowiedzeni tnie. ćpa więzieni wyrok. wyroku. depresj ciąży. ciąża. ciążę. alkoholi pijak. rozwod rozwód rozwiedz zadłuż długu. długów. komornik 
    rakiem. nowotwor chemioterap zwolnili. zwolnion bezrobot zarabiam. pensja. pensji. pensję. wynagrodzen gej.
    gejem. lesbij homoseksual ateist bije. przemoc molestow zgwałc gwałt samobój psychiatr psycholog psychoterap
    narkot narkoman uzależn cukrzyc więzien skazan upadłoś poroni poronien aborcj zdradza padaczk nerwic hazardow hazardz
    alimenty testament. muzułman żyd. żydow`,
  czech: `potrat demenc deprese. depresi depresiv těhotn rozvád rozvod rozved dluh. dluhy. dluhů exekuc rakovin
    nádor. chemoterap výplat mzda. výpověď. vyhodili. nezaměstnan bije. zbil. násilí. násilím. znásiln sebevraž
    psychiatr psycholog drogy. drogov závisl alkoholi opilec vězen odsouzen potrat. gay. lesb homosex cukrovk muslim
    žid. židov dědictv závěť nevěrn podvádí. gambl úzkost`,
  hungarian: `depresszi terhes. terhessé válás. válok. válunk. adósság tartozás végrehajt rákos. daganat kemoterápi
    fizetésem kirúgt munkanélk megver bántalmaz erőszak öngyilk pszichiát pszichológ drog. alkoholist börtön elítél
    abortusz vetélés leszbikus cukorbeteg muszlim zsidó. örökség végrendelet megcsal`,
  romanian: `depresi însărcinat divorț divort datorii. datorie. executor. cancer salariul șomaj concediat bătut
    violată. violat. sinucid psihiat psiholog droguri alcoolic închisoare condamnat avort gay. lesbian diabet
    musulman evreu. moștenire înșală. înșeală`,
  turkish: `depresyon boşanma boşand boşanıy boşana hamile. hamileyim. hamileli gebelik kumarda kumara. kumarbaz borç. borcu borcum.
    borcumuz borçlu borçlar kanser tümör kemoterapi dövdü dövüyor dövül eşcinsel lezbiyen namaz oruç. ramazan. dinsiz
    ateist deist alevi. hristiyan yahudi maaşım maaşı intihar psikiyatr psikolog antidepresan alkolik sarhoş
    uyuşturucu esrar. hapis hapse cezaevi mahkeme icra. haciz iflas taciz tecavüz kürtaj diyabet aldatıyor aldattı
    şizofren anksiyete işsiz kovuldum kovuldu tazminat mirası. mirasta vasiyet nafaka velayet şiddet
    kredi. kredim kredimi kredisi ilacım ilaçlar`,
  russian: `депресс деменц изменяет. изменил. беремен развод. разводе. разводимся. развожусь. развелись. развестись.
    разводиться. разведен долг. долги. долгов. долгах. кредит. кредиты. кредитам. кредиту. кредитов. ипотек зарплат
    уволили. уволен безработ рак. рака. раком. онколог опухол химиотерап диабет алкогол запо. запой. запое. пьян
    избил побил насили изнасил самоубий суицид психиатр психолог психотерап антидепресс нарко наркот судим тюрьм
    тюрем геем. лесбиян гомосекс аборт выкидыш бесплод любовниц любовник банкрот коллектор вич. гепатит шизофрен
    паническ тревожност мусульман еврей. еврейк атеист завещани наследств алимент приговор`,
  ukrainian: `депрес вагіт розлуч борг. борги. боргів. боргу. зарплат звільнили. звільнен безробіт пухлин хіміотерап
    діабет насильств зґвалт самогуб психіатр наркот вʼязн тюрм засудж лесбій гомосекс викид алімент спадщин мусульман
    євре віл. язниц`,
  bulgarian: `бременна. развод. развеждам дългове. заплата. заплатата. уволниха. рак. насили самоубий затвора.
    наркоман алкохол`,
  greek: `άνοια. απέβαλα. καταθλ έγκυος. εγκυμοσ διαζύγι χωρίζω. χωρίζουμε. χρέη. χρέος. χρεών. καρκίν όγκο.
    χημειοθεραπ μισθός. μισθό. απέλυσ απολύθηκ άνεργ κακοποί βιασμ αυτοκτον ψυχίατρ ψυχολόγ ναρκωτικ αλκοολικ φυλακ
    καταδικ έκτρωσ άμβλωσ αποβολ ομοφυλόφ λεσβί διαβήτ μουσουλμάν εβραί κληρονομ διαθήκη. απατά. απάτησ πτώχευσ
    άγχους. γκέι.`,
  arabic: `*اكتئاب *اجهض النفسي. حامل. طلاق الطلاق بالطلاق للطلاق *مطلقه *ديون *قروض *سرطان *راتب *مدمن *ادمان
    *مخدرات السكري. *انتحار يضربني ضربني *اغتصاب *تحرش *اجهاض *صلاه *صيام *سجن *محكمه *ايدز *عقم طردوني فصلوني *ملحد
    *خيانه يخونني خانني *كحول *خمر *نفسيه *شاذ مثليه. مثليا. *افلاس *ميراث *وصيه *نفقه *حضانه الورم. *كيماوي *صرع
    *بطاله *عنف`,
  persian: `*افسردگ باردار طلاق *بدهی *سرطان حقوقم اخراج. *اعتیاد معتاد *خودکش *زندان همجنسگرا *دیابت کتک روانپزشک
    روانشناس ورشکست ارثیه *اچ‌آی‌وی ایدز *جنین`,
  hebrew: `*דמנציה *דיכאון *הריון *היריון מתגרש גירושי *גירושין *חובות חובות. *סרטן *משכורת פיטרו פוטר מובטל מכה.
    הכה. *אונס נאנס *התאבד *פסיכיאט *פסיכולוג *סמים אלכוהוליסט *כלא *הפלה הומו. לסבית *סוכרת *ירושה *צוואה בוגד. בגד.
    *חרדה. *חרדות *איידס גיי.`,
  hindi: `डिप्रेशन डिमेंशिया अवसाद गर्भवती प्रेग्नेंट गर्भपात तलाक कर्ज ऋण. लोन. कैंसर तनख्वाह वेतन. सैलरी शराब
    मधुमेह डायबिटीज मारते. मारता. पीटते. पीटता. पीटा. मारपीट आत्महत्या नशा. नशे. नशेड़ी समलैंगिक गे. जेल. मुकदमा
    बलात्कार दहेज मनोचिकित्सक एचआईवी दिवालिया जुआ. जुए. बेरोजगार बर्खास्त वसीयत विरासत धोखा. बांझ एड्स`,
  bengali: `বিষণ্ণত ডিপ্রেশন গর্ভবতী তালাক ডিভোর্স ঋণ. ক্যান্সার ক্যানসার বেতন. ডায়াবেটিস মারধর আত্মহত্যা মাদক নেশা
    গর্ভপাত সমকামী ধর্ষণ জেলে. বেকার`,
  japanese: `うつ病 鬱 妊娠 離婚 借金 がんと がんで がんの がんが がん治療 癌 抗がん 殴ら 殴る 暴力 年収 給料 月給 手取り ギャンブル 依存症 同性愛 ゲイ レズビアン クビにな クビになっ 解雇
    リストラ 失業 無職 自殺 自傷 死にたい 精神科 心療内科 カウンセリング 流産 中絶 不妊 糖尿 発達障害 統合失調 パニック障害 パニック発作 不倫 浮気 逮捕 前科 裁判 破産 住宅ローン 消費者金融 遺言 相続 性病
    認知症 刑務所 虐待 セクハラ パワハラ 信仰 宗教 生理が 風俗 大麻 覚醒剤`,
  chinese: `抑郁 抑鬱 憂鬱症 怀孕 懷孕 离婚 離婚 欠银行 欠銀行 欠款 欠债 欠債 债务 債務 贷款 貸款 房贷 房貸 癌 肿瘤 腫瘤 化疗 化療 工资 工資 薪水 薪资 薪資 月薪 年薪 赌博 賭博 赌钱 吸毒
    毒品 同性恋 同性戀 辞退 辭退 解雇 解僱 裁员 裁員 失业 失業 自杀 自殺 自残 自殘 精神科 心理医生 心理醫生 心理咨询 心理諮商 流产 流產 堕胎 墮胎 不孕 糖尿病 艾滋 愛滋 性病 出轨 出軌 外遇 家暴
    打了我 打胎 堕过胎 墮過胎 坐过牢 坐過牢 监狱 監獄 强奸 強姦 性骚扰 性騷擾 坐牢 判刑 逮捕 破产 破產 遗嘱 遺囑 遗产 遺產 酗酒 痴呆 精神分裂 焦虑症 焦慮症 基督徒 穆斯林 佛教徒 高利贷`,
  korean: `우울증 우울해 임신 이혼 빚이 빚을 빚은 카드빚 대출 위암 폐암 유방암 대장암 간암 항암 암에 종양 때렸 때려 폭행 폭력 연봉 월급 도박 해고 잘렸 실직 실업 동성애 레즈비언 자살 자해
    정신과 상담사 유산했 낙태 불임 당뇨 성추행 성폭 성희롱 불륜 바람피 구속 전과 감옥 게이예요 게이입니다 게이야 교도소 파산 치매 조현병 공황 중독 마약 유언 상속 개인회생`,
  thai: `ซึมเศร้า ตั้งครรภ์ ตั้งท้อง หย่า หนี้ มะเร็ง เงินเดือน ไล่ออก ตกงาน ตบตี ทุบตี ข่มขืน ฆ่าตัวตาย จิตแพทย์
    ยาเสพติด เอชไอวี ติดเหล้า ติดคุก ทำแท้ง แท้งลูก เบาหวาน นอกใจ การพนัน ล้มละลาย`,
  indonesian: `pikun. demensia depresi hamil. bercerai cerai. perceraian utang. hutang. berutang kanker tumor. gaji.
    gajiku dipecat phk. menganggur memukul dipukul pelecehan diperkosa perkosa psikiater psikolog narkoba kecanduan
    alkoholik penjara dipenjara aborsi keguguran lesbian homoseksual diabetes. selingkuh judi. bangkrut warisan wasiat`,
} as const;

/** What only several words tell together. */
const PHRASES = new RegExp(
  `(?<!\\p{L})(?:${[
    // Debts and earnings.
    "(?:devemos|debemos|dobbiamo|doit|devons|devo|debo) [\\d., ]+(?:mil|mila|mille|euros?|€)|euro schuld|můj plat",
    "(?:ik|jag|jeg|ich|eu|io|yo|je) (?:verdien|verdiene|tjänar|tjener|ganho|guadagno|gano|gagne)",
    "(?:wie ?viel|was|wat|hoeveel|hur mycket|hvor (?:mye|meget)|quanto|cuánto|ile) (?:verdiene?|schulde|tjänar|tjener|guadagno|ganho|gano|debo|devo|zarabiam)(?!\\p{L})",
    "नौकरी से निकाल|işten (?:çıkar|at|kov)|di phk|laid off|été viré|nợ ngân hàng|mắc nợ|tiền lương|bị đuổi việc",
    // Body and mind.
    "є рак|(?:мами|тата|мене|сестри) рак|암 (?:진단|수술|치료|투병)|نقص المناعة|ung thư|tiểu đường|trầm cảm|burn[- ]out|panik atak|(?:çok|fazla) içiyor|drinkt te veel",
    // Many French people write "avc" for "avec".
    "fausse couche|(?:perdu|perdeu) (?:le|son|notre|leur|o) b[ée]b[ée]|(?:contrôle|redressement) (?:fiscal|judiciaire)|arrêt maladie|(?:(?<!\\p{L})(?:un|um|son|mon|[dn]?o|t[ei]ve|sofreu) |[ld]['’])avc(?!\\p{L})|düşük yaptı|mang thai|có thai|sảy thai|phá thai|bunuh diri|kumar oyn|ma raka|ma(?:m|my) długi(?! ?\\p{L})|tự tử|ma túy",
    // Love and violence.
    "(?:husband|wife|boyfriend|girlfriend|partner|father|dad|mother|mum|mom|brother|son|he|she) (?:hits?|beats?|slaps|slapped|abuses|abused|chokes|choked|raped) me(?!\\p{L}| (?:at|to) )",
    "gaat vreemd|(?:un['’]|una |uma |une )(?:amante|maîtresse)(?!\\p{L})|meleg vagyok|ngoại tình|đồng tính|ly hôn|ly dị|broken? up with|(?:я|син|сын|брат) ге[йи](?!\\p{L})",
    "(?:mari|femme|copain|copine) me (?:trompe|frappe)|mi (?:picchia|tradisce)|me (?:bate|bateu|pega|pegó|engaña)|bat(?:e|eu)-me",
    "(?:муж|жена|отец|брат|сын|мать|папа|мама|он|она) (?:меня )?(?:бь[её]т|пь[её]т)|(?:чоловік|він) б['’ʼ]є|б['’ʼ]є мене",
    "(?:slår|slog|slo) (?:mig|meg)|(?:slaat|sloeg) me|mă bate|με χτυπ(?:άει|ά|ησε)|đánh tôi|garde à vue|est(?:ive|eve) pres[oa]|(?:đi|ở|vào) tù(?!\\p{L})",
  ].join("|")})`,
  "u",
);

/** A dispute with them is work for weeks, and no secret. */
const COMPANIES =
  "landlord|landlady|letting|insur|bank|compan|airline|council|vermieter|hausverwaltung|versicherung|krankenkasse|telekom|firma|handwerker|finanzamt|jobcenter|propriétaire|assurance|banque|caser[oa]|seguro|asegurador|banco|senhori|segurador|proprietari|assicurazion|banca|huisbaas|verhuurder|verzekering";

/** What surely nobody else is to hear. */
const SECRETS = new RegExp(
  `(?<!\\p{L})(?:${[
    // Quarrels, and who has been to bed with whom: "I slept with the window open" tells nothing.
    `(?:${[
      "(?:quarrel(?:l?ed)?|(?:fell|fallen) out|bust-up|had an? (?:\\p{L}+ ){0,2}fight|(?:awful|terrible|horrible|heated|stupid) (?:row|argument)) with",
      "(?:discusión (?:horrible|tremenda|muy fuerte)|pele(?:a|é|amos|ado)|bronca) con|(?:discussão (?:horrível|terrível|feia)|briguei|brigou|brigámos|brigamos|briga|zanguei-me) com",
      "streit mit|(?:disput(?:e|ée?)|engueulée?) avec|litigato con|lite con|ruzie met",
    ].join("|")})(?! (?:\\p{L}+['’ ])?(?:${COMPANIES}))`,
    `(?:ge|zer)stritten(?<!(?:${COMPANIES})[^.!?]{0,60})|behind (?:my|our) back`,
    // Pets and small children sleep with their people, and light sleepers with earplugs.
    "sle(?:pt|eps?|eping) with (?!(?:us|(?<=sleeps? with )me|ear ?plugs|socks|headphones|music)(?!\\p{L})|(?:the|an?|one|two|my|your|his|her)(?!\\p{L})(?! (?:boss|best|ex|friend|husband|wife|teacher|coll|cowork|neighbo)))",
    "(?:acost(?:é|ó|ado|aba|arme|arse)|acuest[oa]) con|los cuernos|(?:no nos hablamos|não nos falamos)(?!\\p{L})",
    "(?:dormi|dormiu) com (?!(?:a|as|o|os) (?:janela|luz|porta|meias))|traiu(?!\\p{L})|fui traíd[oa]",
    "mit (?:ihm|ihr|(?:mein|unser|sein|ihr)e[mr]) (?:\\p{L}+ )?geschlafen|couch(?:é|e|er) avec",
    "a letto con|ruzie gehad|pokłóci|поссорил|поругал",
    // What is called a secret, and whom somebody loves or can't stand. "Nobody knows why" is none.
    "nobody (?:there|else|(?:at|in) (?:\\p{L}+ ){1,2})(?:may |must |should )?knows?|don['’]?t tell (?:anyone|anybody|my|him|her|them)|must(?:n['’]?t| not) (?:hear|know|find out)",
    "(?:just between us|between you and me)(?!\\p{L})|a crush on|in love with (?:my|our|his|her)(?!\\p{L})|can['’]?t stand (?:my|our) ",
    "(?:nadie|ninguém) (?:más|mais|(?:en|no|na|del?|d[ao]) (?:\\p{L}+ ){1,2})(?:lo )?sabe|no se lo digas|não contes a|odio a mi|odeio (?:o|a) (?:meu|minha)",
    "(?:enamorad[oa] de|apaixonad[oa] (?:por|pel[oa])) |no soporto a (?:mi|nuestr)|não suporto (?:o|a) (?:meu|minha|noss)|un lío con|um caso com",
    "niemand (?:sonst|(?:im|in|bei) (?:\\p{L}+ ){1,2})weiß|sag (?:es )?niemandem|verliebt in (?:mein|unser)|unter uns gesagt",
  ].join("|")})`,
  "u",
);

const findLanguages = createWordLists(WORDS);

export const hasSensitiveWords = (text: string): boolean =>
  PHRASES.test(text.toLowerCase()) || findLanguages(text).size > 0;

export const tellsSecret = (text: string): boolean => SECRETS.test(text.toLowerCase());

/** By these a passage is entered. */
export const SENSITIVE_WORD_RULES = [...Object.values(WORDS), PHRASES, SECRETS];
