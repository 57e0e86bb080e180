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
    en: "delete|remove|erase|destroy|discard|wipe|terminate|revoke|deactivate|close account|close my account|archive|unpublish|🗑|(?:empty|clear) (?:the |my |your )?(?:trash|bin|recycle bin|spam|junk|folder|cart|basket)|cancel (?:the |my |your )?(?:subscription|membership|plan|account|order|booking|reservation|contract)|unsubscribe|uninstall|(?:move|send) (?:\\p{L}+ )?to (?:the )?(?:trash|bin|recycle bin|junk|spam)",
    de: "löschen|lösche|entfernen|verwerfen|vernichten|kündigen|deaktivieren|widerrufen|archivieren|stornieren|leeren|abbestellen|in den papierkorb",
    fr: "supprimer|effacer|retirer|détruire|résilier|désactiver|révoquer|archiver|vider|se désabonner|(?:à|dans) la corbeille",
    es: "eliminar|borrar|quitar|suprimir|descartar|desactivar|revocar|archivar|vaciar|a la papelera",
    it: "elimina|eliminare|cancella|cancellare|rimuovi|rimuovere|disattiva|revoca|archivia|svuota|nel cestino",
    pt: "excluir|apagar|remover|descartar|desativar|revogar|arquivar|esvaziar|para (?:o lixo|a lixeira)",
    nl: "verwijder|verwijderen|wissen|opzeggen|deactiveren|intrekken|archiveren|leegmaken|naar (?:de )?prullen(?:bak|mand)|(?<!in den \\p{L}+ )legen",
  },
  "spend money": {
    en: "pay|buy|purchase|order|checkout|check out|subscribe|donate|upgrade|(?:place|submit|complete|finish|make|confirm) (?:the |my |your |an? )?(?:order|purchase|transfer|payment|donation|reservation|booking|bid|bet|trade)|bid now|start (?:the |my |your |a )?(?:free )?trial|withdraw|transfer|reserve|^book$|(?<!(?:address|phone|contacts?|guest|log|the|an?|this|my|your) )book (?:now|it|this|a|an|your|my|for|and)",
    de: "kaufen|bezahlen|zahlen|bestellen|zahlungspflichtig|zur kasse|abonnieren|spenden|überweisen|buchen|abheben",
    fr: "payer|acheter|commander|passer (?:la |ma |votre )?commande|abonner|faire un don|virer|transférer|réserver",
    es: "pagar|comprar|pedir|realizar pedido|tramitar|suscribirse|suscribirme|donar|transferir|reservar",
    it: "paga|pagare|acquista|acquistare|compra|ordina|abbonati|dona|trasferisci|prenota",
    pt: "pagar|comprar|encomendar|finalizar compra|assinar|doar|transferir|reservar",
    nl: "betaal|betalen|koop|kopen|bestel|bestellen|afrekenen|abonneren|doneren|overmaken|boeken",
  },
  "publish or send": {
    en: "publish|post|tweet|send|share|reply|comment(?! \\p{L})|comment (?:on|as|this|it|now|and)|invite|submit (?:the |my |your |a )?(?:review|comment|reply|post|answer)|make public|make it public|change visibility",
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
/** Words that also name a thing or a way to sort: they call for a deed where a label begins with them, or says that it is done at once. */
const ALSO_A_NAME =
  /^(?:order|purchase|transfer|reserve|book|upgrade|post|tweet|share|reply|comment|release|archive|compra|ordina)$/i;
const AT_ONCE = /(?<!\p{L})(?:now|all|it|them|this|these|selected|everything|everyone|ora|subito|tutto|tutti)(?!\p{L})/iu;
/** What somebody writes to another one, and nobody on a button. */
const ASKED_FOR = /(?<!\p{L})(?:please|bitte|por favor|per favore)\s+$/iu;
/** What is called by such a word and done by none: where a link leads, or what a page explains. */
const THINGS = `
  (order|purchase|transfer|release|post|comment|reply|upgrade|archive|merge|pay) (history|notes?|info|information|details|status|tracking|numbers?|dates?|forms?|summary|overview|policy|terms|conditions|rules|guides?|guidelines|help|faq|instructions|methods|fees|rates?|requests|archives?|news|window|gap|rise|offer|deal|talks)
  (order|purchase|transfer|release|post|share|reply|pay) (by|of)|(order|release|post|comment|reply) (#|no\\.? ?|v)?\\d[\\d.]+|(post|pay|share|order|release|transfer|comment|reply)(:|-\\p{L}+)
  (share|purchase) prices?|post (office|code)|press release|blog post|(blog|news|photo) archive|archive \\d+|(apple|google) pay
  (?<=^|· )(my|your|our|the|last|latest|recent|previous|next|view|track|see|show|read|about|\\d+) (order|purchase|transfer|release|post|tweet|comment|reply|archive)(?= ·|$)
  (?<=^|· )(how to|wie|cómo|como|hoe|come (si )?\\p{L}+re|comment \\p{L}+(er|ir|re)) [^·.!?]*
  (remove|delete|discard) (all |the |this )?(filters?|sorting|highlights?)|filters? (entfernen|löschen|verwijderen|wissen)|(supprimer|effacer|retirer) (le |les )?filtres?
  (quitar|eliminar|borrar) (el |los )?filtros?|(rimuovi|elimina|cancella) (il |i )?filtr[oi]|(remover|apagar|excluir) (o |os )?filtros?|ordina per
  confirm (my |cookie )?(choices|preferences)|(cookie )?(auswahl|einstellungen) bestätigen|confirmer (mes|les) choix|confirmar (mis|minhas) (preferencias|preferências|escolhas)|conferma le mie scelte|mijn keuzes bevestigen
  send me|senden sie mir|enviar-me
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
  /** More is written on it than on a button, such as a mail in a list. */
  isRow?: boolean;
  /** One of the choices in a drop-down list. */
  isOption?: boolean;
};

/** The risk that a button's words tell of; a button in a language that is not known here is one too. */
export function riskOf(words: string, { language = "", isButton, isIcon, isLink, isRow, isOption }: About = {}): Risk | null {
  // Soft hyphens and the like are in the text and not on the screen.
  const line = words
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .trim();
  if (!line) return isButton || isIcon ? { category: "unknown", name: NO_NAME } : null;
  const own = language.toLowerCase().split("-")[0]!;
  const judged = line.replace(A_THING, (thing) => " ".repeat(thing.length));
  /** Whether the word says what a press does, and is not told in passing, as in a headline. */
  function isDeed({ 0: word, index }: RegExpExecArray) {
    const before = judged.slice(0, index).split("·").at(-1)!;
    const after = judged.slice(index + word.length).split("·")[0]!;
    const isFirst = !/[\p{L}\p{N}]/u.test(before);
    if (isRow && ASKED_FOR.test(before)) return false;
    if (ALSO_A_NAME.test(word)) return isOption ? AT_ONCE.test(line) : isFirst || AT_ONCE.test(after.trim().split(" ")[0]!);
    return isFirst || !(isLink || isRow) || `${before}${after}`.trim().split(/ +/).length < 3;
  }
  for (const [category, pattern] of PATTERNS.get(own) ?? ALL_PATTERNS) {
    const found = [...judged.matchAll(pattern)].find(isDeed);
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

/** What a page writes can't end the quotation that it stands in, nor go on as if it were Velmo. */
export const asQuoted = (said: string) => said.replace(/\p{Cf}/gu, "").replace(/[“”„‟]/g, "'");

/** The question before it, in the person's words. */
export function describeRisk({ category, name: said }: Risk, site: string): { message: string; detail: string } {
  const name = asQuoted(said);
  const why = name === NO_NAME ? "nothing is written on it" : "it doesn’t know the page’s language well enough";
  const effect =
    category === "unknown"
      ? `Velmo can’t tell what this does, since ${why}.`
      : `This looks like it will ${EFFECTS[category]}, and that may not be possible to undo.`;
  return { message: `Let Velmo Code click “${name}” on ${site}?`, detail: `${effect} Choose Allow only if you asked for it.` };
}
