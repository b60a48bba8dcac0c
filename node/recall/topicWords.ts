/** The built-in topics' words in languages other than English, which has its own list in `topics.ts`. */
import { createWordLists } from "./wordLists.ts";

/** In the form of `wordLists.ts`. */
const WORDS = {
  health: `antidepr dement. dementi demenc demenz demenci demente. деменц אובדנ *דמנצי 認知症 痴呆 치매 suicid suizid
    selbstmord sjalvmord selvmord zelfmoord samoboj sebevraz самоубий intihar 自殺 自杀 자살 死にたい fehlgeburt miskraam missfall
    poroni potrat выкидыш keguguran 流産 流产 유산했 schizo schizofr sizofren шизофр deprese depresyon depresiv 精神科 정신과 心療内科
    心理医生 diabet diagnose. diagnoz diagnosi. diagnosticad diagnostiqu diagnostizier asthm astma asma. cancer cancro
    krebs. *krebs. kanker. *kanker. tumor depressi depressao depressed. depresi depresj deprim epilep epilept migrain
    migran. migranen migren hiv. aids. allerg alerg alerji psychiat psiquiat psichiat psykiat therap terap adhs. adhd.
    autism autistisch burnout krank. kranke. kranker. *krankheit erkrank medikament tabletten schwanger *schwanger
    malade. maladie medicament enceinte enfermedad enferma. enfermo. medicac embaraz malattia malata. malato. farmac
    incinta doenca doente. remedio gravid. gravida. gravide. gravidan gravidez ziek. ziekte medicijn zwanger chorob
    chory. chora. choruj cukrzyc padaczk raka. rakiem nowotwor uczulen uczulon lekarstw ciaza ciazy ciaze nemoc. nemoci
    nemocn cukrovk rakovin tehotn. sjuk. sjukdom syg. sygdom syk. sykdom kreft. sairau sairas masennu syopa syovan
    raskaana betegseg rakos cukorbeteg terhes. bolnav boala. insarcinat hastayim hastalig kanser diyabet hamile.
    hamileyim ilac. ilaci болезн болею болен. больна. диабет рак. рака. раком депресс аллерги беремен эпилепс астм
    лекарств таблетк диагноз хвороб хвора. діабет депрес алергі вагітн епілепс ліки. καρκιν διαβητ καταθλ αλλεργ εγκυοσ.
    ασθενει φαρμακ *سرطان *سكري *اكتئاب *حساسيه حامل. مريض مرض *لمرض بمرض ومرض *ادويه دیابت افسردگ آلرژی باردار بیمار
    *סרטן *סוכרת *דיכאון אלרגי *הריון *מחלה *תרופ मधुमेह डायबिटीज कैंसर अवसाद डिप्रेशन एलर्जी गर्भवती बीमार मिर्गी ডায়াবেটিস
    ক্যান্সার গর্ভবতী 糖尿 うつ病 癌 がんと がんで がんの アレルギー 妊娠 病気 喘息 てんかん 診断 抑郁 抑鬱 过敏 過敏 怀孕 懷孕 生病 哮喘 癫痫 高血压 당뇨 우울증 위암 폐암 유방암 암에
    알레르기 알러지 임신 천식 hamil. penyakit เบาหวาน มะเร็ง ซึมเศร้า ตั้งครรภ์`,
  finance: `gehalt. gehalts *schulden. kredit. kredite hypothek hypotheq hypothec hipotec hipotek insolven ersparnis
    verdiene. rente. salaire dette. dettes emprunt epargne sueldo salari deuda ahorros prestamo stipendio debiti.
    debito. mutuo. risparmi guadagno. dividas divida. poupanc emprestimo salaris spaargeld lening verdien. pensja pensji
    pensje. zarabiam zarobk dlug. dlugu. dlugow. zadluz kredyt oszczednosc pozyczk komornik wynagrodzen mzda.
    mzdu. dluh. dluhy. dluhu. uspory. pujck exekuc lon. lonen. lonn. lonnen. gjeld gaeld. skulder. skuld. palkka
    palkkani velkaa asuntolaina fizetes adossag hitel. megtakarit datorii. datorie. ipotec maas. maasim maasi. borc.
    borcu borcum kredi. birikim зарплат долг. долги. долгов. кредит ипотек сбережен борг. борги. боргів. іпотек
    заощаджен μισθο χρεη. χρεοσ. δανει *راتب *ديون *قرض *مدخرات حقوقم بدهی *משכורת *חובות משכנתא הלווא वेतन सैलरी
    तनख्वाह कर्ज लोन. ऋण. ঋণ. বেতন 年収 給料 月給 借金 ローン 貯金 工资 工資 薪水 月薪 年薪 债务 債務 贷款 貸款 存款 欠款 연봉 월급 빚이 빚을 대출 gaji. gajiku
    utang. hutang. tabungan เงินเดือน หนี้`,
  religion: `religi muslim moslem muzulman musulman muculman musliman judisch. jude. juif. juive. judio. judia. judeu.
    ebreo. ebrea. joods. jood. zydem. zydow zidov judisk jodisk katholi catholi catoli cattoli katoli katolsk protestant
    evangelisch atheis ateis ateo. atea. buddhis budis hinduis kirche. eglise. iglesia. chiesa. igreja. kerk. kosciol
    kosciel kostel. kyrka. kirken. kirkko. moschee mosquee mezquita moschea meczet synagog namaz oruc. ramadan ramazan
    islam христиан мусульман еврей. еврейк церков церкв мечет атеист православ χριστιαν μουσουλμ εβραι εκκλησι *مسلم.
    *مسلمه. مسيحي *صلاه ملحد. مسلمان מוסלמי נוצרי יהודי. धर्म मुस्लिम मुसलमान ईसाई 宗教 信仰 教会 教會 基督徒 穆斯林 佛教 クリスチャン イスラム 교회
    기독교 천주교 불교 무슬림 kristen. katolik อิสลาม ศาสนา`,
  politics: `politik politiq politis politic polityk politycz *partei. wahl. wahlen. bundestagswahl election.
    elections elecciones eleccion votar. voto. elezion eleico eleicao verkiezing wybory wyborach wyborcz glosuje.
    glosowal volby. volbach volil valg. vaalit. valasztas alegeri secim. secimde политик политич голосую голосовал
    політик πολιτικ εκλογ ψηφιζ *سياسه *انتخاب سیاست פוליטי *בחירות राजनीति चुनाव 政治 選挙 选举 選舉 投票 政党 政黨 정치 선거 투표 pemilu
    การเมือง เลือกตั้ง`,
  sexuality: `sexual sexuel sexuell seksual seksuel schwul lesb gay. gays. homosex homoseks homofil gej. gejem. geje.
    bisex biseks transgender transsex escinsel гей. геем. лесбиян гомосекс бисекс трансгендер ομοφυλοφ λεσβι مثلي. مثليه
    همجنسگرا הומו. לסבית समलैंगिक ゲイ レズビアン 同性愛 同性恋 同性戀 동성애 레즈비언 เกย์`,
} as const;

export const findTopicsElsewhere = createWordLists(WORDS);
