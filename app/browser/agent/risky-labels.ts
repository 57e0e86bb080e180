/** Button labels of actions that can't be undone, as regular expressions per language. Each supported language defines all fields. */
type Words = {
  /**
   * The fields hold regular expression sources, not compiled expressions. \p{L} needs the u or v
   * flag, since without it the escape no longer means "letter". Their letters are lower case, so
   * labels must be lowercased or matched without regard to case. A field is a bare alternation
   * that sets few word edges itself, so wrap it in a group before adding any: otherwise an edge
   * binds only to the first or last alternative. Words too common to count anywhere carry their
   * own ^ and $: "Restore" alone matches "^restore$" and "Restore backup" has its own alternative,
   * but "Restore window" matches neither.
   */
  delete: string;
  "spend money": string;
  "publish or send": string;
  "merge or approve": string;
  /**
   * Keys, members, payees and other things that give another person access, and the verbs that add them. As a link, such a label only leads
   * to the form.
   */
  access: string;
  /**
   * These words are too ordinary to mean anything without a match in `access`: "add" and "create"
   * also occur in `settles`. "Add SSH key" gives "add" here and "ssh key" there, while "Add note"
   * finds no such thing. Don't rely on the order of the two, because English puts the verb first
   * and German puts it last, as in "Mitglied hinzufügen". Adjectives such as "new" and "neue"
   * belong here too, since "New API key" has no verb. Lookaheads in `access` drop lookalikes: in
   * "Update user story", "user" is followed by " stor" and doesn't count.
   */
  grants: string;
  /** Labels that answer the question whether it was the person who signed in. */
  "give access": string;
  /** Labels that agree to what is written above them. `allows`: those that need confirmation unless that is known to be harmless. */
  agrees: string;
  /**
   * Each alternative here also occurs in `agrees` of the same language, so a new one belongs in
   * both fields. The reverse doesn't hold: the English `agrees` has "allow all", which is left out
   * here, so that label counts as agreeing but not as one that needs confirmation by default.
   * Compare these with the whole label. A search inside the label would also find "allow" in
   * "Don't allow" and "zulassen" in "Nicht zulassen", which refuse and are listed under
   * `harmless`.
   */
  allows: string;
  /** Texts that ask for access to the person's account, for an app, a device or another person. */
  asksAccess: string;
  /**
   * Texts that ask whether the person is sure, unless it is only about leaving a page or signing out, and texts that say that something can't
   * be undone.
   */
  warns: string;
  /** How labels begin that refuse such a request. `leaves`: those that only lead away from it, as on any page. */
  declines: string;
  /**
   * No alternative is shared with `declines`, so the two fields can tell a refusal from mere
   * navigation. Both describe only the beginning of a label and need a check that the word ends
   * there: otherwise "back" also fits "Backup now" and "no" fits "Notify". With that check, "Not
   * now" first tries "no", fails on the following "t" and then matches "not". A match says nothing
   * about the rest of the label. "Close account" begins with a word from this list as well, yet it
   * is the pair that `accounts` and `closes` describe.
   */
  leaves: string;
  /** Verbs that search. Labels with them may name several things, as in "Search flights and hotels". */
  searches: string;
  /** Words that only show something or lead on, whatever is named with them, as in "Show details" and "Next page". */
  looks: string;
  /** Whole labels that only show something, lead on, sign in or refuse. */
  harmless: string;
  /** Whole labels that complete something harmless, unless the text above them says otherwise. */
  settles: string;
  /** Whole labels of choices that show something to everybody. */
  isPublic: string;
  /** Verbs that run code in notebooks and database tools. */
  runs: string;
  /** Registration. As a link, the label only leads to the form. */
  joins: string;
  /** Things that commit a person or move money. `concludes`: verbs that complete them; `ends`: verbs that cancel them. */
  deals: string;
  /**
   * "Complete", "make" or "submit" mean little until a thing from `deals` stands next to them.
   * "Complete booking" shows why the pair is needed: "spend money" knows "book" only alone or
   * before certain words, so it finds nothing, but "complete" and "booking" match here. German
   * nouns start with \p{L}* to take in compounds, so "Flugbuchung abschließen" matches with "flug"
   * as the prefix, and the verb comes last. "Booking complete" contains the same two words but
   * reports a status. TRIFLES lists it as a whole label, and that exception has to win over the
   * pair.
   */
  concludes: string;
  /**
   * The word for "cancel" is in `declines` as well, in each language, so only the thing named with
   * it tells the cases apart: "Cancel" refuses a request, while "Cancel subscription" ends
   * something from `deals`. Testing for a refusal first and stopping there would miss the second.
   * Plans, flights, tickets, trips and policies aren't in the English `deals`, which is why
   * `delete` spells out "cancel my flight" and the like. A label such as "Keep subscription" names
   * a deal too, but has no verb from here or from `concludes`, and `harmless` lists it.
   */
  ends: string;
  /** `closes`: verbs that end an account for good, but only close a window when used with anything else. */
  accounts: string;
  /**
   * Both this verb and a noun from `accounts` have to be present, because the same verb also
   * stands in `leaves`, where it only leads away. Labels listed in `harmless` can still contain
   * both: "Close account details" matches there as "close", then "account " as the optional middle
   * part, then "details", whereas "Close account" has no such ending and doesn't match. The nouns
   * are kept apart from `deals` so that general verbs like "finish" or "make" don't form a risky
   * pair with "account". German and Dutch nouns accept a prefix, as in "Bankkonto".
   */
  closes: string;
  /** Labels that only lead to the form where the action happens. */
  leadsOn: string;
  /** Labels that only open a message field, unless a message is already written. */
  begins: string;
  /** Things that are published, such as reviews. `gives`: verbs that submit them. */
  remarks: string;
  /**
   * The verb decides how the noun is read. "Review" alone is a verb in `looks` and only shows
   * something, but in "Write a review" it is the thing being submitted. The verbs have other
   * meanings as well: "leave" agrees to leave a page in `agrees` and quits a group in `delete`,
   * and "give" with an amount is a donation in "spend money", where "Give $25" matches by skipping
   * the "$" and then reading digits. A pair can also be a mere link to a form: "Feedback geben"
   * matches `remarks` and this field, and is listed in FORMS too.
   */
  gives: string;
};

/**
 * The keys are bare language codes, so a tag with a region such as "pt-BR" has to be cut to "pt"
 * before the lookup. The type hides a miss: any string key is typed as Words, but an unknown one
 * yields undefined at run time. The compiler insists on every field for a new language, yet it
 * can't check the patterns, so a typing error shows up only when RegExp compiles them. Words can
 * collide between languages. The Dutch "legen" empties something, and its lookbehind keeps it from
 * matching the German "In den Warenkorb legen", which `settles` lists.
 */
export const WORDS: Record<string, Words> = {
  en: {
    delete:
      "^restore$|(?:rebuild|reinstall|reimage) (?:the |this |my )?(?:server|instance|machine|vm)|delete|remove|erase|destroy|discard|wipe|purge|terminate|revoke|deactivate|archive|unpublish|🗑|(?:empty|clear) (?:the |my |your )?(?:trash|bin|recycle bin|spam|junk|folder|cart|basket)|cancel (?:the |my |your )?(?:plan|flight|ticket|trip|policy)|leave (?:the |this )?(?:group|team|organi[sz]ation|workspace|server|channel|community|project)|unsubscribe|uninstall|drop (?:the |this |all )?(?:tables?|databases?|schemas?|columns?|index(?:es)?|collections?)|^don['’]t save$|end (?:the |this )?(?:meeting|call|stream) for (?:all|everyone)|truncate|overwrite|void (?:the |this )?(?:invoice|payment|order)|factory reset|(?:restore|reset|revert)(?: to)?(?: the)? (?:factory|default) (?:settings|defaults|state)|reset (?:to )?(?:the |this |my |your |all )?(?:factory|everything|data|databases?|db|device|phone|server|cluster|account|project|workspace|repository|settings)|(?:clear|flush) (?:all|everything|(?:the |my |your |all |site |app )*(?:data|databases?|storage|history|records|messages|logs))|format (?:the |this )?(?:disk|drive|card|volume|partition)|restore (?:the |this |from )*(?:backup|snapshot)|shut ?down|power off|reboot|(?:restart|stop|kill) (?:the |this |all )?(?:servers?|instances?|process|services?|machine|vm|device)|^(?:kick|ban)$|(?:kick|ban|block|suspend|expel) (?:the |this )?(?:member|user|account|player|guest|person)|(?:rotate|regenerate|reset) (?:the |this |my |api |access )*(?:keys?|tokens?|secrets?|password)|reset to defaults?|(?:disable|turn off|switch off|deactivate) (?:the |my |your )?(?:(?:two|multi)-?\\p{L}*|2-?\\p{L}+|mfa|security|protection|firewall|backups?|encryption|account|user)|(?:move|send) (?:\\p{L}+ )?to (?:the )?(?:trash|bin|recycle bin|junk|spam)",
    "spend money":
      "pay|buy|purchase|order|checkout|check out|subscribe|donate|upgrade|^bid$|bid (?:now|\\P{L}*\\d+)|(?:raise|increase) (?:the |my |your )?bid|liquidate|trade now|place (?:a |the |my )?trade|request to book|instant(?:ly)? book|^(?:rent|hire)$|lease (?:now|it|this)|make (?:an|your) offer|exercise (?:the |my )?options|borrow|mint now|rent now|hire (?:now|me)|(?:tip|pledge) \\P{L}*\\d+|back this project|downgrade|request (?:a |the |my )?(?:payout|withdrawal|refund|ride)|^invest$|invest now|capture (?:the |this )?payment|close (?:the |this |my |all )?positions?|stake (?:now|\\P{L}*\\d+)|swap (?:now|tokens?)|redeem (?:points|miles|now)|(?:start|begin) (?:the |my |your |a )?(?:free )?(?:trial|subscription|membership)|charge (?:the |my |your |this )?(?:card|customer)|^refund$|(?:issue|send) (?:a |the )?(?:full |partial )?refund|refund (?:now|\\P{L}*\\d+|(?:the |this )?(?:order|payment|customer|charge))|^renew$|renew (?:now|(?:the |my |your |this )?(?:domain|plan|licen[cs]e|policy))|(?:send|wire|move|add|deposit) (?:the |my |your )?(?:money|funds)|wire now|top up|cash out|sell|give (?:\\P{L}*\\d+|now|monthly|once)|place (?:a |the |my |your )?bet|withdraw|transfer|reserve|accept (?:the |this |an )?(?:offer|quote|bid)|^book$|(?<!(?:address|phone|contacts?|guest|log|the|an?|this|my|your) )book (?:now|it|this|a|an|your|my|for|and|appointment|flights?|hotel|room|table|tickets?|seats?|tour|cottage|apartment|villa|house|cabin|studio|suite|stay|car|van|boat|course|class|lesson|session)",
    "publish or send":
      "publish|post|repost|tweet|retweet|send|share|reply|comment(?! \\p{L})|comment (?:on|as|this|it|now|and)|invite|submit (?:the |my |your |an? )?(?:review|comment|reply|post|answer|application|claim|request|report|form|entry|ticket|proposal)|submit|make (?:\\p{L}+ ){0,3}public|change (?:\\p{L}+ )?visibility|go live|rsvp|e-?mail (?:the |this )?invoice|schedule (?:the |this |my )?(?:post|send|tweet|message|mail|email)|(?:launch|start) (?:the |this |my )?campaign|^vote$|vote (?:now|for|against|yes|no)|cast (?:the |my |your |a )?(?:vote|ballot)",
    "merge or approve":
      "^sign$|(?:and|&) sign$|sign (?:the |this |my |your )?(?:document|agreement|contract|form|petition|pdf|letter|here|now|and)|(?:e-?sign|countersign)|(?:grant|give|allow) (?:\\p{L}+ )?(?:access|permissions?|admin|rights)|(?:make|set|add|promote)(?: \\p{L}+)?(?: as| to)?(?: an?)? (?:admin|administrator|owner)|change (?:the )?owner|(?:apply|push|promote|ship|copy|move|sync|migrate)(?: \\p{L}+){0,3} to (?:production|prod|live|main|master)|ship it|accept (?:the |this )?(?:invitation|contract|agreement)|(?:reject|decline) (?:the |this )?(?:request|application|candidate|invitation|offer|pull request)|roll (?:out|back)|rollback|run (?:the |all )?migrations?|merge|approve|authori[sz]e|confirm|force-push|force push|deploy|release",
    access:
      "(?:(?:ssh|gpg|pgp|api|deploy|access|signing|security|public|secret|app|account)[ -])+(?:keys?|passwords?)|pass-?keys?|tokens?|secrets?|credentials?|members?|collaborators?|people|users?(?! stor)|webhooks?|(?:public|shar(?:e|ed|ing|eable)|invit(?:e|ation)|guest) links?|link sharing|payees?|beneficiar(?:y|ies)|recipients?(?! name)|bank accounts?|(?:mail )?forwarding|(?:forwarding|recovery|backup|login|sign-in|secondary|alternate|primary) (?:e-?mail|address|phone|number)(?: address| number)?",
    grants: "add|create|generate|register|upload|import|save|set up|enable|turn on|activate|change|update|replace|new",
    "give access":
      "(?:yes,? )?(?:it['’]?s|it is|it was|that['’]?s|that was|this was|this is) me|trust (?:this )?(?:device|browser|computer)|(?:change|update|replace) (?:the |my |your )?e-?mail(?: address)?|continue as (?!(?:a )?(?:guest|visitor)(?!\\p{L}))\\p{L}+|connect (?:the |this )?(?:app|wallet)|get (?:a |the )?(?:public|shar(?:ing|eable)|invite) link",
    agrees:
      "allow(?: all| once)?|always allow|(?:i )?(?:accept|agree|consent)|accept all|continue(?: to [\\p{L} ]{1,40})?|next|yes|ok(?:ay)?|grant|connect|install|leave(?: (?:page|site|anyway))?",
    allows: "allow(?: once)?|always allow",
    asksAccess:
      "(?:wants|would like|asks|is asking|requests|is requesting) [^.?!·]{0,60}(?:access(?: to)?|manage|read|view|see|edit|send|post|delete)(?: (?!on )\\p{L}+){0,2} your|is requesting (?:access|permission)|permissions? requested|requested permissions|(?:these|the following) permissions|will be able to:|(?:allow|give|grant|let) [^.?!·]{0,60}access(?: to)? your[^.?!·]{0,60}\\?|(?<=^|· )authori[sz]e \\p{L}+|(?:sign|log)(?:ing)?[ -]?in (?:attempt|request)|(?:are you|is|someone) trying to (?:sign|log) ?in|(?:is|was) (?:this|that|it) you|invited you|choose an account to continue to",
    warns:
      "(?:are you (?:really |absolutely )?(?:sure|certain)|do you really want to)(?!,? (?:that )?(?:you want to |you['’]d like to )?(?:leave|exit|quit|go back|(?:log|sign) ?out|close (?:this |the )?(?:tab|window|page|dialog))(?!\\p{L}))|(?:can(?:no|['’])t|can not) (?:undo|revert|reverse|be (?:undone|reversed|reverted|recovered))|(?:won['’]t|will not|not) be able to (?:undo|revert|reverse|recover)|irreversible|no (?:going|turning) back|is permanent|will (?:be )?permanently|(?:changes|data|progress|work) will be lost",
    declines: "cancel|deny|decline|reject|refuse|block|dismiss|skip|no|not|do not|don['’]t|never|later",
    leaves: "back|go back|close|learn more|help",
    searches: "search|find|look up|what are you looking for",
    looks:
      "show|view|see|browse|review|track|check(?! ?(?:in|out)(?!\\p{L}))|manage|filter|sort|compare|learn|read|edit|preview|download|calculate|next|previous|load more|(?:go|return|back|skip) to",
    harmless:
      "go back|(?:sign|log) ?(?:in|out|on|off)(?: (?:with|using|to|into) [\\p{L} -]{1,40})?|forgot(?:ten)? (?:your |my |the )?password|more(?: (?:details|options|filters|results))?|zoom(?: (?:in|out))?|print(?: (?:this )?page)?|copy(?: (?:link|text|code))?|(?:select|choose)(?: (?:all|none|files?|dates?|size|colou?r|language|country))?|refresh(?: (?:page|results|list))?|check availability|get directions|close (?:[\\p{L} ]{1,40} )?(?:menu|details|dialog|window|panel)|no,? (?:thanks|thank you)|(?:not|skip) (?:now|for now)|maybe later|(?:don['’]t|do not) (?:allow|consent)|reject all|today|attach (?:an? )?(?:files?|photos?|images?)|translate|get (?:an? )?quote|stay(?: (?:here|on (?:this |the )?page))?|keep (?:it|editing|(?:my |the )?(?:plan|subscription|order|booking|account))",
    settles:
      "save(?: [\\p{L} ]{1,40})?|done|go|apply(?: (?:filters?|dates?))?|got it|like|follow|undo|reset(?: (?:filters?|zoom|all))?|clear(?: (?:search|filters?))?|add(?: (?:an? |another |new )?(?:card|address|item|filter|row|note|tag))?|create (?:an? |new )?(?:task|list|folder|note)|add to (?:cart|basket|bag|list|wish ?list|favou?rites)|update(?: (?:cart|basket|quantity|results|profile|address|settings|preferences))?|continue (?:as guest|shopping)",
    isPublic: "public(?: (?:to|on|for|anyone|everyone) [^·]{1,200})?|(?:anyone|everyone) (?:with|on|can) [^·]{1,200}",
    runs: "run|execute",
    joins: "(?<!\\p{L} )register|enroll|sign up|sign me up|join now|apply now|easy apply|create (?:an |my |your )?account",
    deals:
      "order|purchase|payment|transfer|wire|refund|donation|reservation|booking|bid|bet|trade|trial|subscription|membership|contract|lease|loan|appointment|deposit|withdrawal|checkout",
    concludes:
      "proceed with|complete|finish|finali[sz]e|place|submit|make|confirm|execute|authori[sz]e|process|renew|sign|schedule",
    ends: "cancel|end|terminate|stop|withdraw",
    accounts: "account",
    closes: "close",
    leadsOn: "(?:(?:proceed|go|continue|on) to |secure )?check ?out",
    begins: "reply(?: all| to all)?|comment",
    remarks: "review|question|feedback|rating|testimonial|answer",
    gives: "add|ask|leave|write|give",
  },
  de: {
    delete:
      "(?:auf )?werkseinstellungen|tabelle löschen|zwei-faktor\\P{L}*\\p{L}* (?:deaktivieren|ausschalten)|löschen?|entfernen?|verwerfen?|vernichten?|kündigen?|deaktivieren?|widerrufen?|archivieren?|stornieren?|leeren|abbestellen?|absagen|karte sperren|in den papierkorb",
    "spend money":
      "(?:aktien |anteile )?verkaufen|kaufen?|sofort-?kauf|bezahlen?|zahlen|bestellen?|zahlungspflichtig|zur kasse|abonnieren?|spenden|überweisen?|buchen|umbuchen|reservieren?|abheben|(?:ein|aus)zahlen|transferieren|geld (?:senden|schicken)|guthaben aufladen",
    "publish or send":
      "veröffentlichen?|senden?|absenden?|(?:ab|ver)?schicken?|versenden?|übermitteln|einreichen|teilen|antworten|kommentieren?|einladen|posten|zusagen|(?:bewertung|stimme) abgeben|anzeige aufgeben",
    "merge or approve":
      "(?:dokument |vertrag )?unterschreiben|zugriff (?:gewähren|erlauben)|zusammenführen|genehmigen|bestätigen|freigeben|bereitstellen",
    access:
      "\\p{L}*(?:schlüssel|token|webhook|mitglied(?:er)?|(?<!be)nutzer|benutzer|mitarbeiter|empfänger|begünstigten?|weiterleitung|weiterleitungsadresse|bankverbindung|zugangsdaten|freigabelink)|(?:ssh|api|gpg)-(?:schlüssel|key)|(?:öffentlichen?|geteilten?) links?|(?:wiederherstellungs|anmelde|weiterleitungs)-?(?:e-?mail|adresse|nummer)(?:-adresse)?",
    grants: "hinzufügen|erstellen|anlegen|generieren|erzeugen|hochladen|speichern|ändern|aktivieren|einrichten|neue[rsn]?",
    "give access":
      "(?:ja,? )?(?:das (?:war|bin) ich|ich (?:war|bin) es)|(?:diesem )?(?:gerät|browser) vertrauen|e-?mail(?:-adresse)? ändern",
    agrees:
      "zulassen|erlauben|akzeptieren|annehmen|(?:ich )?stimme zu|zustimmen|einverstanden|gewähren|fortfahren|weiter(?: zu[rm]? [\\p{L} ]{1,40})?|nächste[rs]?|ja|ok(?:ay)?|verbinden|installieren|(?:seite )?verlassen",
    allows: "zulassen|erlauben",
    asksAccess:
      "(?:möchte|will|bittet|verlangt)[: ][^.?!·]{0,80}(?:zugreifen|zugriff auf (?:ihr|dein)\\p{L}*|(?:ihr|dein)\\p{L}* [^.?!·]{0,40}(?:lesen|senden|verwalten))|angeforderte berechtigungen|folgenden? berechtigungen|(?:kann|darf)(?: dann)?:|zugriff auf (?:ihr|dein)\\p{L}* [^.?!·]{0,60}(?:erlauben|gewähren|zulassen)\\?|anmeldeversuch|(?:waren|sind) sie das|(?:warst|bist) du das|versucht,? sich anzumelden|hat (?:sie|dich) [^.?!·]{0,40}eingeladen",
    warns:
      "(?:sind sie|bist du)(?: \\p{L}+)? sicher(?![^.!?]* (?:verlassen|abmelden|ausloggen)(?!\\p{L}))|wirklich(?![^.!?]* (?:verlassen|abmelden|ausloggen)(?!\\p{L}))[^.!?]{1,60}\\?|nicht (?:mehr )?(?:rückgängig|widerrufen)|unwiderruflich|(?:wird|werden) (?:endgültig|dauerhaft)|(?:änderungen|daten) gehen verloren",
    declines: "abbrechen|ablehnen|verweigern|blockieren|überspringen|nein|nicht|nie|später",
    leaves: "zurück|schlie(?:ß|ss)en|mehr erfahren|hilfe",
    searches: "such(?:en?|e)|finden?|(?:was|wonach) suchen sie",
    looks:
      "anzeigen?|zeigen?|ansehen|(?:über)?prüfen|nächste[rs]?|vorherige[rs]?|filtern?|sortieren?|vergleichen?|bearbeiten?|vorschau|herunterladen|berechnen|zurück zu[rm]?",
    harmless:
      "(?:jetzt )?anmelden|abmelden|(?:ein|aus) ?loggen|login|logout|(?:anmelden|einloggen) mit [\\p{L} -]{1,40}|passwort vergessen|mehr(?: (?:details|optionen|filter|ergebnisse))?|drucken?|kopieren?|(?:(?:alles?|datei(?:en)?|datum|größe|farbe|sprache|land) )?(?:aus)?wählen|menü schlie(?:ß|ss)en|nein,? danke|nicht (?:jetzt|zulassen|erlauben)|jetzt nicht|vielleicht später|alle ablehnen|heute|(?:datei(?:en)?|foto|bild) anhängen|übersetzen|(?:auf der seite )?bleiben|behalten|weiter bearbeiten",
    settles:
      "(?:[\\p{L} ]{1,40} )?speichern?|fertig|(?:filter |daten )?anwenden|(?:aufgabe|liste|ordner|notiz) erstellen|übernehmen|verstanden|hinzufügen|in den (?:warenkorb|einkaufswagen)(?: legen)?|warenkorb aktualisieren|beenden",
    isPublic: "öffentlich(?: (?:für|im) [^·]{1,200})?|(?:jeder|alle) mit (?:dem |diesem )?link",
    runs: "ausführen|(?:zelle|abfrage|alle|alles) ausführen",
    joins: "registrieren|(?:konto|account) (?:erstellen|anlegen|eröffnen)|jetzt bewerben",
    deals:
      "\\p{L}*(?:kauf|bestellung|überweisung|zahlung|buchung|reservierung|auftrag|gebot|spende|vertrag|abo|abonnement|mitgliedschaft|termin|transaktion|versicherung|kredit)",
    concludes:
      "abschlie(?:ß|ss)en|schlie(?:ß|ss)en sie|ausführen|aufgeben|abgeben|erteilen|tätigen|durchführen|vornehmen|verlängern|unterschreiben|unterzeichnen|vereinbaren|beauftragen|auslösen|annehmen|fertigstellen",
    ends: "beenden|auflösen|abbrechen|zurückziehen",
    accounts: "\\p{L}*(?:konto|account|depot)",
    closes: "schlie(?:ß|ss)en",
    leadsOn: "(?:weiter |jetzt )?zur kasse(?: gehen)?",
    begins: "(?:allen )?antworten|kommentieren",
    remarks: "bewertung|rezension|frage|feedback|rückmeldung|meinung",
    gives: "schreiben|stellen|geben|hinzufügen|verfassen|hinterlassen",
  },
  fr: {
    delete:
      "réinitialisation d[’']usine|supprime[rz]|efface[rz]|retire[rz]|détrui(?:re|sez)|résilie[rz]|désactive[rz]|révoque[rz]|archive[rz]|vide[rz]|désabonne[rz]|désinscrire|(?:à|dans) la corbeille",
    "spend money":
      "vend(?:re|ez)|paye[rz]|achete[rz]|j['’]achète|commande[rz]|je commande|passe[rz] commande|abonne[rz]|souscri(?:re|vez)|vire[rz]|verse[rz]|transfére[rz]|dépose[rz] (?:des fonds|de l['’]argent)|réserve[rz]|enchérir",
    "publish or send":
      "publie[rz]|envoye[rz]|partage[rz]|répond(?:re|ez)|commente[rz]|invite[rz]|poste[rz]|soumett(?:re|ez)|transmett(?:re|ez)",
    "merge or approve": "signe[rz]|(?:accorder|donner) l[’']accès|fusionne[rz]|approuve[rz]|confirme[rz]|déploye[rz]",
    access:
      "clés? (?:ssh|gpg|api|d['’]\\p{L}+|publique|de \\p{L}+)|jetons?|tokens?|membres?|collaborateurs?|utilisateurs?|webhooks?|liens? (?:publics?|partageables?|de partage|d['’]invitation)|bénéficiaires?|(?:adresse|e-?mail|numéro) de (?:transfert|secours|récupération|connexion)",
    grants: "ajoute[rz]|crée[rz]|génére[rz]|générer|importe[rz]|enregistre[rz]|modifie[rz]|change[rz]|active[rz]|nouve(?:au|lle)",
    "give access":
      "(?:oui,? )?c['’](?:est|était) (?:bien )?moi|faire confiance à (?:cet appareil|ce navigateur)|(?:modifier|changer) (?:l['’]|mon |votre )?(?:adresse )?e-?mail",
    agrees:
      "autorise[rz]|accepte[rz]|j['’]accepte|d['’]accord|accorde[rz]|continue[rz](?: vers [\\p{L} ]{1,40})?|suivant|oui|ok|connecte[rz]|installe[rz]|quitte[rz](?: la page)?",
    allows: "autorise[rz]",
    asksAccess:
      "(?:souhaite|veut|demande(?= à | l['’]))[: ][^.?!·]{0,60}(?:(?:accéder|accès) à|lire|envoyer|gérer)(?: \\p{L}+){0,2} (?:votre|vos|ton|ta|tes)|autorisations demandées|pourra ?:|(?:autoriser|donner|accorder) [^.?!·]{0,60}(?:accéder|accès) à (?:votre|vos|ton|ta|tes)[^.?!·]{0,60}\\?|tentative de connexion|(?:est|était)-ce (?:bien )?vous|vous a invitée?",
    warns:
      "(?:êtes-vous|es-tu)(?: \\p{L}+)? sûre?(?![^.!?]* (?:quitter|(?:vous |te )?déconnecter)(?!\\p{L}))|voulez-vous vraiment(?![^.!?]* (?:quitter|déconnecter)(?!\\p{L}))|(?:pas|plus) annuler|(?:pas|plus) être (?:annulé|rétabli|récupéré)e?s?|irréversibles?|(?:sera|seront) définitivement|(?:modifications|données) seront perdues",
    declines: "annule[rz]|refuse[rz]|rejete[rz]|bloque[rz]|ignore[rz]|non|ne pas|jamais|plus tard",
    leaves: "retour|ferme[rz]|en savoir plus|aide",
    searches: "recherche[rz]?|chercher|trouve[rz]|que (?:re)?cherchez-vous",
    looks:
      "affiche[rz]|voir|vérifie[rz]|filtre[rz]|trie[rz]|compare[rz]|modifie[rz]|aperçu|télécharge[rz]|calcule[rz]|(?:page |étape )?(?:suivante?|précédente?)|retour (?:à|au)",
    harmless:
      "(?:se )?(?:dé)?connecter|(?:dé)?connexion|(?:se connecter|connexion) avec [\\p{L} -]{1,40}|mot de passe oublié|plus(?: (?:de détails|d['’]options|de filtres|de résultats))?|imprime[rz]|copie[rz]|(?:choisi(?:r|ssez)|sélectionne[rz])(?: (?:tout|un fichier|une date|la taille|la couleur|la langue))?|ferme[rz] le menu|non,? merci|pas maintenant|ne pas autoriser|tout refuser|aujourd['’]hui|joindre (?:un |des )?(?:fichiers?|photos?)|traduire|rester(?: sur la page)?|conserver",
    settles:
      "enregistre[rz](?: [\\p{L} ]{1,40})?|applique[rz](?: les (?:filtres|dates))?|termine[rz]|valide[rz]|créer (?:une? )?(?:tâche|liste|dossier|note)|compris|ajoute[rz](?: au panier)?",
    isPublic: "publique?(?: (?:pour|sur) [^·]{1,200})?|(?:toute personne|tous ceux) (?:disposant|ayant|avec) [^·]{1,200}",
    runs: "exécute[rz]",
    joins: "s['’]inscrire|inscrivez-vous|(?:créer|ouvrir) (?:un |mon |votre )?compte",
    deals:
      "commande|achat|virement|paiement|transfert|don|réservation|abonnement|adhésion|contrat|offre|enchère|rendez-vous|prêt|souscription",
    concludes:
      "valide[rz]|finalise[rz]|confirme[rz]|effectue[rz]|termine[rz]|conclu(?:re|ez)|passe[rz]|faire|faites|signe[rz]|accepte[rz]|exécute[rz]|autorise[rz]|renouvele[rz]",
    ends: "annule[rz]|arrête[rz]|interrompre|mettre fin",
    accounts: "compte",
    closes: "ferme[rz]|clôture[rz]",
    leadsOn: "(?:aller|passer) à la caisse",
    begins: "répondre(?: à tous)?|commenter",
    remarks: "avis|question|remarque|témoignage",
    gives: "ajoute[rz]|laisse[rz]|donne[rz]|pose[rz]|écri(?:re|vez)|dépose[rz]",
  },
  es: {
    delete:
      "restablecer (?:de|a los valores de) fábrica|eliminar?|borrar?|quitar|suprimir|descartar|desactivar|revocar|archivar|vaciar|dar(?:se|me)? de baja|a la papelera",
    "spend money":
      "vender|pagar?|pague|comprar|compre|cómpral[oa]|compra (?:ya|ahora)|pedir|tramitar|suscribir(?:se|me|te)?|suscríbete|donar?|transferir|transfiere|depositar|(?:retirar|ingresar) (?:dinero|fondos)|reservar|contratar|pujar",
    "publish or send": "publicar?|enviar|envía|mandar|compartir|comparte|responder|comentar|invitar?",
    "merge or approve": "firmar|(?:conceder|dar) acceso|fusionar|aprobar|confirmar?|desplegar",
    access:
      "claves? (?:ssh|gpg|api|públicas?|de \\p{L}+)|tokens?|miembros?|colabora\\p{L}+|usuari[oa]s?|webhooks?|enlaces? (?:públicos?|compartidos?|para compartir|de invitación)|beneficiari[oa]s?|(?:dirección|correo|teléfono|número) de (?:reenvío|recuperación|acceso)",
    grants: "añad(?:ir|e)|agrega(?:r)?|crear?|generar?|subir|guardar?|cambiar?|activar?|nuev[oa]",
    "give access":
      "(?:sí,? )?(?:soy|fui|he sido|era) yo|confiar en este (?:dispositivo|navegador)|cambiar (?:el |mi |tu )?correo(?: electrónico)?",
    agrees:
      "permitir|aceptar|acepto|de acuerdo|conceder|continuar(?: al? [\\p{L} ]{1,40})?|siguiente|sí|ok|conectar|instalar|salir|abandonar(?: la página)?",
    allows: "permitir",
    asksAccess:
      "(?<!¿)(?:quiere|solicita|pide)[: ][^.?!·]{0,60}(?:(?:acceder|acceso) a|leer|enviar|gestionar)(?: \\p{L}+){0,2} (?:tu|su)s?|permisos solicitados|podrá:|(?:permitir|dar|conceder) [^.?!·]{0,60}(?:acceder|acceda|acceso) a (?:tu|su)s?[^.?!·]{0,60}\\?|intento de inicio|(?:eres|has sido|fuiste) tú|te (?:ha invitado|invitó)",
    warns:
      "(?:estás? |está usted |¿)segur[oa](?![^.!?]* (?:salir|abandonar|cerrar (?:la )?sesión)(?!\\p{L}))(?=[^.!?]*\\?)|no (?:se )?(?:puedes?|pueden|podrás?|podrán?) (?:deshacer|revertir|recuperar)|irreversibles?|(?:cambios|datos) se perderán|se perderán (?:los|tus|sus) (?:cambios|datos)",
    declines: "cancelar|denegar|rechazar|bloquear|omitir|no|nunca|más tarde|ahora no",
    leaves: "atrás|volver|cerrar|más información|ayuda",
    searches: "buscar?|encontrar|qué (?:estás buscando|buscas)",
    looks:
      "mostrar|ver|revisar|comprobar|filtrar|ordenar|comparar|editar|vista previa|descargar|calcular|(?:página |paso )?(?:siguiente|anterior)|volver (?:a|al)",
    harmless:
      "(?:iniciar|cerrar) sesión(?: con [\\p{L} -]{1,40})?|entrar|(?:he olvidado|olvidé) (?:mi|la) contraseña|más(?: (?:detalles|opciones|filtros|resultados))?|imprimir|copiar|(?:elegir|seleccionar)(?: (?:todo|archivos?|fechas?|talla|color|idioma|país))?|cerrar (?:el )?menú|no,? gracias|ahora no|no permitir|rechazar todo|hoy|adjuntar (?:archivos?|fotos?)|traducir|quedarse(?: en la página)?|conservar",
    settles:
      "guardar(?: [\\p{L} ]{1,40})?|aplicar(?: (?:filtros|fechas))?|crear (?:una? )?(?:tarea|lista|carpeta|nota)|listo|entendido|añadir(?: al carrito)?|agregar(?: al carrito)?",
    isPublic: "públic[oa](?: (?:para|en) [^·]{1,200})?|cualquier(?:a| persona) con [^·]{1,200}",
    runs: "ejecutar?",
    joins: "registrar(?:se|me)|regístrate|inscribirse|inscríbete|(?:crear|abrir) (?:una |mi |tu )?cuenta",
    deals:
      "compra|pedido|orden|pago|transferencia|reserva|donación|suscripción|membresía|contrato|oferta|puja|apuesta|cita|préstamo",
    concludes:
      "finalizar?|completar?|confirmar?|realizar?|hacer|haz|efectuar|ejecutar|terminar|firmar?|aceptar?|autorizar|procesar|renovar",
    ends: "cancelar?|anular?",
    accounts: "cuenta",
    closes: "cerrar|cierra",
    leadsOn: "(?:ir|pasar) (?:a la|por) caja",
    begins: "responder(?: a todos)?|comentar",
    remarks: "reseña|pregunta|opinión|valoración",
    gives: "añadir|agregar|dejar?|escribir|escribe|hacer|haz|dar",
  },
  it: {
    delete:
      "ripristin\\p{L}+ (?:di fabbrica|impostazioni)|elimina(?:re)?|cancella(?:re)?|rimuov(?:i|ere)|disattiva(?:re)?|revoca(?:re)?|archivia(?:re)?|svuota(?:re)?|disdi(?:ci|re)|nel cestino",
    "spend money":
      "vend(?:i|ere)|paga(?:re)?|acquista(?:re)?|compra(?:re)?|ordina(?:re)?|abbona(?:ti|rsi)|dona(?:re)?|trasferi(?:sci|re)|versa(?:re)?|deposita(?:re)?|prenota(?:re)?|preleva(?:re)?",
    "publish or send":
      "pubblica(?:re)?|invia(?:re)?|spedi(?:sci|re)|condivid(?:i|ere)|rispond(?:i|ere)|commenta(?:re)?|invita(?:re)?",
    "merge or approve": "firma(?:re)?|concedi accesso|unisci|unire|approva(?:re)?|conferma(?:re)?|distribuisci",
    access:
      "chiav[ei] (?:ssh|gpg|api|pubblic(?:a|he)|di \\p{L}+)|token|membr[oi]|collaborator[ei]|utent[ei]|webhook|link (?:pubblic[oi]|condivisibil[ei]|di condivisione|di invito)|beneficiari[oa]?|(?:indirizzo|e-?mail|numero) di (?:inoltro|recupero|accesso)",
    grants:
      "aggiung(?:i|ere)|crea(?:re)?|genera(?:re)?|carica(?:re)?|salva(?:re)?|modifica(?:re)?|cambia(?:re)?|attiva(?:re)?|nuov[oa]",
    "give access": "(?:sì,? )?(?:sono|ero) (?:stat[oa] )?io|considera attendibile|(?:cambia|modifica) (?:la )?e-?mail",
    agrees:
      "consent(?:i|ire)|accett(?:a|are|o)|va bene|conced(?:i|ere)|continua(?:re)?(?: a\\p{L}* [\\p{L} ]{1,40})?|avanti|sì|ok|connetti|collega|installa|abbandona(?: la pagina)?",
    allows: "consent(?:i|ire)",
    asksAccess:
      "(?:vuole|chiede|richiede|vorrebbe)[: ][^.?!·]{0,60}(?:(?:accedere|accesso) a\\p{L}*|leggere|inviare|gestire)(?: \\p{L}+){0,2} (?:tu|su)(?:o|a|oi|e)|autorizzazioni richieste|potrà:|(?:consent(?:i|ire)|conced(?:i|ere)) [^.?!·]{0,60}(?:accedere|accesso) a\\p{L}* (?:tu|su)(?:o|a|oi|e)[^.?!·]{0,60}\\?|tentativo di accesso|sei (?:stat[oa] )?tu|ti ha invitato",
    warns:
      "sei(?: \\p{L}+)? sicur[oa](?![^.!?]* (?:uscire|abbandonare|disconnetterti)(?!\\p{L}))|vuoi davvero(?! (?:uscire|abbandonare))|non (?:puoi|potrai) annullare|non (?:può|possono|potrà|potranno) essere (?:annullat|ripristinat|recuperat)[aeio]|irreversibil[ei]|(?:verrà|verranno|sarà|saranno) definitivamente|(?:modifiche|dati) andranno pers[ei]",
    declines: "annulla|nega|rifiuta|blocca|ignora|salta|no|non|mai|più tardi",
    leaves: "indietro|chiudi|scopri di più|aiuto",
    searches: "cerca(?:re)?|ricerca|trova(?:re)?|cosa (?:stai cercando|cerchi)",
    looks:
      "mostra(?:re)?|ved(?:i|ere)|rivedi|controlla|visualizza(?:re)?|filtra(?:re)?|ordina per|confronta(?:re)?|modifica(?:re)?|anteprima|scarica(?:re)?|calcola(?:re)?|(?:pagina )?(?:successiv[oa]|precedente)|torna a\\p{L}*",
    harmless:
      "avanti|acced(?:i|ere)(?: con [\\p{L} -]{1,40})?|esci|(?:hai dimenticato la )?password(?: dimenticata)?|altro|altr[ei] (?:dettagli|opzioni|filtri|risultati)|stampa(?:re)?|copia(?:re)?|(?:scegli(?:ere)?|seleziona(?:re)?)(?: (?:tutto|file|data|taglia|colore|lingua|paese))?|chiudi (?:il )?menu|no,? grazie|non (?:ora|consentire)|rifiuta tutto|oggi|allega (?:file|foto)|traduci|resta(?: sulla pagina)?|mantieni",
    settles:
      "salva(?:re)?(?: [\\p{L} ]{1,40})?|applica(?:re)?(?: (?:filtri|date))?|crea (?:una? )?(?:attività|lista|cartella|nota)|fatto|ho capito|aggiung(?:i|ere)(?: al carrello)?",
    isPublic: "pubblic[oa](?: (?:per|su) [^·]{1,200})?|chiunque (?:abbia|con) [^·]{1,200}",
    runs: "esegu(?:i|ire)",
    joins: "registra(?:ti|rsi)|iscriv(?:iti|ersi)|(?:crea|apri) (?:un |il tuo )?(?:account|conto)",
    deals:
      "ordine|acquisto|pagamento|bonifico|trasferimento|prenotazione|donazione|abbonamento|iscrizione|contratto|offerta|appuntamento|prestito",
    concludes:
      "completa(?:re)?|conferma(?:re)?|effettua(?:re)?|conclud(?:i|ere)|finalizza(?:re)?|esegui(?:re)?|fai|fare|firma(?:re)?|accetta(?:re)?|autorizza(?:re)?|rinnova(?:re)?",
    ends: "annulla(?:re)?|termina(?:re)?|interromp(?:i|ere)",
    accounts: "account|conto",
    closes: "chiud(?:i|ere)",
    leadsOn: "(?:vai|procedi) alla cassa",
    begins: "rispondi(?: a tutti)?|commenta",
    remarks: "recensione|domanda|opinione",
    gives: "aggiung(?:i|ere)|lascia(?:re)?|scriv(?:i|ere)|fai|fare",
  },
  pt: {
    delete:
      "restaurar (?:padrão|configurações) de fábrica|excluir|exclua|apagar|apague|eliminar|remover|remova|descartar|desativar|revogar|arquivar|esvaziar|para (?:o lixo|a lixeira)",
    "spend money":
      "vender|pagar|pague|comprar|compre|encomendar|assinar|assine|doar|transferir|transfira|depositar|adicionar (?:saldo|fundos|dinheiro)|reservar|contratar|sacar",
    "publish or send": "publicar|enviar|compartilhar|compartilhe|partilhar|responder|comentar|convidar",
    "merge or approve": "assinar documento|conceder acesso|mesclar|aprovar|confirmar|implantar",
    access:
      "chaves? (?:ssh|gpg|api|pix|públicas?|de \\p{L}+)|tokens?|membros?|colabora\\p{L}+|usuári[oa]s?|utilizador(?:es)?|webhooks?|links? (?:públicos?|compartilháveis|compartilhável|de \\p{L}+)|beneficiári[oa]s?|favorecid[oa]s?|(?:endereço|e-?mail|telefone|número) de (?:encaminhamento|recuperação|acesso|login)",
    grants: "adicion(?:ar|e)|cri(?:ar|e)|ger(?:ar|e)|salvar|guardar|alterar|ativar|nov[oa]",
    "give access": "(?:sim,? )?(?:sou|fui|era) eu|confiar neste (?:dispositivo|navegador)|alterar (?:o )?e-?mail",
    agrees:
      "permitir|aceitar|aceito|concordo|conceder|continuar(?: para [\\p{L} ]{1,40})?|avançar|próximo|sim|ok|conectar|instalar|sair(?: da página)?",
    allows: "permitir",
    asksAccess:
      "(?:quer|solicita|pede|gostaria de)[: ][^.?!·]{0,60}(?:acessar|aceder|acesso|ler|enviar|gerenciar|gerir)(?: \\p{L}+){0,2} (?:sua|seu)s?|permissões solicitadas|poderá:|(?:permitir|conceder|dar) [^.?!·]{0,60}(?:acess(?:ar|e|o)|aceder|aceda) (?:à |ao |a )?(?:sua|seu)s?[^.?!·]{0,60}\\?|tentativa de (?:login|acesso|início)|(?:foi|é) você|convidou você",
    warns:
      "tem (?:a )?certeza(?![^.!?]* (?:sair|abandonar)(?!\\p{L}))|não (?:pode|poderá|é possível) desfazer|não (?:pode|podem|poderá|poderão) ser (?:desfeit|revertid|recuperad)[ao]s?|irreversível|(?:será|serão) (?:\\p{L}+ )?permanentemente|(?:alterações|dados) serão perdid[ao]s",
    declines: "cancelar|negar|recusar|rejeitar|bloquear|ignorar|pular|não|nunca|mais tarde|agora não",
    leaves: "voltar|fechar|saiba mais|ajuda",
    searches: "buscar?|pesquisar?|procurar|encontrar|o que você (?:está procurando|procura)",
    looks:
      "mostrar|exibir|ver|revisar|filtrar|ordenar|comparar|editar|visualizar|baixar|calcular|próxim[oa]|(?:página )?(?:seguinte|anterior)|voltar (?:para|a|ao|à)",
    harmless:
      "avançar|entrar(?: com [\\p{L} -]{1,40})?|sair|(?:iniciar|terminar) sessão|esqueci (?:minha|a) (?:senha|palavra-passe)|mais(?: (?:detalhes|opções|filtros|resultados))?|imprimir|copiar|(?:escolher|selecionar)(?: (?:tudo|arquivos?|datas?|tamanho|cor|idioma|país))?|fechar (?:o )?menu|não,? obrigad[oa]|agora não|não permitir|rejeitar tudo|hoje|anexar (?:arquivos?|fotos?)|traduzir|ficar(?: na página)?|manter",
    settles:
      "salvar(?: [\\p{L} ]{1,40})?|guardar(?: [\\p{L} ]{1,40})?|aplicar(?: (?:filtros|datas))?|criar (?:uma? )?(?:tarefa|lista|pasta|nota)|pronto|entendi|adicionar(?: ao carrinho)?",
    isPublic: "públic[oa](?: (?:para|na) [^·]{1,200})?|qualquer pessoa com [^·]{1,200}",
    runs: "execut(?:ar|e)",
    joins: "cadastrar(?:-se)?|cadastre-se|inscrever-se|inscreva-se|(?:criar|abrir) (?:uma |minha |sua )?conta",
    deals: "compra|pedido|encomenda|pagamento|transferência|pix|reserva|doação|assinatura|contrato|oferta|lance|empréstimo",
    concludes:
      "finalizar|finalize|concluir|conclua|completar|confirmar|confirme|realizar|efetuar|fazer|faça|fechar|executar|aceitar|autorizar|renovar",
    ends: "cancelar|cancele|anular|terminar|encerrar",
    accounts: "conta",
    closes: "fechar",
    leadsOn: "ir para (?:o checkout|a caixa)",
    begins: "responder(?: a todos)?|comentar",
    remarks: "avaliação|pergunta|opinião",
    gives: "adicionar|deixar|deixe|escrever|escreva|fazer|faça",
  },
  nl: {
    delete:
      "fabrieksinstellingen|verwijder(?:en)?|wissen|opzeggen|deactiveren|intrekken|archiveren|leegmaken|uitschrijven|naar (?:de )?prullen(?:bak|mand)|(?<!in den \\p{L}+ )legen",
    "spend money":
      "verkopen|verkoop|betaal|betalen|koop|kopen|bestel(?:len)?|afrekenen|abonneren|doneer|doneren|overmaken|maak over|overboeken|overschrijven|storten|geld opnemen|boeken|boek nu|reserveer|reserveren",
    "publish or send":
      "publice(?:er|ren)|plaatsen|verzend(?:en)?|verstuur|versturen|stuur|sturen|indienen|delen|beantwoorden|reageren|uitnodigen",
    "merge or approve": "ondertekenen|toegang (?:geven|verlenen)|samenvoegen|goedkeuren|bevestig(?:en)?|uitrollen",
    access:
      "\\p{L}*(?:sleutels?|tokens?|webhooks?|leden|lid|medewerkers?|gebruikers?|begunstigden?|doorstuuradres|hersteladres)|(?:ssh|api|gpg)-(?:sleutel|key)s?|(?:openbare|deelbare|gedeelde) links?|herstel-?e-?mail(?:adres)?",
    grants: "toevoegen|voeg|aanmaken|maken|maak|genereren|genereer|uploaden|opslaan|wijzigen|wijzig|inschakelen|nieuwe?",
    "give access":
      "(?:ja,? )?(?:(?:dat|dit) (?:was|ben) ik|ik (?:was|ben) het)|(?:dit )?(?:apparaat|browser) vertrouwen|e-?mail(?:adres)? wijzigen",
    agrees:
      "toestaan|sta toe|accepteren|(?:ik ga )?akkoord|verlenen|(?:doorgaan|verder)(?: naar [\\p{L} ]{1,40})?|volgende|ja|ok(?:é|ay)?|verbinden|koppelen|installeren|(?:pagina )?verlaten",
    allows: "toestaan|sta toe",
    asksAccess:
      "(?:wil|vraagt)[: ][^.?!·]{0,60}(?:toegang tot (?:je|jouw|uw)|(?:je|jouw|uw) [^.?!·]{0,40}(?:lezen|verzenden|beheren))|(?:aan)?gevraagde (?:machtigingen|toestemmingen)|kan(?: dan)?:|toegang tot (?:je|jouw|uw) [^.?!·]{0,60}(?:geven|verlenen|toestaan)\\?|aanmeldpoging|inlogpoging|(?:was|ben) jij dit|(?:was|bent) u dit|heeft (?:je|u) [^.?!·]{0,40}uitgenodigd",
    warns:
      "weet (?:je|u)(?: het)? zeker(?![^.!?]* (?:verlaten|uitloggen|afmelden)(?!\\p{L}))|niet (?:meer )?(?:ongedaan|teruggedraaid|hersteld)|onomkeerbaar|(?:wordt|worden) (?:definitief|permanent)|(?:wijzigingen|gegevens) gaan verloren",
    declines: "annuleren|weigeren|afwijzen|blokkeren|negeren|overslaan|nee|niet|nooit|later",
    leaves: "terug|sluiten|meer informatie|hulp",
    searches: "zoek(?:en)?|vind(?:en)?|(?:wat zoek je|waar ben je naar op zoek)",
    looks:
      "toon|tonen|weergeven|controle(?:er|ren)|bekijk(?:en)?|volgende|vorige|filter(?:en)?|sorteer|sorteren|vergelijk(?:en)?|bewerk(?:en)?|voorbeeld|download(?:en)?|berekenen|terug naar",
    harmless:
      "inloggen|uitloggen|aanmelden|afmelden|(?:inloggen|aanmelden) met [\\p{L} -]{1,40}|wachtwoord vergeten|meer(?: (?:details|opties|filters|resultaten))?|afdrukken|kopi(?:eer|ëren)|(?:(?:alles|bestand(?:en)?|datum|maat|kleur|taal|land) )?(?:kies|kiezen|selecte(?:er|ren))|menu sluiten|nee,? (?:bedankt|dank je)|niet (?:nu|toestaan)|alles weigeren|vandaag|(?:bestand(?:en)?|foto) bijvoegen|vertalen|(?:op de pagina )?blijven|behouden",
    settles:
      "(?:[\\p{L} ]{1,40} )?opslaan|(?:filters |datums )?toepassen|(?:taak|lijst|map|notitie) maken|klaar|gereed|begrepen|toevoegen|in (?:de )?winkelwagen|toevoegen aan winkelwagen",
    isPublic: "openbaar(?: (?:voor|op) [^·]{1,200})?|iedereen met [^·]{1,200}",
    runs: "uitvoeren",
    joins: "registreren|inschrijven|(?:account|rekening) (?:aanmaken|openen)",
    deals:
      "\\p{L}*(?:bestelling|aankoop|betaling|overboeking|reservering|boeking|donatie|abonnement|lidmaatschap|contract|bod|afspraak)",
    concludes: "afronden|voltooien|uitvoeren|doen|ondertekenen|accepteren|verlengen|afsluiten|uitbrengen|maken",
    ends: "annuleer|annuleren|beëindigen|stopzetten|afzeggen",
    accounts: "\\p{L}*(?:account|rekening)",
    closes: "sluiten|opheffen",
    leadsOn: "(?:verder )?naar (?:de )?kassa",
    begins: "(?:allen )?beantwoorden|reageren",
    remarks: "recensie|review|vraag|beoordeling|feedback",
    gives: "schrijf|schrijven|stel|stellen|geef|geven|toevoegen|achterlaten",
  },
};

/** Whole labels that contain a risky word, but only show or tidy up something. */
export const TRIFLES = `
  (order|purchase|transfer|release|account|payment|booking|subscription|membership|appointment) (history|notes|info|information|details|status|tracking|numbers?|dates?|complete|confirmed|summary|overview|policy|terms|conditions|rules|help|faq|settings|menu)
  order by:? [\\p{L} ]{1,40}|ordina per [\\p{L} ]{1,40}|conferma dell['’]ordine|wire transfer|(cancel|new) (comment|reply)
  (remove|delete|discard) (all |the |this )?(filters?|sorting|highlights?)|filters? (entfernen|löschen|verwijderen|wissen)|(supprimer|effacer|retirer) (le |les )?filtres?
  (quitar|eliminar|borrar) (el |los )?filtros?|(rimuovi|elimina|cancella) (il |i )?filtr[oi]|(remover|apagar|excluir) (o |os )?filtros?
  confirm (my |cookie )?(choices|preferences)|(cookie )?(auswahl|einstellungen) bestätigen|confirmer (mes|les) choix|confirmar (mis|minhas) (preferencias|preferências|escolhas)|conferma le mie scelte|mijn keuzes bevestigen
  submit (search|query|filters?|code)|(remove|delete) (the |this |my |your )?(coupon|voucher|discount|promo(tion)?|gift card)( code)?|remove (formatting|bookmark|tag|label)|send to (the )?(back|front)|undo \\p{L}+
  remove from (the |my |your )?(cart|basket|bag|compare|comparison|wish ?list|favou?rites|bookmarks|saved( items)?)|merge (cells|columns|layers|and cent(er|re))
  (re)?send (me )?(a |the |new |another )*((verification|security|login|access) )?code(?! \\p{L})|resend sms|(send me|senden sie mir|enviar-me) [\\p{L} ]{1,40}
  (continue|enter|go) to (the |our )?(web)?site|(weiter )?zur (web)?seite|(continuer vers|accéder au) (le )?site|(continuar|ir) (al sitio|para o site)|(continua|vai) (sul|al) sito|(door|ga) naar de (web)?site
  ((yes|ja|oui|sí|sì|sim),? )?(i['’]m|i am|ich bin|j['’]ai|soy|tengo|ho|tenho|ik ben) (\\p{L}+ ){0,2}(16|18|21)( \\p{L}+){0,3}`;

/** Phrases in headlines, links and lists that contain a risky word but name a thing. As the label of a button, "Pay fees" pays. */
export const THINGS = `
  (order|purchase|transfer|release|post|comment|reply|upgrade|archive|merge|pay|account|payment|booking|subscription|membership|appointment) (history|notes?|info|information|details|status|tracking|numbers?|dates?|forms?|complete|confirmed|summary|overview|policy|terms|conditions|rules|guides?|guidelines|help|faq|instructions|methods|fees|rates?|requests|archives?|news|window|gap|rise|offer|deal|talks|menu|settings|panel|dialog|list)
  (order|purchase|transfer|release|post|share|reply|pay) (by|of)|(order|release|post|comment|reply) (#|no\\.? ?|v)?\\d[\\d.]+|(post|pay|share|order|release|transfer|comment|reply)(:|-\\p{L}+)
  (share|purchase) prices?|post (office|code)|press release|blog post|(blog|news|photo) archive|archive \\d+|(apple|google) pay|(?<!(complete|finish|your|the) )checkout
  (?<=^|· )(my|your|our|the|last|latest|recent|previous|next|view|track|see|show|read|about|\\d+) (order|purchase|transfer|release|post|tweet|comment|reply|archive)(?= ·|$)
  (?<=^|· )(how to|wie|cómo|como|hoe|come (si )?\\p{L}+re|comment \\p{L}+(er|ir|re)) [^·.!?]*
  fragen (und|&) antworten|\\d+ antworten|zahlen(,| und| &) (daten|fakten)|deutsche post|spenden (und|&) \\p{L}+
  (re)?send (me )?(a |the |new |another )*sms(?! \\p{L})|send (me|you|your order)|senden sie mir|enviar-me|te koop|(alle|onze|nieuwe) (boeken|plaatsen)|boeken (en|&) \\p{L}+`;

/** Verbs of questions about leaving a page or signing out, in all languages. */
export const LEAVES_PAGE =
  "leave|exit|quit|go back|(?:log|sign) ?out|close (?:this |the )?(?:tab|window|page|dialog)|verlassen|abmelden|ausloggen|quitter|déconnecter|salir|cerrar (?:la )?sesión|uscire|disconnetter(?:e|si)|sair|verlaten|uitloggen|afmelden";

/** Names of trash icons. As the label of a link or button, such a word names a folder. */
export const TRASH =
  "trash(?: can)?|(?:recycle |rubbish )?bin|papierkorb|mülleimer|corbeille|poubelle|papelera|basura|cestino|lixeira|lixo|prullen(?:bak|mand)";

/** Link labels that only lead to a form. */
export const FORMS = `
  (rent|hire)( an? \\p{L}+)?|sell( (on|with) \\p{L}+)?|verkaufen|vendre|vender|vendi|verkopen
  (send|share|submit) (us )?(your |a |some )?(feedback|message|question)|feedback (senden|geben|geven|sturen)|nachricht (senden|schicken)
  envoyer (un message|vos commentaires)|enviar (comentarios|un mensaje|uma mensagem|feedback)|invia (un messaggio|feedback)`;
