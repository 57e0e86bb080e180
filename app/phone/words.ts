/** What buttons, keys and commands of a phone say, and what that means. */
import { WORDS } from "../browser/agent/risk-words.ts";

/** What the person is asked about: `says` ends the question's sentence, `chip` stands above it. */
export const CATEGORIES = {
  buy: { says: "spend money", chip: "Spends money" },
  delete: { says: "delete something", chip: "Deletes something" },
  send: { says: "send a message", chip: "Sends a message" },
  post: { says: "post something publicly", chip: "Posts publicly" },
  command: { says: "change the phone directly", chip: "Changes the phone" },
  unreadable: { says: "", chip: "Screen not readable" },
};
export type Category = keyof typeof CATEGORIES;

const rows = (words: string) => words.trim().split(/\s*[|\n]\s*/);

/** The first category that fits wins: "Send money" pays. */
export const PHRASES: [Category, string[]][] = [
  [
    "buy",
    rows(`buy | buy now | pay | pay now | place order | place your order | checkout | check out | proceed to pay
      proceed to payment | proceed to checkout | purchase | confirm payment | confirm order | confirm purchase | book now
      order now | add money | top up | recharge | donate | send money | transfer money | transfer | 1 tap buy
      start free trial | start trial | खरीदें | भुगतान | भुगतान करें | पे करें`),
  ],
  [
    "delete",
    rows(`delete | remove | erase | unsend | discard | move to trash | move to bin | empty trash | empty bin | clear chat
      clear history | clear all | clear data | clear storage | uninstall | deactivate | हटाएं | हटाएँ | मिटाएं | डिलीट`),
  ],
  ["send", rows("send | submit | reply | resend | भेजें | भेजे")],
  [
    "post",
    rows(`post | share | publish | tweet | repost | retweet | upload | go live | your story | add to story | पोस्ट | शेयर
      साझा करें`),
  ],
];

/** On a page the agent's browser asks about these, since some cost money there. */
export const HARMLESS = /^(?:subscribe|archive)(?: |$)/;

const sends = Object.entries(WORDS).flatMap(([language, words]) => (language === "en" ? [] : [words["publish or send"]]));
/** What sends in the other languages that the browser knows. */
export const SENDS = new RegExp(`(?<![\\p{L}\\p{N}])(?:${sends.join("|")})(?![\\p{L}\\p{N}])`, "u");
/** What of it everybody will see. */
export const FOR_ALL = /^(?:veröff|teil|posten|publ|pubbl|part|compart|condiv|poste|plaats|delen)/;

/** Buttons that only say yes to whatever the dialog around them asks. */
export const CONFIRMATIONS = rows("ok | okay | yes | confirm | continue | done | agree | i agree | proceed");
/** What publishes at once what was just typed, also by Enter. */
export const SUBMIT_WORDS = rows("post | publish | tweet | पोस्ट");

/** Packages of on-screen keyboards, where "Delete" takes back a letter. */
export const KEYBOARD = /inputmethod|keyboard|honeyboard|swiftkey|touchtype/i;
/** An on-screen keyboard's keys that do what Enter does. */
export const KEYBOARD_ENTER = rows("enter | return | go | done");
/** Keys that press or submit what has the focus. The guard reports these and no others. */
export const ENTER_KEYS = /^(?:keycode_)?(?:enter|numpad_enter|dpad_center|space|button_a|button_select|66|160|23|62|96|109)$/;

/** Its purchase sheet says "Subscribe", or shows a price alone. */
export const PLAY_STORE = "com.android.vending";
export const PRICE = /[₹$€£] ?\d|(?:^| )(?:rs|inr|usd) ?\d/;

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
