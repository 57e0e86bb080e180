/** Detects password, one-time code and card fields. The agent may neither type into them nor read their values. */
import { HIDDEN } from "../../common/secret-masks.ts";

export type FieldInfo = {
  type: string;
  autocomplete: string;
  name: string;
  id: string;
  label: string;
  inputmode: string;
  maxlength: string;
  /** Whether the field is one of several single-character inputs in a row, as used for codes. */
  inCodeRow: boolean;
};

const PROTECTED_FIELD_ERROR =
  "That is a password, one-time code or card field. Velmo never types into those: ask the user to fill it in themselves in the panel, then carry on.";
const AUTOCOMPLETE = /^(?:current-password|new-password|one-time-code|cc-[a-z-]+)$/i;

/** Labels of protected fields in common languages, matched as whole words. A space matches an optional space. */
const WORDS = `
  secret|password|passwords|passwd|passcode|passphrase|pwd|pin|otp|totp|mfa|2fa|cvv|cvv2|cvc|cvc2|csc|ccnum|ccv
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
/** Labels in languages without spaces between words. */
const WORDS_IN_A_ROW =
  "パスワード|暗証番号|確認コード|認証コード|カード番号|密码|密碼|验证码|驗證碼|卡号|卡號|비밀번호|인증번호|카드 ?번호";
const anyOf = (all: string, inRow: string) =>
  new RegExp(
    `(?<![\\p{L}\\p{N}])(?:${all
      .trim()
      .split(/\s*\n\s*|\|(?![^(]*\))/)
      .map((words) => words.replaceAll(" ", " ?"))
      .join("|")})(?![\\p{L}\\p{N}])|${inRow}`,
    "iu",
  );
const PROTECTED = anyOf(WORDS, WORDS_IN_A_ROW);
/**
 * Labels of other secrets, such as API keys and social security numbers. The agent may type into these fields, but their text is never
 * stored.
 */
const UNSTORABLE_LABEL = anyOf(
  `
  (api|private|secret|access|recovery|encryption|master|signing|security|licen[cs]e|ssh) keys?|keys? (phrase|file)
  token|tokens|credentials|mnemonic|(recovery|seed|secret|backup|wallet) (phrase|words?)|seed
  (backup|recovery|emergency|scratch|unlock) codes?|(security|secret) (answer|question)s?
  ssn|social (security|insurance)( number| no)?|national insurance( number| no)?
  (api|private[rn]?|geheime[rn]?|zugriffs|zugangs|wiederherstellungs) schlüssel|wiederherstellungs (code|phrase|wörter)|(sicherheits|geheim) (antwort|frage)|sozialversicherungs ?nummer
  clé (d )?(api|privée|secrète|accès|de récupération)|jeton|phrase (secrète|de récupération)|code de (secours|récupération)|réponse (secrète|de sécurité)|numéro de sécurité sociale
  frase (de recuperación|semilla|secreta)|código de (respaldo|recuperación)|respuesta (secreta|de seguridad)|(número de (la )?)?seguridad social
  chiave (api|privata|segreta)|frase di recupero|codice di (recupero|backup)|risposta (segreta|di sicurezza)
  chave (api|privada|secreta)|frase de recuperação|código de (recuperação|backup)|resposta (secreta|de segurança)
  (api|privé|geheime|herstel) sleutel|herstel (code|zin)|(geheim|beveiligings) antwoord|burgerservicenummer|bsn`,
  "秘密鍵|リカバリーフレーズ|私钥|私鑰|助记词|助記詞|개인 ?키|복구 ?구문",
);
/** TAN (transaction number): only in capitals or as the whole label, because "tan" is a word in many languages. */
const TAN = /(?<![\p{L}\p{N}])TAN(?![\p{L}\p{N}])|^\s*[Tt]an\s*\d*\s*$/u;
/** Exceptions: a label that is harmless, and the word in it that would otherwise match. */
const HARMLESS: readonly [RegExp, RegExp][] = [
  [/palabras? ?clave/i, /clave/gi],
  [/parol[ae] ?chiave/i, /parola/gi],
  [/(?:library|loyalty|membership|student) ?card/i, /card ?(?:number|no|num|nr)/gi],
  // India's postal codes are called PIN codes.
  [/postal ?(?:code|pin)|post ?code|zip ?code|(?<!\p{L})pincode(?!\p{L})/iu, /pin ?code/gi],
  [/(?<!\p{L})cerca(?!\p{L})/iu, /parola/gi],
];
/** Fields related to a password, such as "Password hint". */
const BESIDES = /(?:user ?name|user|e ?mail|hint|search)\d*\s*$/i;
const HARMLESS_TYPE = /^(?:email|search|url)$/i;
/** Splits identifiers such as `cardNumber` and `user_password2` into words. */
const asWords = (name: string) =>
  name
    .slice(0, 300)
    .replace(/\p{Cf}/gu, "")
    .replace(/(?<=\p{Ll})(?=\p{Lu})/gu, " ")
    .replace(/(?<=\p{L}{3})(?=\d)/gu, " ")
    .replace(/[^\p{L}\p{N}]+/gu, " ");

const CODE = /^(?:code|código|codigo|codice|kod)$/;
/** Words beside "code" that don't say what the code is for: "the code we sent", as opposed to "product code". */
const SAYS_NOTHING =
  /^(?:\d+|digits?|stellig\p{L}*|chiffres|dígitos|cifre|cijfer\p{L}*|please|enter|type|in|insert|input|an?|the|your|this|that|we|here|below|from|to|sent|sms|received|bitte|eingeben|gib|geben|sie|den|der|ihren?|deinen?|ein|aus|per|von|saisir|saisissez|entrez|le|votre|à|reçu|par|de|que|el|tu|su|introduce|introduzca|ingresa|ingrese|enviado|il|tuo|di|che|inserisci|ricevuto|o|seu|digite|insira|recebido|voer|uw|je|die|wij)$/u;
const ON_ITS_WAY =
  /(?<!\p{L})(?:sent|texted|sms|(?:to|on|from) your (?:phone|mobile|device)|\d ?(?:digit|stellig|chiffres|dígitos|cifre|cijfer)\p{L}*|geschickt|gesendet|envoyé|reçu|enviamos|enviado|inviato|ricevuto|recebido|gestuurd|ontvangen)(?!\p{L})/iu;
const VOUCHER = /coupon|voucher|promo|discount|gift|referr|invit|gutschein|rabatt/i;
/** Whether the field takes a code sent by SMS or e-mail, which most pages just call "the code". */
function asksForSentCode({ type, name, id, label, inputmode, maxlength }: FieldInfo): boolean {
  const said = (asWords(label).trim() || asWords(name).trim() || asWords(id).trim()).toLowerCase();
  const words = said.split(" ");
  const at = words.findIndex((word) => CODE.test(word));
  const isPlain = (word = "the") => CODE.test(word) || SAYS_NOTHING.test(word);
  if (at < 0 || !isPlain(words[at - 1]) || !isPlain(words[at + 1]) || VOUCHER.test(`${name} ${id} ${label}`)) return false;
  const isShort = /^(?:numeric|tel)$/i.test(inputmode) || /^(?:tel|number)$/i.test(type) || /^[4-8]$/.test(maxlength);
  return ON_ITS_WAY.test(said) || (isShort && words.every(isPlain));
}

/** Separators that are ignored when secrets are compared. Chromium reports masked passwords as "•". */
const BETWEEN = /[\s•-]/;
const squeeze = (text: string) => text.replace(/[\s•-]+/g, "");
/** Separator between adjacent texts. */
const NEXT = "\u2028";
const MIN_IN_PARTS = 6;

/**
 * Returns functions that mask secret values in text, whatever spaces or hyphens the text has. Values of 1 or 2 characters are masked only
 * if `isAround` is true (text around the field); values below 5 characters only as whole words.
 */
export function createSecretMask(held: readonly string[]) {
  // Longest first, since one secret may be the beginning of another. Limits of 50 secrets and 200 compared characters: a page could
  // otherwise block the application.
  const secrets = [...new Set(held.map(squeeze))]
    .filter(Boolean)
    .sort((one, other) => other.length - one.length)
    .slice(0, 50)
    .map((all) => ({ all, begin: all.slice(0, 200) }));

  /** Returns the positions of secrets in the text. */
  function placesIn(words: string, isAround: boolean) {
    const plain = squeeze(words);
    const found = secrets.filter(({ all, begin }) => (isAround || all.length > 2) && plain.includes(begin));
    if (!found.length) return [];
    const signs: number[] = [];
    for (let at = 0; at < words.length; at++) if (!BETWEEN.test(words[at]!)) signs.push(at);
    const isSign = (at: number) => /[\p{L}\p{N}]/u.test(words[at] ?? "");
    const places: { from: number; to: number }[] = [];
    for (let at = 0; at < signs.length; at++) {
      const secret = found.find(({ begin }) => plain.startsWith(begin, at))?.all;
      if (!secret) continue;
      let end = at;
      while (end < signs.length && plain[end] === secret[end - at]) end++;
      const [from, to] = [signs[at]!, signs[end - 1]! + 1];
      if (!isAround && secret.length < 5 && (isSign(from - 1) || isSign(to))) continue;
      // Short matches across adjacent texts are ignored: the days of a calendar would match too.
      if (end - at < MIN_IN_PARTS && words.slice(from, to).includes(NEXT)) continue;
      places.push({ from, to });
      at = end - 1;
    }
    return places;
  }

  /** Masks secrets that span adjacent texts: some pages render each digit as its own element. */
  function hideInRow(texts: readonly string[], isAround = false): string[] {
    const words = texts.join(NEXT);
    const places = placesIn(words, isAround);
    let start = 0;
    let next = 0;
    return texts.map((text) => {
      const end = start + text.length;
      let said = "";
      let told = start;
      for (; places[next] && places[next]!.from < end; next++) {
        const { from, to } = places[next]!;
        if (from >= start) said += words.slice(told, from) + HIDDEN;
        told = Math.min(to, end);
        if (to > end) break;
      }
      start = end + NEXT.length;
      return said + words.slice(told, end);
    });
  }
  return { hide: (words: string, isAround = false) => hideInRow([words], isAround)[0]!, hideInRow, isNone: !secrets.length };
}

/** Labels of card fields that aren't secret: holder, type and expiry date. */
const CARD_DETAIL =
  /(?<!\p{L})(?:name|(?:card)?holder|owner|type|kind|brand|exp(?:iry|iration|ires)?|valid|month|year|(?:karten)?inhaber|art|gültig|ablauf(?:datum)?|monat|jahr|titulaire|nom|mois|année|titular|nombre|caducidad|vencimiento|mes|año|tipo|titolare|nome|scadenza|mese|anno|validade|mês|ano|houder|naam|vervaldatum|maand|jaar|soort)(?!\p{L})/iu;
const NAME_OR_DATE = /^(?:\D*|\d\d?|20\d\d|\d\d? ?[/.-] ?(?:20)?\d\d)$/;
/** Whether the value must be masked everywhere in the tab. False for values such as "Visa" or a year. */
export function isSecretAnywhere({ type, autocomplete, name, id, label }: FieldInfo, value: string): boolean {
  if (type === "password") return true;
  if (type === "select-one" || /(?:^|\s)cc-(?!number|csc)/i.test(autocomplete)) return false;
  return !(NAME_OR_DATE.test(value.trim()) && [name, id, label].some((text) => CARD_DETAIL.test(asWords(text))));
}

/** Returns why the agent may not type into the field, or null if it may. */
export function protectedFieldReason(field: FieldInfo | null | undefined): string | null {
  if (!field) return null;
  const { type, inCodeRow, autocomplete, name, id, label } = field;
  const given = [name, id, label].map(asWords);
  // Only the visible label proves an exception: in code, a field may be named after the whole form.
  const harmless = HARMLESS.filter(([called]) => called.test(`${asWords(label)} ${asWords(autocomplete)}`));
  const words = given.map((text) => harmless.reduce((rest, [, word]) => rest.replace(word, ""), text));
  const isProtected =
    type.toLowerCase() === "password" ||
    autocomplete.split(/\s+/).some((word) => AUTOCOMPLETE.test(word)) ||
    inCodeRow ||
    asksForSentCode(field) ||
    (!HARMLESS_TYPE.test(type) && words.some((text) => !BESIDES.test(text) && (PROTECTED.test(text) || TAN.test(text))));
  return isProtected ? PROTECTED_FIELD_ERROR : null;
}

/** Whether the field's text must never be stored. */
export const isSecretField = (field: FieldInfo) =>
  protectedFieldReason(field) !== null ||
  [field.name, field.id, field.label].some((text) => UNSTORABLE_LABEL.test(asWords(text)));
