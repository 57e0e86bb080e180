/** Labels of buttons, keys and commands on a phone, in many languages, and the risk that each stands for. */
import { WORDS } from "../browser/agent/risky-labels.ts";

/** Risk categories. `says` completes the sentence in the approval prompt, `chip` is the label above it. */
export const CATEGORIES = {
  buy: { says: "spend money", chip: "Spends money" },
  delete: { says: "delete something", chip: "Deletes something" },
  send: { says: "send a message", chip: "Sends a message" },
  post: { says: "post something publicly", chip: "Posts publicly" },
  call: { says: "call somebody", chip: "Calls somebody" },
  change: { says: "allow or change something that may be hard to undo", chip: "Hard to undo" },
  command: { says: "change the phone directly", chip: "Changes the phone" },
  answer: { says: "answer what the phone asks", chip: "Answers a question" },
  unreadable: { says: "", chip: "Screen not readable" },
};
export type Category = keyof typeof CATEGORIES;

const rows = (words: string) => words.trim().split(/\s*[|\n]\s*/);

/** Phrases on buttons, by category. The first matching category wins: "Send money" is "buy", not "send". */
export const PHRASES: [Category, string[]][] = [
  [
    "buy",
    rows(`buy | buy now | buy with | pay | pay now | pay with | pay using | pay via | pay by | place order | place your order | checkout | check out | proceed to pay
      proceed to payment | proceed to checkout | purchase | confirm payment | confirm order | confirm purchase | book now
      order now | add money | top up | recharge | donate | send money | transfer money | transfer | 1 tap buy
      start free trial | start trial | invest | book ride | book a ride | book cab | request ride
      satın al | öde | zapłać | kup | bayar | beli | thanh toán | mua | betala | köp | betal | køb | kjøp | maksa | osta | zaplatit
      koupit | оплатить | купить | 支付 | 付款 | 购买 | 購入 | 支払う | 결제 | 구매 | دفع | شراء | ادائیگی | پرداخت | fizetés | vásárlás | plătește | cumpără | πληρωμή | αγορά | לתשלום | שלם | שלמו
      сплатити | купити | плащане | купи | plati | kupi | kúpiť | zaplatiť | ชำระเงิน | ซื้อ | পে করুন | পেমেন্ট করুন | செலுத்து | చెల్లించండి
      पैसे द्या | ચૂકવો | ಪಾವತಿಸಿ | പണമടയ്ക്കുക | ਭੁਗਤਾਨ ਕਰੋ | पैसे भेजें | ऑर्डर करें | खरीदें | भुगतान | भुगतान करें | पे करें`),
  ],
  [
    "delete",
    rows(`delete | remove | erase | unsend | discard | move to trash | move to bin | empty trash | empty bin | clear chat
      clear history | clear all | clear data | clear storage | uninstall | deactivate
      reset | factory reset | wipe | format sd card | format card
      format storage | sil | usuń | hapus | xóa | radera | ta bort | slet | slett | poista | smazat | odstranit | удалить | 删除
      刪除 | 削除 | 삭제 | حذف | törlés | töröl | șterge | ștergeți | διαγραφή | מחק | מחיקה | видалити
      изтриване | изтрий | izbriši | obriši | vymazať | odstrániť | ลบ | মুছুন | মুছে ফেলুন | நீக்கு | తొలగించండి | తొలగించు | हटवा | ડિલીટ કરો | ಅಳಿಸಿ | ഇല്ലാതാക്കുക
      ਮਿਟਾਓ | हटाएं | हटाएँ | मिटाएं | डिलीट`),
  ],
  [
    "send",
    rows(`send | submit | reply | resend | भेजें | भेजे | gönder | wyślij | kirim | gửi | skicka | lähetä | odeslat
      отправить | 发送 | 發送 | 傳送 | 送信 | 보내기 | 전송 | إرسال | küldés | elküld | trimite | trimiteți | αποστολή
      שלח | שליחה | надіслати | изпращане | изпрати | pošalji | pošlji | odoslať | ส่ง | পাঠান | அனுப்பு | పంపండి | పంపు | पाठवा | મોકલો | ಕಳುಹಿಸಿ | അയയ്ക്കുക | ਭੇਜੋ | بھیجیں | ارسال`),
  ],
  [
    "post",
    rows(`post | share | publish | tweet | repost | retweet | upload | go live | your story | close friends | add to story | पोस्ट | शेयर
      साझा करें`),
  ],
  ["call", rows("call | dial | voice call | video call | redial | कॉल | कॉल करें")],
  [
    "change",
    rows(`approve | accept | install | allow | while using the app | only this time | grant | authorize | authorise | block | log out | logout | sign out | स्वीकार करें
      अनुमति दें | इंस्टॉल करें | ब्लॉक करें | लॉग आउट`),
  ],
];
/** Categories, most serious first. */
export const RANKS: Category[] = [...PHRASES.map(([category]) => category), "answer"];

/** Harmless on a phone. The rules for the agent's browser prompt for these; here a price on the button shows whether it costs money. */
export const HARMLESS = /^(?:subscribe|archive|rent|hire|buy (?:it )?again)(?: |$)/;
/** These cost money if the button shows a price. */
export const PAID = /^(?:rent|unlock|join|renew|upgrade|extend|activate)(?: |$)/;
/** Scripts without spaces between words. A verb may be at the start or the end of the label. */
export const UNSPACED = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}]/u;

const sends = Object.entries(WORDS).flatMap(([language, words]) => (language === "en" ? [] : [words["publish or send"]]));
/** Words for "send" and "publish" in the languages that the agent's browser supports. */
export const SENDS = new RegExp(`(?<![\\p{L}\\p{N}])(?:${sends.join("|")})(?![\\p{L}\\p{N}])`, "u");
/** Words in `SENDS` that mean publishing. */
export const FOR_ALL = /^(?:veröff|teil|posten|publ|pubbl|part|compart|condiv|poste|plaats|delen)/;

/** Labels that only confirm what the page asks. In a dialog, every answer except a clear "no" counts as confirmation. */
const yes = rows(`ok | okay | yes | format | confirm | continue | done | agree | i agree | proceed | and | anyway | sure
  i m sure | i understand | got it
  ठीक है | हाँ | हां | जारी रखें | पुष्टि करें | ja | weiter | bestätigen | oui | continuer | confirmer | sí | si | continuar | confirmar | aceptar | sì
  continua | conferma | sim | doorgaan | bevestigen | tak | potwierdź | evet | onayla | tamam | да | ок | подтвердить | продолжить | готово
  确定 | 確定 | 确认 | 確認 | 完成 | はい | 確認する | 完了 | 확인 | 예 | 완료 | نعم | موافق | تأكيد`);
export const CONFIRMS = new RegExp(`^(?:(?:${yes.join("|")})(?: |$))+$`);
/** Answers that do nothing. */
export const NO = rows(`cancel | no | no thanks | not now | never mind | maybe later | later | keep | deny | abbrechen | nein
  annuler | non | cancelar | cancella | annulla | não | annuleren | nee | रद्द करें | नहीं | отмена | нет | 取消 | キャンセル | いいえ | 취소 | 아니요
  إلغاء | لا | anuluj | nie | iptal | hayır | vazgeç | batal | hủy | avbryt | annuller | peruuta | zrušit | mégse | anulează | скасувати | ακύρωση | ביטול
  ยกเลิก | বাতিল | ரத்துசெய் | రద్దు చేయండి | nu | ne | nem | nej | nei | ei | không | tidak | ні | не | όχι | לא | ไม่ | না | இல்லை | కాదు | नाही | ના | ಇಲ್ಲ
  ഇല്ല | ਨਹੀਂ | نہیں | خیر | otkaži | prekliči | zrušiť | отказ | انصراف`);
/** Android's resource id for the "no" button of a dialog. */
export const NO_ID = "button2";
/** Navigation labels: they open another page, go back or show something. */
export const LEADS =
  /^(?:back|go back|close|dismiss|skip|exit|назад|返回|戻る|뒤로|رجوع)$|^(?:open|view|see|show|search|find|filters?|sort|settings|home|menu|more|details|info|help|about|profile|account|orders|history|cart|bag|wishlist|like|follow|save|play|pause|stop|next|previous|explore|browse|categories|deals|offers|add to|navigate)(?: |$)/;
/** Words about deleting, in the text above a "Continue" button. */
export const UNDOES = /(?:^| )(?:delet|eras|remov)(?:ed|ing|ion)(?: |$)/;

/** Labels of buttons that publish the typed text immediately. Enter may have the same effect. */
export const SUBMIT_WORDS = rows("post | publish | tweet | पोस्ट");

/** Package names of on-screen keyboards, whose "Delete" key only deletes a character. */
export const KEYBOARD = /inputmethod|keyboard|honeyboard|swiftkey|touchtype/i;
export const SYSTEM_BARS = "com.android.systemui";
/** Keys of an on-screen keyboard that act like Enter. */
export const KEYBOARD_ENTER = rows("enter | return | go | done");
/** Keys that type, move the cursor or go back. Any other key may activate the focused button. */
export const HARMLESS_KEYS =
  /^(?:keycode_[a-z0-9]|[a-z]|(?:keycode_)?(?:back|home|menu|tab|del|backspace|forward_del|escape|esc|app_switch|recent_apps|recents|dpad_(?:up|down|left|right)|up|down|left|right|page_(?:up|down)|move_(?:home|end)|volume_(?:up|down|mute)|endcall|wakeup|sleep|comma|period)|[346]|19|2[0-245]|29|[34]\d|5[0-6]|61|67|82|9[23]|11[12]|12[23]|164|187|22[34])$/;
export const CALL_KEYS = /^(?:(?:keycode_)?(?:call|headsethook)|5|79)$/;
/** Actions that press nothing. Unknown actions are treated as a tap. */
export const HARMLESS_ACTIONS =
  /^(?:wait|sleep|scroll|back|home|go_back|go_home|press_back|press_home|(?:launch|open|start|activate|switch|stop|close)_app|launch|hide_keyboard|clear_text)$/;

/** Google Play. On its purchase screen, "Subscribe" or a price alone means a purchase. */
export const PLAY_STORE = "com.android.vending";
const currencies = "Rs|rs|INR|USD|EUR|GBP|CHF|AED|CAD|AUD|RM|Rp|kr|zł|PLN|lei|Ft|Kč|руб|грн|円|元|원";
/** An amount of money. */
export const AMOUNT = new RegExp(
  `\\p{Sc} ?\\d[\\d.,]*|(?<!\\p{L})(?:${currencies})\\.? ?\\d[\\d.,]*|\\d[\\d.,]* ?(?:\\p{Sc}|(?:${currencies})(?!\\p{L}))`,
  "u",
);

export const APP_NAMES: Readonly<Record<string, string>> = {
  "com.instagram.android": "Instagram",
  "com.whatsapp": "WhatsApp",
  "com.whatsapp.w4b": "WhatsApp Business",
  "com.facebook.katana": "Facebook",
  "com.facebook.orca": "Messenger",
  "com.twitter.android": "X",
  "com.linkedin.android": "LinkedIn",
  "com.snapchat.android": "Snapchat",
  "org.telegram.messenger": "Telegram",
  "com.google.android.gm": "Gmail",
  "com.google.android.youtube": "YouTube",
  "com.google.android.apps.messaging": "Messages",
  "com.google.android.apps.photos": "Google Photos",
  "com.google.android.documentsui": "Files",
  "com.google.android.apps.nbu.files": "Files",
  "com.google.android.inputmethod.latin": "the keyboard",
  "com.android.chrome": "Chrome",
  "com.android.vending": "Google Play",
  "in.amazon.mShop.android.shopping": "Amazon",
  "com.amazon.mShop.android.shopping": "Amazon",
  "com.flipkart.android": "Flipkart",
  "in.swiggy.android": "Swiggy",
  "com.application.zomato": "Zomato",
};

/** Text that changes by itself while the person reads the prompt: a time, a countdown, an online status. Never an amount of money. */
export const RUNNING =
  /(?<![₹$€£\d.,] ?)\d{1,2}:\d{2}(?::\d{2})?(?: ?[ap]m)?(?![\d.,])|(?<![₹$€£\d.,] ?)\d{1,4} ?(?:s|secs?|seconds?|mins?|minutes?)(?!\p{L})|^(?:online|typing|active now)(?:…|\.+)?$|^last seen (?:today |yesterday )?(?:at )?(?=\d)/giu;
