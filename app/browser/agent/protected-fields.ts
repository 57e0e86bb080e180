/** Fields that are the person's alone: the agent neither types into them nor learns what they hold. */
import { HIDDEN } from "../../common/secret-masks.ts";

export type FieldInfo = {
  type: string;
  autocomplete: string;
  name: string;
  id: string;
  label: string;
  /** One of several boxes beside each other for one sign each, as codes are often asked for. */
  inCodeRow: boolean;
};

const SENTENCE =
  "That is a password, one-time code or card field. Velmo never types into those: ask the user to fill it in themselves in the panel, then carry on.";
const AUTOCOMPLETE = /^(?:current-password|new-password|one-time-code|cc-[a-z-]+)$/i;

/** Whole words, in the languages that most sites are written in. Spaces stand for any gap, or none. */
const WORDS = `
  secret|password|passwords|passwd|passcode|passphrase|pwd|pin|otp|totp|mfa|2fa|cvv|cvv2|cvc|cvc2|csc|ccnum|ccv|iban|pin code|pin number
  one time( pass| security| verification)?( code| password| pin)|(verification|security|authentication|login|sms|access) code
  (credit|debit|payment) card|card (number|no|num|nr)|cc (number|no|num|nr|csc|exp|expiry)
  (digit|ziffer|chiffre|dígito|cifra|cijfer) [1-9]
  passwort|kennwort|einmal (code|passwort|kennwort)|geheim (zahl|nummer|code|wort)
  (sicherheits|bestätigungs|prüf|karten prüf|karten pruef|verifizierungs|freigabe) (code|nummer|ziffer|zahl)
  mtan|(push|photo|sms) tan|tan nummer|(kredit )?karten? (nummer|nr)|kreditkarte
  mot de passe|mdp|code (de )?(sécurité|securite|vérification|verification|confirmation)|numéro de (la )?carte|numero de carte|carte (bancaire|de crédit)
  contraseña|contrasena|clave|código (de )?(seguridad|verificación)|codigo (de )?(seguridad|verificacion)|número de (la )?tarjeta|numero de tarjeta|tarjeta de (crédito|débito)
  codice (di )?(sicurezza|verifica)|numero (della )?carta|carta di credito
  senha|código (de )?(segurança|verificação)|número do cartão|cartão de crédito
  wachtwoord|(beveiligings|verificatie) code|kaart nummer
  hasło|haslo|kod (weryfikacyjny|bezpieczeństwa)|numer karty
  lösenord|adgangskode|passord|salasana|parola|şifre|пароль|код подтверждения|номер карты`;
/** These languages put no space between words. */
const WORDS_IN_A_ROW =
  "パスワード|暗証番号|確認コード|認証コード|カード番号|密码|密碼|验证码|驗證碼|卡号|卡號|비밀번호|인증번호|카드 ?번호";
const PROTECTED = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${WORDS.trim()
    .split(/\s*\n\s*|\|(?![^(]*\))/)
    .map((words) => words.replaceAll(" ", " ?"))
    .join("|")})(?![\\p{L}\\p{N}])|${WORDS_IN_A_ROW}`,
  "iu",
);
/** In capitals, or alone: "tan" is a word of many languages. */
const TAN = /(?<![\p{L}\p{N}])TAN(?![\p{L}\p{N}])|^\s*[Tt]an\s*\d*\s*$/u;
/** What a field may be called without holding a secret, and the word in it that would mean one elsewhere. */
const HARMLESS: readonly [RegExp, RegExp][] = [
  [/palabras? ?clave/i, /clave/gi],
  [/parol[ae] ?chiave/i, /parola/gi],
  [/(?:library|loyalty|membership|student) ?card/i, /card ?(?:number|no|num|nr)/gi],
  [/postal ?(?:code|pin)|post ?code|zip ?code/i, /pin ?code/gi],
];
/** Names in code run together: cardNumber, user_password2. */
const asWords = (name: string) =>
  name
    .slice(0, 300)
    .replace(/\p{Cf}/gu, "")
    .replace(/(?<=\p{Ll})(?=\p{Lu})/gu, " ")
    .replace(/(?<=\p{L}{3})(?=\d)/gu, " ")
    .replace(/[^\p{L}\p{N}]+/gu, " ");

/** Chromium itself tells passwords as dots. */
const BETWEEN = /[\s•-]/;
const squeeze = (text: string) => text.replace(/[\s•-]+/g, "");

/**
 * Hides what secret fields hold wherever it stands in other words of the page, however these space it. A few signs are hidden
 * only where they stand alone, unless the words are said to be those around a field.
 */
export function hideHeld(held: readonly string[]): (words: string, isAround?: boolean) => string {
  // One may begin with another. A page may hold endless ones to keep Velmo busy: their beginnings are looked for.
  const secrets = [...new Set(held.map(squeeze))]
    .filter(Boolean)
    .sort((one, other) => other.length - one.length)
    .slice(0, 50)
    .map((all) => ({ all, begin: all.slice(0, 200) }));

  return (words, isAround = false) => {
    const plain = squeeze(words);
    const found = secrets.filter(({ all, begin }) => (isAround || all.length > 2) && plain.includes(begin));
    if (!found.length) return words;
    const places: number[] = [];
    for (let at = 0; at < words.length; at++) if (!BETWEEN.test(words[at]!)) places.push(at);
    const isSign = (at: number) => /[\p{L}\p{N}]/u.test(words[at] ?? "");
    let text = "";
    let told = 0;
    for (let at = 0; at < places.length; at++) {
      const secret = found.find(({ begin }) => plain.startsWith(begin, at))?.all;
      if (!secret) continue;
      let end = at;
      while (end < places.length && plain[end] === secret[end - at]) end++;
      const [from, to] = [places[at]!, places[end - 1]! + 1];
      if (!isAround && secret.length < 5 && (isSign(from - 1) || isSign(to))) continue;
      text += words.slice(told, from) + HIDDEN;
      told = to;
      at = end - 1;
    }
    return text + words.slice(told);
  };
}

/** Why the agent may not type into a field; null when it may. */
export function protectedFieldReason(field: FieldInfo | null | undefined): string | null {
  if (!field) return null;
  const { type, inCodeRow, autocomplete, name, id, label } = field;
  const given = [name, id, label].map(asWords);
  // Only what people read tells that a word is meant otherwise: in code a field may be called after the whole form.
  const harmless = HARMLESS.filter(([called]) => called.test(`${asWords(label)} ${asWords(autocomplete)}`));
  const words = given.map((text) => harmless.reduce((rest, [, word]) => rest.replace(word, ""), text));
  const isProtected =
    type.toLowerCase() === "password" ||
    autocomplete.split(/\s+/).some((word) => AUTOCOMPLETE.test(word)) ||
    inCodeRow ||
    words.some((text) => PROTECTED.test(text) || TAN.test(text));
  return isProtected ? SENTENCE : null;
}
