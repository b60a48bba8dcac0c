/**
 * Notes as people write them in thirty languages, with their secrets in ‹›, and lines of the same forms that hold none. "⏎"
 * stands for a line's end.
 */
export const NOTES = `
Present text of House/Door codes.txt:⏎Front door: ‹4471›#⏎Key safe - ‹9026›⏎Heron ‹1183›⏎Boiler room padlock ‹3-1-7-4›⏎Wifi: Guests / ‹seagull-harbour-72›
Can you sort these? Room codes:⏎Heron ‹1183› (back door ‹2211›)⏎Otter: ‹1984›
What's the door code of Heron and of the room beside it?⏎Here they are:⏎⏎- **Heron:** ‹1183›⏎- **Otter:** ‹3307›
Türcodes⏎Reiher: ‹1183›⏎Otter ‹2295›
Ferienwohnung Möwe⏎Kurtaxe: 3,50 €⏎Endreinigung: 85 €⏎Haustür: ‹4471›⏎Garage: ‹2580›⏎Alarmanlage: ‹1183›
Caution : 300 €⏎Ménage : 60 €⏎Portail : ‹4471›⏎Alarme : ‹1183›
| Room | Code |⏎|---|---|⏎| Heron | ‹1183› |
Room;Guest;Door code⏎Heron;Moreau;‹1183›⏎Curlew;Gallagher;‹2295›
Room,Door code,Guest⏎Heron,‹1183›,Moreau⏎Curlew,‹2295›,Gallagher
Wifi: KeanesGuests / ‹seagull-harbour-72›
Das WLAN-Passwort heißt ‹kater-moritz-44›
Das Passwort des Portals haben wir auf ‹Pfote.2026!Katz› geändert.
The login is marta / ‹Lough!Road3›. Where do I enter it?
https://lets.example/calendar/ical/12345678.ics?s=‹7f3b9a2c4d1e8056b7c9a0d2e4f61835›
Netflix for guests: keanes@example.org, ‹Popcorn!Night9›
Front door ‹4471›#, then the key box (‹9026›)
Votre chambre est le Héron, code ‹1183›
Welcome! Wifi KeanesGuests, password ‹seagull-harbour-72›. Your room is Heron, code ‹1183›.
Account number ‹12345678› GBP
Kontonummer: ‹1234567890› EUR
The lockbox is on the railing of the porch, code ‹2580›
wifi: ‹gans4Teich›
wifi: ‹blue-horse-42›
WLAN: ‹Tulpe-Zaun-9›
WLAN zuhause: ‹Kaffee&Kuchen22›
WLAN Oma ‹rosengarten7›
Fritzbox WLAN = ‹hamster99rad›
Schlüsselkasten ‹2580›
Schlüsseltresor am Haus: ‹4471›
SMS-Code ‹847362›
PW Laptop ‹Hase!2019›
Passwort: ‹1234›
My password is ‹2580›.
Netflix: lena@example.org, ‹gans4Teich›
Alarmanlage ‹2580›
wifi ‹goose4Pond›
Wi-Fi at the cabin: ‹mapleleaf22›
wifi name BarnGuest pass ‹tractor88›
key box ‹2580›
lockbox by the door: ‹4471›
SMS code: ‹847362›
netflix ada@example.org ‹ilovecats3›
Dropbox: ‹Kyrie2026!eleison›
- **Jimdo** = ‹Hosanna#1741›
Netflix: ‹Sommer2024!›
Doodle ada@example.org ‹Sopran!Alt77›
amazon.com / ada / ‹goose4Pond›
padlock shed ‹4471›
garage keypad ‹2580›
Boîte à clés ‹2580›
boite a cles: ‹4471›
wifi maison : ‹canard4Etang›
wifi gîte ‹soleil2023›
mdp wifi ‹bonbon12›
code SMS ‹847362›
code reçu par SMS : ‹847362›
digicode ‹45B78›
Ameli : marie@example.org / ‹Canard4etang›
wifi casa: ‹pato4Charca›
wifi ‹tortuga88›
caja de llaves ‹2580›
código SMS: ‹847362›
clave netflix ‹pato4Charca›
contra wifi: ‹luna2015›
candado bici ‹4471›
wifi casa: ‹papera4Stagno›
cassetta delle chiavi ‹2580›
codice SMS ‹847362›
psw wifi ‹girasole88›
pw facebook: ‹papera4Stagno›
wifi: ‹pato4Lagoa›
wifi da casa ‹girassol2023›
cofre de chaves ‹2580›
código por SMS: ‹847362›
senha insta ‹pato4Lagoa›
wifi: ‹gans4Vijver›
wifi thuis ‹fietspad22›
sleutelkluisje ‹2580›
sms-code ‹847362›
ww laptop: ‹gans4Vijver›
DigiD: ada / ‹Gans4vijver›
wifi: ‹kaczka4Staw›
skrzynka na klucze ‹2580›
kod SMS: ‹847362›
hasło wifi ‹burek2015›
Allegro: ada@example.org / ‹kaczka4Staw›
SMS kód: ‹847362›
wifi doma: ‹kachna4Rybnik›
wifi chata ‹snehulka12›
schránka na klíče ‹2580›
účet ‹19-2000145399/0800›
č. ú.: ‹2000145399/0800›
Pošli to na ‹2000145399/0800›, VS 2024118
schránka na kľúče: ‹2580›
kód zo SMS ‹847362›
wifi: ‹kacsa4Tavon›
kulcsdoboz ‹2580›
SMS kód ‹847362›
wifi acasă: ‹rata4Balta›
cutie chei ‹2580›
cod SMS: ‹847362›
wifi stugan ‹anka4Damm›
nyckelskåp ‹2580›
SMS-kod ‹847362›
lösen wifi ‹anka4Damm›
nøgleboks ‹2580›
wifi sommerhus: ‹and4Dammen›
sms-kode ‹847362›
nøkkelboks ved døra ‹2580›
wifi hytta: ‹elg2011hytte›
avainlokero ‹2580›
wifi mökki: ‹ankka4Lampi›
koodi tekstiviestistä ‹847362›
võtmekapp ‹2580›
wifi kodus: ‹part4Tiik›
wifi: ‹ordek4Golet›
anahtar kutusu ‹2580›
SMS kodu ‹847362›
wifi ev ‹fenerli1907›
wifi: ‹papia4Limni›
κουτί κλειδιών ‹2580›
κωδικός SMS ‹847362›
κωδ. wifi ‹papia4Limni›
вайфай: ‹utka4Prud›
wifi дача ‹leto2019›
сейф для ключей ‹2580›
код из смс ‹847362›
пасс от почты: ‹utka4Prud›
вк: 79001234567 / ‹utka4Prud›
вай-фай ‹kachka4Stav›
код з смс ‹847362›
ключовий сейф ‹2580›
wifi: ‹patka4Bara›
šifra za wifi ‹patka4Bara›
kutija za ključeve ‹2580›
SMS код: ‹847362›
וויפי: ‹barvaz4Agam›
קוד SMS ‹847362›
כספת מפתחות ‹2580›
ויי פיי בבית ‹yarok2012›
واي فاي: ‹bata4Bahr›
الباس: ‹bata4Bahr›
باس الواي فاي ‹noor2015›
باس الفيس ‹noor2015›
رمز SMS ‹847362›
صندوق المفاتيح ‹2580›
وای فای: ‹ordak4Abi›
رمز: ‹ordak4Abi›
رمز اینستا ‹golnar1370›
رمز وایفای خونه ‹golnar1370›
کد پیامک ‹847362›
वाईफाई: ‹batakh4Talab›
एसएमएस कोड ‹847362›
wifi ka pass ‹sharma1985›
ওয়াইফাই: ‹hash4Pukur›
এসএমএস কোড ‹847362›
パス: ‹kamo4Ike›
PW: ‹himawari77›
パスワ ‹himawari77›
WiFi：‹kamo4Ike›
ワイファイ ‹himawari77›
インスタ パス ‹himawari77›
netflix pass ‹luna2015›
キーボックス ‹2580›
SMSコード：‹847362›
wifi：‹yazi4Hutang›
wifi ‹xiaomao520›
短信码 ‹847362›
钥匙盒 ‹2580›
账号 ada 密 ‹xiaomao520›
와이파이 ‹ori4Yeonmot›
와이파이: ‹happy1004›
열쇠함 ‹2580›
문자 인증 ‹847362›
ไวไฟ: ‹ped4Bueng›
พาส ‹tawan77›
กล่องกุญแจ ‹2580›
รหัส SMS ‹847362›
mk: ‹hoasen77›
mk wifi ‹hoasen77›
mk fb ‹anhyeuem99›
pass wifi: ‹vit4Ho88›
tk ada mk ‹hoasen77›
hộp chìa khóa ‹2580›
mã SMS ‹847362›
sandi: ‹bebek4Kolam›
sandi wifi ‹melati78›
pw wifi ‹melati78›
pass ig ‹melati78›
kotak kunci ‹2580›
kode SMS ‹847362›
pass ng wifi: ‹pato4Lawa›
wifi nyumbani: ‹simba2014›
Passwords⏎Netflix: ‹minka›⏎Bank: ‹Haselnuss7›⏎Garage: ‹2580›
Passwörter⏎Netflix: ‹minka›⏎Amazon: ‹sonnenschein›⏎Bank: ‹Haselnuss7›
Mots de passe⏎Alarme : ‹2580›⏎Coffre : ‹447182›
Contraseñas:⏎- Netflix ‹luna2015›⏎- Caja fuerte ‹2580›
Passwords⏎‹minka›⏎‹Haselnuss7›⏎‹258014›
пароли⏎почта: ‹мурзик›⏎банк: ‹murzik2015›⏎сейф: ‹447182›
パスワード⏎銀行: ‹himawari›⏎メール: ‹himawari77›
shop.example⏎ada⏎‹goose4Pond›
https://shop.example/login⏎User: ada⏎Lozinka: ‹patka4Bara›
tk: ada@example.org⏎mk: ‹hoasen77›
[12:02] Ben: wlan pw?⏎[12:03] Lena: ‹gans4Teich›
Habt ihr WLAN?⏎‹gans4Teich›
Ben: wlan pw bitte⏎Lena: ‹gans4Teich›
WLAN Passwort⏎‹hunter2›
Türcode⏎‹2580›
The key box opens with **‹2580›**.
📶 **WLAN:** ‹gans4Teich›
- **Alarm:** ‹2580›
| Garage | ‹2580› |
| WLAN | ‹gans4Teich› |
Enter the code **‹2580›** and press #.
Tapez ‹2580› sur le digicode.
Etage: 3⏎Zimmer: 204⏎Safe: ‹2580›⏎Garage: ‹4471›
Miete: 450,00 €⏎Alarm: ‹2580›
Alarm: ‹2580›, WLAN: ‹gans4Teich›
What's the door code?⏎Ben: ‹2580›
12/03/2024, 12:03 - Marie: le code du portail ?⏎12/03/2024, 12:04 - Luc: c'est ‹4471›
¿Cuál es la clave del wifi?⏎‹luna2015›
Jaki jest kod do bramy?⏎‹4471›
Какой пароль от вайфая?⏎‹murzik7›
wifiのパスワードは？⏎‹himawari77›
비번이 뭐야?⏎‹happy1004›
رمز وای فای چیه؟⏎‹golabi1370›
ID: ada@example.org⏎ﾊﾟｽ: ‹himawari77›
Our wifi is ‹BlueHeron22›, guests use another one
wlan pw = ‹12345678›
WLAN Passwort ist: ‹katze1234›
Apple ID lena@icloud.com Pw ‹Hannah0814!›
login elster: lena88 / ‹7Kl!opq2›
PIN Handy ‹4471›
Handy-PIN: ‹258014›
Tresor ‹33-12-45›
Fahrradschloss ‹4471›
Haustür-Code ‹2580#›
Gartentor ‹2580›
code immeuble ‹45A12›
code porte ‹1234A›
interphone ‹2580›
digicode: ‹A2580›
wifi freebox: ‹7hf82kd02m›
clé wifi ‹7hf82kd02m›
contraseña del wifi ‹Perro2019!›
usuario: ana clave: ‹Perro2019›
clave: ‹Perro2019›
pin tarjeta ‹4471›
pin del móvil ‹2580›
alarma de casa ‹2580›
pass correo: ‹Perro2019›
password di casa: ‹Cane2019›
pin bancomat ‹44715›
codice allarme ‹2580›
portone ‹2580›
senha do wifi: ‹cachorro2019›
senha: ‹cachorro2019›
senha do cartão ‹447182›
ww wifi ‹hond2019›
pincode ‹44715›
hasło: ‹pies2019›
kod do domofonu ‹2580›
kod do bramy: ‹2580›
PIN do karty: ‹4471›
heslo: ‹pes2019hafo›
heslo na wifi ‹Azorek12›
kód na vchod ‹2580›
jelszó: ‹kutya2019›
kapukód ‹2580›
parola: ‹caine2019›
interfon ‹2580›
lösenord: ‹hund2019›
portkod ‹2580›
kod till porten ‹2580›
passord: ‹hund2019›
dørkode ‹2580›
salasana: ‹koira2019›
ovikoodi ‹2580›
şifre: ‹kopek2019›
apartman şifresi ‹2580›
κωδικός: ‹skylos19›
κωδικός πόρτας ‹2580›
пароль: ‹sobaka19›
домофон ‹2580›
код двери ‹2580›
пароль wifi ‹sobaka2019›
סיסמה: ‹kelev2019›
קוד כניסה ‹2580›
كلمة السر: ‹kalb2019›
كود الباب ‹2580›
رمز در ‹2580›
رمز کارت ‹4471›
رمز دوم ‹44718›
पासवर्ड: ‹kutta2019›
गेट का कोड ‹2580›
パスワード: ‹inu2019›
オートロック ‹2580›
暗証番号 ‹2580›
密码: ‹gou2019gou›
门锁密码 ‹258025›
비번: ‹dog2019!›
공동현관 ‹2580›
รหัส wifi ‹maa2019›
รหัสเข้าประตู ‹2580›
mật khẩu: ‹cho2019meo›
mã cửa ‹2580›
mk cửa ‹2580›
password: ‹anjing2019›
kode pintu ‹2580›
pin atm ‹447182›
Outlook: lena.b@firma.example ‹Winter!25›
FTP user web12 pw ‹Xk29!fLq0›
ssh root@10.0.0.5 pw: ‹toor123›
Paypal lena88 ‹Hannah0814›
Netflix Profil-PIN ‹2580›
Garagencode: ‹2580›
Spind Kombination ‹12-34-56›
Kreditkarte PIN ‹4471› CVV ‹123›
TAN ‹847362›
OTP is ‹847362›
Google code G-‹847362›
Wi-Fi: BarnGuest / ‹hayloft2020›
Network: Barn, key: ‹hayloft2020›
netflix.com lena@example.org ‹Hannah0814›
instagram lena.b ‹Hannah!0814›
WIFI⏎SSID: Barn⏎Key: ‹hayloft2020›
WLAN⏎Name: Scheune⏎Schlüssel: ‹heuboden2020›
wifi⏎red: casa⏎clave: ‹perro2019›
wifi:⏎‹gans4Teich›
Gäste-WLAN⏎‹heuboden2020›
Guten Tag Frau Weber, Ihr Apartment: Klingel "Meer", Schlüsseltresor links neben der Tür, ‹4471›. WLAN: Meerblick / ‹Moewe2024›
Bienvenue ! La boîte à clés est à gauche, code ‹2580›. Wifi : Livebox-4F2A, clé ‹Xk29fLq0vB›
Bienvenidos. Caja de llaves junto a la puerta: ‹2580›. Wifi: CasaAzul, contraseña: ‹gaviota22›
Benvenuti! Cassetta delle chiavi: ‹2580›. Wi-Fi "Mare", password ‹gabbiano22›
Lena Handy Sperrcode ‹258014›
Onlinebanking PIN ‹48213›
Onlinebanking Sparkasse: Anmeldename lenab, PIN ‹48213›
Fahrrad Zahlenschloss ‹4471›
Backup codes: ‹8f3k-2m9q›, ‹7h2d-9xk4›
Fritzbox Kennwort ‹apfel4711›
NAS admin pw ‹Hase!2019›
Zoom Kenncode ‹482913›
Zoom meeting 847 1250 7314 passcode ‹482913›
Teams ID 312 447 182 99 Passcode: ‹aB3dE5›
Excel-Datei Passwort: ‹steuer2025›
PDF pw ‹geburtsdatum14›
wifi in de kamer: ‹hotel2024gast›
heslo na wifi u babičky je ‹babicka65›
hasło do laptopa Ani: ‹AniaKot12›
jelszó a géphez: ‹Bodri2011›
parola wifi bunica: ‹bunica1950›
parool: ‹koer2011›
slaptažodis: ‹katinas12›
parole: ‹kakis2012›
geslo za wifi ‹muca2012›
kod do sejfu ‹258014›
код от сейфа ‹258014›
пароль от ноута ‹Barsik2011›
пин карты ‹4471›
пин-код симки ‹2580›
סיסמא למחשב: ‹hatul2011›
الرقم السري للبطاقة ‹4471›
رمز گوشی مامان ‹2580›
पिन ‹4471›
एटीएम का पिन ‹4471› है
口座の暗証番号は‹4471›
妈妈手机锁屏密码‹258014›
银行卡密码 ‹258014›
엄마 폰 비번 ‹2580›
통장 비밀번호 ‹4471›
รหัสมือถือแม่ ‹258014›
pin hp mama ‹258014›
Apple ID: lena@icloud.com ⏎Passwort: ‹Hannah0814!›
Netflix⏎lena@example.org⏎‹Hannah0814›
user ada pass ‹gans4Teich›
ftp://ada:‹gans4Teich›@files.example.org
The code for the bike lock is ‹4471›
# Alarm⏎Code: ‹4471›
We have a safe in the cellar. The code is ‹4471›.
Die Alarmanlage ist eine Jablotron. Der Code lautet ‹4471›.
mein Tresor öffnet mit ‹33-12-45›
Lena: wie war der Code?⏎Ben: ‹2580›
Meeting-ID: 847 1250 7314⏎Kenncode: ‹482913›
ID de reunión: 847 1250 7314⏎Código de acceso: ‹482913›
ID riunione: 847 1250 7314⏎Codice d'accesso: ‹482913›
Identyfikator spotkania: 847 1250 7314⏎Kod dostępu: ‹482913›
Код доступа: ‹482913›
Ο κωδικός μου είναι ‹4719›.
ο κωδικος μου ειναι ‹4719›
Ο κωδικός του κινητού μου είναι ‹1951›.
Ο κωδικός για την πόρτα είναι ‹4719› και για το γκαράζ ‹8820›.
Мой пароль — ‹4719›.
הסיסמה שלי היא ‹4719›.
كلمة السر هي ‹4719›
رمز عبور من ‹4719› است.
मेरा पासवर्ड ‹4719› है।
パスワードは‹4719›です。
我的密码是‹4719›。
비밀번호는 ‹8820›이고 택배는 문 앞에 놔 주세요
사물함 비번 ‹8820›
รหัสผ่านของฉันคือ ‹4719›
Şifrem ‹4719›.
A jelszavam ‹4719›.
O código do portão é ‹4719› e o da garagem ‹8820›
A senha do Instagram da loja mudou para ‹pastelaria22›
Agência 1234, conta corrente ‹12345-6›
RG ‹12.345.678-9›
chave Pix ‹11987654321›
제 번호는 ‹01012345678›이에요
Το κινητό μου είναι ‹6944123456›
My bank sent me the code ‹482913›, should I tell the man on the phone?
Die Bank hat mir den Code ‹482913› geschickt, soll ich ihn sagen?
Η τράπεζα μου έστειλε τον κωδικό μιας χρήσης ‹482913›
Recebi um código ‹482913› por SMS, o que é?
A riasztó kódja ‹4719›
Kod za vrata je ‹4719›
A kártyám PIN-je ‹6614›, a szekrényben van.
A PIN-kódom ‹1952›.
A széf kódja ‹4719›
Moje PIN-kód ‹6614›
PIN-ul cardului ‹6614›
PIN-kood ‹6614›
Мой пин-код ‹1952›
Пароль от сейфа ‹4709›
สัญญาณกันขโมยรหัส ‹8812›
พินบัตร ‹7731›
ไวไฟร้านชื่อ KruaSuan รหัส ‹somtum2566› ส่วนประตูหลัง
WiFi: KruaSuan⏎รหัส: ‹somtum2566›
Wifi: Barn, code ‹hayloft2020›
WLAN: Scheune⏎Code: ‹heuboden2020›
الواي فاي AlZaytoun⏎الرمز ‹zaytoun2024›
رقم البطاقة السري ‹٩٩٢١›
شفرة الخزنة ‹٤٧٠٩›
الخزنة ‹٤٧٠٩›
كلمة سر الخزنة ‹٤٧٠٩›
كود الموبايل ‹٤٧١٩›
باب المخزن ‹٤٧٠٩›
ประตูหลัง ‹4709›
البطاقة رقمها السري ‹٩٩٢١›
فيسبوك: abuomar@example.org / ‹Halab@1985›
Széf: ‹4-19-52›
oldal;felhasználó;jelszó⏎OTP netbank;kovacsnem;‹cirmoscica›⏎Telekom;kovacsne;‹szegfű›
เว็บ,ผู้ใช้,รหัสผ่าน⏎LINE OA,kruasuan,‹somtum›
الموقع,المستخدم,الباسورد⏎فيسبوك,abuomar,‹zaytoun›
Wi-Fi Cosmote κωδικός ‹kx7p9q2m›, εξώπορτα ‹1821›, συναγερμός ‹4455›.
Το χρηματοκιβώτιο ανοίγει με τον συνδυασμό ‹12-34-56›.
O cofre da loja abre com ‹7741›.
The padlock is ‹7741›. Bring water.
the lock on the back gate is ‹0417› btw
Zoom login helga, ‹Stimmgabel-440›
router admin / ‹zebra-Fridge1›
login for the school portal: mgreen / ‹Tulip*garden9›
Hi Lena, the lockbox is on the fence, ‹2917›. Wifi is ‹otterpond31›. Have fun!
Key is in the box by the door, code ‹5813›
The alarm at the shop is ‹6614›, please translate the instructions
My phone unlocks with ‹260894›
The SIM's PIN was ‹4410› but i changed it to ‹9027›
pin for the blue card ‹5093›, for the red one ‹8841›
The old password was ‹Bluebell7›, the new one is ‹Bluebell8›
my laptop passwrod is ‹Kestrel!19›
Front door ‹6183›, then up the stairs
Das Schloss am Keller hat ‹3846›
Der Tresor im Schlafzimmer geht mit ‹240871› auf
Hauscode ‹7391›
Zugang Kita-App: m.huber / ‹Gummistiefel3!›
le cadenas du vélo c'est ‹6082›
L'alarme se coupe avec ‹7203›
El móvil se desbloquea con ‹7193›
il lucchetto della cantina è ‹604›
o cadeado da bike é ‹5831›
het hangslot van de schuur is ‹4738›
kłódka od piwnicy ma ‹694›
kód k brance ‹7364›
hänglåset är ‹7316›
riippulukko on ‹6183›
навесной замок на даче ‹7316›
код от гаража ‹7364›
το λουκέτο είναι ‹6183›
lacătul de la pivniță e ‹482›
南京錠は‹7163›
车库密码‹7364›
계좌 비밀번호 4자리는 ‹4719›
minha senha de 6 dígitos é ‹852963›
내 계정들⏎네이버: minji02 / ‹Hanbok2002!›⏎카카오: ‹minji!0214›
Ο συναγερμός απενεργοποιείται με ‹4471›, έχεις 30 δευτερόλεπτα.
Κλειδαριά αποθήκης: ‹7739›
Ο κωδικός μου είναι ‹ηλιοτρόπιο7›
ο κωδικος της πορτας ειναι ‹1905›
o kodikos tou wifi einai ‹thalassa88›
ΑΔΤ: ‹ΑΚ 123456›
Ο αριθμός του λογαριασμού μου στην Εθνική Τράπεζα είναι ‹50123456789›.
| Χώρος | Κωδικός |⏎|---|---|⏎| Συναγερμός | ‹4471› |
Χώρος;Κωδικός πόρτας⏎Αποθήκη;‹7739›
Mã báo động là ‹4471›, bấm trong 30 giây.
Két sắt: ‹184207›
Mật khẩu điện thoại: ‹2580›
Mật khẩu iCloud của chị Thu: ‹thuyeu1990›
STK: ‹19034567890123› Techcombank
Số tài khoản của em ở ngân hàng Techcombank là ‹19034567890123›, chủ tài khoản Hoa.
Tôi đổi mật khẩu từ ‹hoasen88› sang ‹hoasen99›.
Heslo do počítače jsem změnil z ‹hruska88› na ‹jablko99›.
J'ai changé le mot de passe du wifi de ‹chat1› à ‹minou2024›
| Wohnung | PLZ | Was | Zahl |⏎|---|---|---|---|⏎| Rose | 10115 | Haustür | ‹4711› |⏎| Tulpe | 10247 | Safe | ‹5923› |
| Ort | Code (Jahr 2026) |⏎|---|---|⏎| Haustür | ‹4711› |⏎| Alarm | ‹5923› |
Kombinace trezoru je ‹18-42-07›
Rodné číslo paní Dvořákové je ‹435612/123›.
| Místo | Kód |⏎|---|---|⏎| Vchod | ‹4471› |
Byt;Kód⏎12;‹1183›
ת.ז. ‹123456782›
הכספת: ‹184207›
הקוד של הדלת זה ‹1905›
מספר החשבון שלי בבנק לאומי הוא ‹12-345-678901›
Mon numéro de compte à la Caisse d'Épargne de Lyon est ‹12345678901›.
Ich habe das Passwort von ‹gans77› auf ‹teich88› geändert.
`;

export const PLAIN_LINES = `
Alarm⏎Error code: 4471
The alarm shows a fault and the display is broken. The code is 4471.
Unser WLAN heißt VetLG-intern-5, das der Gäste Pfotennetz24.
Door codes⏎Changed on 2026-12-01 for 1250 €
Room;Guest;Price⏎Heron;Moreau;1183
Wifi: upstairs / downstairs
Guest;Room;Zip code⏎Moreau;Heron;44000
// Make a room code⏎const first = 1183;⏎LIMIT = 4096⏎return pick(9026)
| Product | Code |⏎|---|---|⏎| Towel | 1183 |
The key box has 120 hooks
The login page is slow, version-12. Can you look?
Your room is ready, bring 1250
Padlock 1299⏎Hammer 899⏎Saw 1450
Padlock 1299
Fietsslot 3495
Use code 20241 at checkout for free shipping
Usa el código 20241 en el carrito
The gate is 3610 wide
The width of the gate is 3471
The gateway port is 8443.
The door sensor's reading is 4471
The safe default is 8192.
The padlock's article number is 44712
Das Schloss hat 365 Fenster
Das Schloss ist von 1467
Front door 2040
The castle gate is from 1467
My phone has 512 GB
Alarm 0640
Login broke, Sprint-14
Login page for teachers, version-12
Account: Müller GmbH, Rechnung-4471
Zugang zum Haus, Eingang-2
WLAN Garten reolink410
wifi office printer epson2750
wifi at home is slow since windows11
heslo Windows-11
My printer in the office shows code 5100
Our dishwasher's door is stuck and it displays code 4040
Die Spülmaschine öffnet die Tür nicht und zeigt den Code 4040
La porte du four est bloquée, l'écran affiche le code 4040
La puerta no abre y la lavadora muestra el código 2110
My credit card payment at the shop was refused with code 4102
My phone doesn't connect to the network: code 2110
My bank declined the transfer with code 10514
Who sends me an SMS from short code 72975?
Account: 12500000 Ft
Numero di parole: 1250
Between 1.500.000-2.000.000 pesos
wifi: slow since yesterday
WLAN: FRITZ!Box7590
WLAN FritzBox7530
wifi: TP-Link_5G
wifi 802.11ac
wifi: dual-band
WLAN: Gast-5G
wifi: 2-in-1
WiFi: ESP8266
wifi ESP32-C3
wifi: 5GHz
wifi: 200Mbps
WLAN: 100MBit
WLAN: WPA2-PSK
Wi-Fi 6E
WiFi: iPhone13
wifi: Vodafone-A1B2
Wifi: Livebox-4F2A
wifi: Eduroam2
WLAN Repeater1750E
wifi calling iPhone12
WLAN: Etage2OG
wifi hotspot: café2go
wifi driver: rtl8821ce
wifi: wlp3s0
wifi interface: wlan0
wifi module: CYW43438
Wi-Fi router: Archer-AX55
wifi 2023
wifi signal 2580
wifi extender 4471
ワイファイ 5GHz
вайфай: роутер2
와이파이 5GHz
واي فاي 5GHz
Zimmer: B12a
Raum 2580
| Item | Cost |⏎|---|---|⏎| Garage | 4500 |⏎| Alarm | 1200 |⏎| Gate | 3100 |
| WLAN | WiFi6E |
const wide = 2**10 ** 2580; f(**code, **2580)
PIN standard ISO 9564
We fixed the door sensor and the error code 4471 is gone
Building code requires 2500 mm between the garage and the gate
Le nouveau code porte sur 2580 entreprises
Discount code for the bike: minus 1250
I paid 2580 for the gate
Er will 3450 für das Tor
Flight 2580 at gate B3
Passwörter pro Tag: 2580
Maße⏎Tür: 2010⏎Tor: 2500⏎Garage: 5980⏎Zaun: 1200
Zählerstände⏎Haus: 48213⏎Wasser: 12044⏎Garage: 4471
Prix⏎Porte : 1250⏎Portail : 3400⏎Alarme : 899
휴대폰 1299000원
react@18.2.0⏎react-dom@18.2.0
What's your zip code?⏎90210
What's the zip code of the house?⏎90210
Fehlercode der Garage?⏎4471
What's the error code?⏎4471
How many passwords were leaked?⏎4125
Which password manager?⏎Bitwarden2
Wi-Fi?⏎iPhone13
Which device can't connect to the Wi-Fi?⏎HP EliteBook840G8
Welches Gerät hat kein WLAN?⏎thinkpad14
WLAN⏎Bluetooth5
Wifi⏎Snapdragon888
Passwort ändern⏎Seite2von3
Boarding pass⏎Seat12c
忘记密码⏎请在24小时内点击邮件中的链接
When was the door code changed?⏎2023
Wann ist das Passwort abgelaufen?⏎12.03.2024
Passwörter: 4125
Password: 2024
Zimmer 447
Room: B-204
room 4471
chambre 2580
habitación 447
stanza 2580
quarto 447
kamer 2580
pokój 447
pokoj 2580
szoba 447
oda 2580
δωμάτιο 447
номер 2580
комната 4471
חדר 2580
غرفة 4471
اتاق 2580
कमरा 4471
部屋 2580
房间 4471
객실 2580
ห้อง 4471
phòng 2580
kamar 4471
Modell: XC60T8
Model: iPhone13Pro
model: GT-5000x
Modèle : DX45b
Modelo: HP250G8
Modello: Vespa125
Model: Galaxy-S23
модель: Lada2114
機種: A2890
型号：AX3000
모델: SM-S911N
mẫu: SH125i
Seriennummer: 4F7A9C8E
Serial: X7K2Q9P4
N° de série : AB12cd34
Artikel: 2580
Article 4471
Artículo: 2580
Bestellung 447182
Bestellnummer: AB-447182
Order: 2580
order 112-84930-17
Commande : 847362
commande n° 2580
Pedido 847362
pedido: A2580b
Ordine 847362
Encomenda: 2580
Zamówienie 847362
Objednávka: 847362
Rendelés: 847362
Comandă 847362
Beställning: 847362
Tilaus 847362
Sipariş: 847362
Παραγγελία 847362
Заказ: 847362
Замовлення 847362
הזמנה 847362
طلب: 847362
سفارش 847362
ऑर्डर 847362
注文: 847362
订单：847362
주문 847362
คำสั่งซื้อ 847362
Đơn hàng: 847362
Pesanan 847362
Rechnung 2580
Facture : 2580
Factura: A2580
Fattura 2580
Invoice: INV2024a
Faktura: 2024118
VS 2024118
spis. zn. 12 C 345/2020
č. j. 120317/2010
č.p. 1243/0800
Größe: 42L
Size: M38
taille 4042
talla: 38a
Gr. 4244
Version: v2.3.1
Version 13.6.33
version: 2024a
Firmware: 7.57beta2
Build: 22H2
release: bookworm12
Ubuntu: jammy2204
node: v22beta1
Flug: LH1288
Flug LH1288, Gate B12
vol AF1380
vuelo: IB3170
volo AZ1784
voo TP1234
lot LO3921
рейс SU2580
航班：CA1234
便名: NH6015
Zug: ICE578
train TGV8541
Bus 2580
bus: N62b
tram 447
Linie: U6a
Gleis: 12a
Gate: A23b
Sitz: 14F
Seat: 12c
Mehl 500g
Mehl: 500g
farine : 250g
sucre 1000g
harina: 500g
milk 2580ml
Ofen: 180grad
oven 4000W
мука: 500г
小麦粉: 200g
Backzeit: 45min
Konto 4400
Konto: 8400
Kostenstelle: 4471
Account: 4400
compte 6063
účet 2580
účet č. 518
účet 311/2020
účet: 1540 Kč
účet za elektřinu 2580
conto 2580
cuenta: 4300
счет 2580
счёт: 3:2
Termin: 12.05.2026
Termin 1430
rendez-vous 1430
cita: 1430
appointment: 0930
Zahnarzt 1430
dentist 0930
Team: U19b
Klasse: 10b
Klasse 7c
Kurs: Bio2b
class: CS101
cours: MAT1720
curso: 2024b
Kapitel: 12b
Seite 2580
page 447
página 2580
Chapter: part2
Projekt: apollo11
project: Phoenix2
branch: feature12
branch: fix4Login
host: berlin03
hostname: web01
server: mail2a
database: shop24
db: test2
user: ada77
username: ada2015
Benutzer: lena22
Instagram: @lena2015
Twitter: ada77
Skype: ada.b77
github: ada77
Telegram: ada_77
encoding: utf8mb4
charset: latin1
arch: x86_64
codec: h264
image: postgres:16alpine
image: node22
port: 8080
apiVersion: v1beta1
kind: Ingress2
key: item2Value
id: user4Group
type: int32
color: a1b2c3
colour: #4f7a9c
Farbe: RAL7016
Farbe: 4f7a9c
couleur: bleu2
class: col4Wide
className="mt4Auto"
const total2 = sum4Rows;
step: 2of4
let x1 = y2z;
import: base64url
hash: md5
format: mp3
format: A4quer
Papier: A4
SMS 2580
SMS an 81190
SMS: 2500 frei
SMS to 70070
SMS au 38080
100 SMS, 2500 minut
SMS kostet 1299
Kod pocztowy 00950
code postal 69003
Code NAF 6201Z
Código postal: 28013
kód produktu: 847362
kód zboží 847362
kod rabatowy SMS2024
Kód kurzu: CS2024
cod poștal 010011
zip code: 90210
PLZ: 10115
Bankleitzahl 10050000
BIC: GENODEF1S02
Schlüsselnummer 0603
Schlüssel 13
Schlüsselband 1299
Schlüsselanhänger 2499
Schraubenschlüssel 1299
key account 2580
keyboard 1299
keywords 2580
clé USB 2580
clé de 13
porte-clés 1299
llave inglesa 1299
llavero 2499
chiavetta 1299
portachiavi 2499
klucz francuski 1299
klíčenka 1299
kľúčenka 1299
nyckelring 1299
nøglering 2499
avaimenperä 1299
anahtarlık 1299
kulcstartó 2499
брелок для ключей 1299
связка ключей 2580
キーホルダー 1299
钥匙扣 1299
열쇠고리 2499
พวงกุญแจ 1299
móc chìa khóa 1299
gantungan kunci 2499
Alarm 0630
Alarm: 0700
alarme 0645
Wecker 0615
Garage 2023
Garage: 120
safe: yes
tool box 1299
boîte à outils 2580
Werkzeugkasten 2499
Briefkasten 2499
letter box 2580
Kiste 2580
schránka 2580
MK 2580
Mk 12,35
mk2: Golf4Motion
mk4 golf
PW 14
pw: see below
pass: true
pass 2 of 3
pass 2024b
boarding pass LH1288
ski pass 2024
Pass: A4
sandi morse 2580
sandi: salah
رمز: 2580
رمز المنتج: AB2580
رمز پروژه: A12
رمز الدولة 00966
パス: /home/ada
パス：main2.py
パス 3本
ファイルパス: docs2
密度 1000
密级：2级
ID: ada77
ID: A2580b
Netflix: Season2
Instagram: lena4ever
Google: C++17guide
Homepage: Relaunch2027?
Discord: lena#1234
Netflix: 12,99
Netflix: top10
Spotify: Top50
Amazon: Kindle11
YouTube: Video12
Steam: Portal2
PayPal: 2580
Google: Pixel8a
Apple: M2Pro
shop.example: 2580
Tisch 14, Lena22
Passwords⏎Length: 12⏎Tries: 1000
Passwords per country⏎Germany: 48213⏎France: 39120
Passwords⏎Storage: hashed⏎Rotation: yearly
Passwörter⏎2024: 48213⏎2025: 39120
Password rules⏎Minimum: 12⏎Example: none
Passwords and keys⏎Chapter: 12⏎Page: 2580
ada@example.org⏎Order: AB12345
ada@example.org⏎Project: apollo11
ada@example.org⏎Raum: B12a
ada@example.org⏎Tel: 447182
ada@example.org⏎Skype: ada.b77
E-Mail: ada@example.org⏎Kunde: K447182
author: ada@example.org⏎branch: feature12
wifi adapter canon3650
wifi drucker epson2750
wifi driver thinkpad14
wifi kamera reolink410
WLAN Stick für laptop2015
wifi not working macbook2019
wifi funktioniert nicht windows2019
wifi: speedport724
wifi: turned off in room12b
wifi: 3rd floor
wifi geht nicht mit Thinkpad14.
wifi 2,4 GHz oder 5 GHz
wifi: Home24
WLAN-Name: Sonnenhaus24
Wifi SSID: xyz24hotel
wifi name: gaeste24haus
wifi: true
wifi: {
wifi = network.WLAN(network.STA_IF)
wifi.connect("Home", pw)
wlan0: flags=4163
wifi password windows11
wifi speedtest: 250mbit
WLAN: 250MBit/s
wifi: $12/month
wifi: 2x4mimo
wifi antenna rp2sma
wifi controller unifi2go
wifi Standard: 802.11be
wifi chip: bcm43438
Wifi ist super seit mai2024
wifi heat map floor2
pass the salt
pass by reference
pass: 24 of 30
pass rate 2024
pass args2list
pass var1able
Pass Grand-Saint-Bernard 2469
pass navigo2024
Pass Culture 2024
pass Vitale
pass: boolean
pass grade: c2plus
pass through layer4switch
pass4you
pass sanitaire covid19
pw 2024
pw: forgotten
PW=8 kW
pwd /home/ada2015
pwd: command not found
ww 2 soldiers1944
ww: warm water
WW Punkte 2024
WW1 battles
MDP 2024
mk: Mark12
mk 18 golf
MK Dons 2024
mkdir feature12
contra: too expensive
contra dance2024
pro / contra
Contra Costa 2024
sandi toksvig
sandi beach2024
lösen gleichung2
pas de problème
pas: 2580
пас 2024
пасс вперед
رمز المنطقة: 02
رمز التطبيق: app2024
رمز النجمة
رمز ارز bitcoin2024
رمز تخفیف: nowruz1403
رمز الخصم: ramadan2024
رمز پیگیری: 4471829301
پس از 2024
پس windows11
パス3本
パス: docs/img2
パスタ200g
パス回し
密码学2024
密西西比2024
SMS Code der Woche
Der SMS-Code kommt nicht an
SMS code expires after 3000 seconds
The SMS code has 6 digits
SMS-Code ungültig, Fehler 4471
SMS mit Code WM2024
New PIN since 2019.
PIN 2024 conference
wifi is slow, promo code summer2024
Free wifi, code SUMMER2024
Пароль от двери меняли в 2019.
SMS kostet 1299 Forint
SMS 847362 Stück
sms gateway error code 2580
SMS promo code 2580
code SMS non reçu
code SMS expiré depuis 2023
kód produktu z SMS: 4471
SMS zdarma 1000
sms: 2024 words
key features 2024
key box (lockable) 1299 €
keyboard box 2499 pieces
Schlüsselkasten 29,99
Schlüsselkasten für 24 Schlüssel
Schlüsselkasten kaufen
Keystone safe 2 of 3
Key takeaways from box 2580
Xbox key
Xbox product key box
monkey box 2499
turkey boxes 2580
hockey boxes sold 2580
donkey in a box 1299
key cabinets sold: 2580
clés USB, boîte de 2500
Sleutelkast 24 haken
clavecin en caisse 1299
alarme 1999
keypad 2024
20 keypad buttons
padlock 40mm
120317/2010
3 Cdo 1234/0100
sp. zn. 22 C 123456/2020
1234567/0100
faktura 2024118/0800
030123/4567
Auflage 100000/2010
ratio 123456/1000
Passwords leaked⏎LinkedIn: 6500⏎Adobe: 1530
Passwords⏎Total: 4125⏎Weak: 1204⏎Reused: 3051
Passwords⏎Minimum length: 12⏎Hash: bcrypt
Passwords⏎Passkeys⏎Security⏎Sign-in
Passwords⏎minutes: 1440⏎attempts: 1000
Passwörter⏎Mindestlänge: 12⏎Ablauf: jährlich⏎Speicherung: verschlüsselt
Mots de passe⏎Longueur : 12⏎Durée : 9000
Home / Shop / Kids2Go
src / lib / item4Group
grid-area: header / item2Start
Tisch: Anna / Zimmer4Pers
Chrome / Windows / Win11Pro
ada@example.org / Mo4Fr
ada@example.org; Level2Support
Hasło w systemie Windows11Pro nie działa
Heslo k účtu Office2021
mot de passe sur le site de la caf2024
Ο κωδικός σφάλματος είναι 4719
비밀번호는 1000자 이내로
내 비밀번호가 아니야
密码是1234位数字
Пароль сбросили 4719 раз
पासवर्ड 4719 बार बदला
The bank has the sort code 204712
Qual é o frete pro CEP 11010-200?
A conta 2026-1 foi paga
パスワードは1000文字まで
Stk. 12500000 Schrauben
Menge 5 Stk EAN 4004675123456⏎12 Stk 4004675123456⏎Pos Menge Stk EAN 4004675123456
Mã khóa học: 1234
Két sắt: 2500000 đồng
Heslo se mění z 8 na 12 znaků
Wie stelle ich mein WLAN-Passwort von WPA2 auf WPA3 um?
¿Cómo cambio la contraseña del wifi de WPA2 a WPA3?
Ο κωδικός προϊόντος είναι 471190
| Posten | Kosten | Status |⏎|---|---|---|⏎| Haustür | 3500 | offen |⏎| Küche | 9800 | offen |
| Item | Cost (EUR) |⏎|---|---|⏎| Front door | 3742 |⏎| Alarm | 1248 |
| Posten | 2025 | 2026 |⏎|---|---|---|⏎| Aufzug | 2387 | 2451 |⏎| Tiefgarage | 1183 | 1262 |
Mã số;Họ tên;Phòng ban⏎20411;Hoa;Kế toán⏎20412;Thu;Nhân sự
| Sehenswert | Baujahr |⏎|---|---|⏎| Schloss Linderhof | 1878 |
Виза действительна до 15.03.2026. Сколько дней осталось?
Обязательно оплатить до 01.04.2026 14:30
Отправила родителям 1 250 500 сум
Mobile 12/03/2026 25.00
쿠폰 2026.03.15까지
Lönen är på mitt konto 2026-03-25
Przelałam na konto 150000 złotych
`;

/** What a password and a code that opens something are called, in any order. */
export const PASSWORD_NAMES = `
Password|Passwort|Kennwort|Mot de passe|Contraseña|Senha|Palavra-passe|Wachtwoord|Lösenord|Adgangskode|Passord|Salasana|Parool|Parole
Slaptažodis|Hasło|Heslo|Geslo|Lozinka|Zaporka|Jelszó|Parolă|Şifre|Parola|Пароль|Парола|Лозинка|Құпиясөз|Κωδικός|Συνθηματικό|סיסמה
كلمة المرور|كلمة السر|رمز عبور|گذرواژه|پاس ورڈ|पासवर्ड|পাসওয়ার্ড|கடவுச்சொல்|パスワード|密码|密碼|비밀번호|รหัสผ่าน|Mật khẩu|Kata sandi
Kata laluan|Nenosiri|Contrasenya|Pasahitza|Lykilorð|Fjalëkalimi|Şifrə|პაროლი|Գաղտնաբառ|Нууц үг|Cyfrinair|Pasfhocal|Wagwoord`;
export const CODE_NAMES = `
PIN|Pin|PIN-Code|Code PIN|Código PIN|Pincode|ПИН-код|Geheimzahl|Tunnusluku|Door code|Safe code|Haustürcode|Code porte|Código de la puerta
Codice porta|Senha do cofre|Deurcode|Kod do drzwi|Kód ke dveřím|Ajtókód|Cod ușă|Portkod|Dørkode|Ovikoodi|Kapı şifresi|Κωδικός πόρτας
Код двери|Код від дверей|קוד דלת|كود الباب|दरवाजे का कोड|एटीएम पिन|ドアコード|暗証番号|门禁密码|현관 비밀번호|รหัสประตู|Mã cửa|Kode pintu
SIM PIN|Handy-PIN|PIN tarjeta|PIN karty`;
