/** Tells by its words whether a button does what can't be taken back, so that the person is asked before it is pressed. */
export type Risk = {
  category: "delete" | "spend money" | "publish or send" | "merge or approve" | "unknown";
  /** The words that say so, as the person reads them. */
  name: string;
};

const SHOWN = 120;
const NO_NAME = "(no name)";
/** By category, then by language. A category that comes first wins. */
const RISKY: Record<Exclude<Risk["category"], "unknown">, Record<string, string>> = {
  delete: {
    en: "delete|remove|erase|destroy|discard|wipe|terminate|revoke|deactivate|close account|close my account|archive|unpublish|🗑|(?:empty|clear) (?:the |my |your )?(?:trash|bin|recycle bin|spam|junk|folder|cart|basket)|cancel (?:the |my |your )?(?:subscription|membership|plan|account|order|booking|reservation|contract)",
    de: "löschen|lösche|entfernen|verwerfen|vernichten|kündigen|deaktivieren|widerrufen|archivieren|stornieren|leeren",
    fr: "supprimer|effacer|retirer|détruire|résilier|désactiver|révoquer|archiver|vider",
    es: "eliminar|borrar|quitar|suprimir|descartar|desactivar|revocar|archivar|vaciar",
    it: "elimina|eliminare|cancella|cancellare|rimuovi|rimuovere|disattiva|revoca|archivia|svuota",
    pt: "excluir|apagar|remover|descartar|desativar|revogar|arquivar|esvaziar",
    nl: "verwijder|verwijderen|wissen|opzeggen|deactiveren|intrekken|archiveren|leegmaken|(?<!in den \\p{L}+ )legen",
  },
  "spend money": {
    en: "pay|buy|purchase|order|checkout|check out|subscribe|donate|upgrade|place order|withdraw|transfer|reserve|^book$|(?<!(?:address|phone|contacts?|guest|log|the|an?|this|my|your) )book (?:now|it|this|a|an|your|my|for|and)",
    de: "kaufen|bezahlen|zahlen|bestellen|zahlungspflichtig|zur kasse|abonnieren|spenden|überweisen|buchen|abheben",
    fr: "payer|acheter|commander|passer (?:la |ma |votre )?commande|abonner|faire un don|virer|transférer|réserver",
    es: "pagar|comprar|pedir|realizar pedido|tramitar|suscribirse|suscribirme|donar|transferir|reservar",
    it: "paga|pagare|acquista|acquistare|compra|ordina|abbonati|dona|trasferisci|prenota",
    pt: "pagar|comprar|encomendar|finalizar compra|assinar|doar|transferir|reservar",
    nl: "betaal|betalen|koop|kopen|bestel|bestellen|afrekenen|abonneren|doneren|overmaken|boeken",
  },
  "publish or send": {
    en: "publish|post|tweet|send|share|reply|comment|invite|submit review|make public|make it public|change visibility",
    de: "veröffentlichen|senden|absenden|abschicken|verschicken|versenden|teilen|antworten|kommentieren|einladen|posten",
    fr: "publier|envoyer|partager|répondre|commenter|inviter|poster",
    es: "publicar|enviar|compartir|responder|comentar|invitar",
    it: "pubblica|invia|inviare|condividi|rispondi|commenta|invita",
    pt: "publicar|enviar|compartilhar|partilhar|responder|comentar|convidar",
    nl: "publiceren|plaatsen|verzenden|versturen|verstuur|delen|beantwoorden|reageren|uitnodigen",
  },
  "merge or approve": {
    en: "merge|approve|confirm|force-push|force push|deploy|release",
    de: "zusammenführen|genehmigen|bestätigen|freigeben|bereitstellen",
    fr: "fusionner|approuver|confirmer|déployer",
    es: "fusionar|aprobar|confirmar|desplegar",
    it: "unisci|approva|conferma|distribuisci",
    pt: "mesclar|aprovar|confirmar|implantar",
    nl: "samenvoegen|goedkeuren|bevestigen|uitrollen",
  },
};
const LANGUAGES = new Set(Object.keys(RISKY.delete));
const wholeWords = (any: string[]) => new RegExp(`(?<![\\p{L}\\p{N}_])(?:${any.join("|")})(?![\\p{L}\\p{N}_])`, "giu");
const patternsOf = (languages: Iterable<string>) =>
  Object.entries(RISKY).map(
    ([category, words]) =>
      [category, wholeWords([...languages].map((language) => words[language]!))] as [Risk["category"], RegExp],
  );
const ALL_PATTERNS = patternsOf(LANGUAGES);
/** English is on pages of any language, and any language on pages that call themselves English. */
const PATTERNS = new Map([...LANGUAGES].filter((language) => language !== "en").map((own) => [own, patternsOf(["en", own])]));
/** Words that also name a thing or a way to sort: in a list they are a choice like any other, unless it says what is done at once. */
const ALSO_A_NAME =
  /^(?:order|purchase|transfer|reserve|book|upgrade|post|tweet|share|reply|comment|release|archive|compra|ordina)$/i;
const AT_ONCE = /(?<!\p{L})(?:now|all|it|them|this|these|selected|everything|everyone|ora|subito|tutto|tutti)(?!\p{L})/iu;
/** What is called by such a word and done by none: where a link leads, or what a page explains. */
const THINGS = `
  (order|purchase|transfer|release|post|comment|reply|upgrade|archive|merge|pay) (history|notes?|info|information|details|status|tracking|numbers?|dates?|forms?|summary|overview|policy|terms|conditions|rules|guides?|guidelines|help|faq|instructions|methods|fees|rates?|requests|archives?)
  (share|purchase) prices?|post office|press release|blog post|(blog|news|photo) archive|archive \\d+
  (?<=^|· )(my|your|our|the|last|latest|recent|previous|next|view|track|see|show|read|about|\\d+) (order|purchase|transfer|release|post|tweet|comment|reply|archive)(?= ·|$)
  (?<=^|· )(how to|wie|cómo|como|hoe|come (si )?\\p{L}+re|comment (ça|se|nous|faire|payer|commander|acheter|réserver|annuler)) [^·.!?]*
  fragen (und|&) antworten|\\d+ antworten|zahlen(,| und| &) (daten|fakten)|deutsche post|spenden (und|&) \\p{L}+
  conferma (dell['’])?ordine|te koop|(alle|onze|nieuwe) (boeken|plaatsen)|boeken (en|&) \\p{L}+`;
const A_THING = wholeWords(THINGS.trim().split(/\s*\n\s*/));
/** A letter that none of these languages has. */
const OTHER_WRITING = /(?![a-zàâäáãæçéèêëíìîïñóòôöõœúùûüÿß])\p{L}/iu;

type About = {
  /** The language that the page says it is in. */
  language?: string;
  isButton?: boolean;
  /** Small, and pressed like a button. */
  isIcon?: boolean;
  /** It leads to another page and does nothing else. */
  isLink?: boolean;
  /** One of the choices in a drop-down list. */
  isOption?: boolean;
};

/** The risk that a button's words tell of; a button in a language that is not known here is one too. */
export function riskOf(words: string, { language = "", isButton, isIcon, isLink, isOption }: About = {}): Risk | null {
  // Soft hyphens and the like are in the text and not on the screen.
  const line = words
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .trim();
  if (!line) return isButton || isIcon ? { category: "unknown", name: NO_NAME } : null;
  const own = language.toLowerCase().split("-")[0]!;
  const isChoice = (word: string) => isOption && ALSO_A_NAME.test(word) && !AT_ONCE.test(line);
  const judged = isLink ? line.replace(A_THING, (thing) => " ".repeat(thing.length)) : line;
  for (const [category, pattern] of PATTERNS.get(own) ?? ALL_PATTERNS) {
    const found = [...judged.matchAll(pattern)].find(([word]) => !isChoice(word));
    if (!found) continue;
    // What was found has to be among the words that the person reads.
    const from = found.index + found[0].length <= SHOWN ? 0 : found.index;
    return { category, name: line.slice(from, from + SHOWN) };
  }
  const known = !language || LANGUAGES.has(own);
  const isForeign = /\p{L}/u.test(line) && (!known || OTHER_WRITING.test(line));
  return isButton && isForeign ? { category: "unknown", name: line.slice(0, SHOWN) } : null;
}

const EFFECTS: Record<Risk["category"], string> = {
  delete: "delete or remove something",
  "spend money": "spend or move money",
  "merge or approve": "merge, approve or release something",
  "publish or send": "publish or send something",
  unknown: "",
};

/** The question before it, in the person's words. */
export function describeRisk({ category, name: said }: Risk, site: string): { message: string; detail: string } {
  // What a page writes on its button can't end the quotation, nor go on as if it were Velmo.
  const name = said.replace(/\p{Cf}/gu, "").replace(/[“”„‟]/g, "'");
  const why = name === NO_NAME ? "nothing is written on it" : "it doesn’t know the page’s language well enough";
  const effect =
    category === "unknown"
      ? `Velmo can’t tell what this does, since ${why}.`
      : `This looks like it will ${EFFECTS[category]}, and that may not be possible to undo.`;
  return { message: `Let Velmo Code click “${name}” on ${site}?`, detail: `${effect} Choose Allow only if you asked for it.` };
}
