/*
 * Lets the user search for domains, pay for one, renew bought ones and edit the registrant
 * details. A search fills `offers`; Buy either starts `purchase` at once or first opens the
 * registrant form, whose `save` stores the details and then goes on to the same `purchase`.
 * Searches and saves run through useAsyncAction and payments through useCheckout, and `locked`
 * joins the two. The shop state comes from the `domainShop` query, which is reloaded after a
 * checkout and polled while a payment is still processing.
 */
import { type FormEvent, useEffect, useState } from "react";
import type { DomainOffer, DomainShopState, Registrant } from "../../../../server-api/index.ts";
import { formatRupees } from "../../../common/amounts.ts";
import { useCheckout } from "../../account/checkout.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast, Button, Field, Search, TextInput } from "../../ui/index.ts";
import { DomainLine } from "./domain-line.tsx";
import { describeDomainPurchase } from "./site-labels.ts";
import { useAsyncAction } from "./use-async-action.ts";

/**
 * Drives both the form and the check for unsaved input, so a field that is missing here is neither
 * shown nor tracked. Fields that are `wide` span both columns, and `complete` is the autocomplete
 * token for the browser.
 */
const REGISTRANT_FIELDS: { key: keyof Registrant; label: string; wide?: boolean; placeholder?: string; complete: string }[] = [
  { key: "name", label: "Full name", wide: true, complete: "name" },
  { key: "company", label: "Company (optional)", wide: true, complete: "organization" },
  { key: "email", label: "Email", wide: true, complete: "email" },
  { key: "phoneCountryCode", label: "Country code", placeholder: "91", complete: "tel-country-code" },
  { key: "phone", label: "Phone number", complete: "tel-national" },
  { key: "address", label: "Address", wide: true, complete: "street-address" },
  { key: "city", label: "City", complete: "address-level2" },
  { key: "state", label: "State", complete: "address-level1" },
  { key: "country", label: "Country (2 letters)", placeholder: "IN", complete: "country" },
  { key: "postcode", label: "Postcode", complete: "postal-code" },
];
/**
 * Used until the server knows a registrant. It is also the baseline for unsaved input, so the
 * prefilled "91" and "IN" don't count as typed.
 */
const DEFAULT_REGISTRANT: Registrant = {
  name: "",
  company: "",
  email: "",
  phoneCountryCode: "91",
  phone: "",
  address: "",
  city: "",
  state: "",
  country: "IN",
  postcode: "",
};

/**
 * The component reads this query, the poll refreshes it with `look`, and `save` writes to it with
 * `update`.
 */
const domainShop = defineQuery((api: AccountStub): PromiseLike<DomainShopState | null> => api.getDomainShop(), {
  what: "the domain shop",
  freshFor: 0,
});

/**
 * Defined outside the component to keep its identity. React calls a ref callback again when it
 * gets a different function, so an inline one would scroll the form on every keystroke.
 */
const bringIntoView = (element: HTMLElement | null) => element?.scrollIntoView({ block: "start" });
/** Scrolls to an error message below the offers. */
const show = (element: HTMLElement | null) => element?.scrollIntoView({ block: "nearest" });

/** State of the registrant form: closed, open, or open with unsaved input. */
export type RegistrantForm = "away" | "open" | "typed";

type Props = {
  /**
   * Sent along with a payment, and compared with each bought domain to word its status as "this
   * site".
   */
  siteSlug: string;
  /** Owner of a shared workspace, who alone can buy domains for its sites. Null for the person's own workspace. */
  owner: string | null;
  /**
   * Includes the lock of the surrounding domain section, so nothing can be bought while a domain
   * is being added, checked or removed there.
   */
  disabled: boolean;
  onForm: (state: RegistrantForm) => void;
  /** Called when a domain may have been added to the site. */
  onBought: () => void;
};

/** Shop for domains of a published site. Renders nothing if the server doesn't sell domains. */
export function DomainShop({ siteSlug, owner, disabled, onForm, onBought }: Props) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value: shop, reload } = useQuery(domainShop, authenticatedApi);
  // `paying` holds the key of the running checkout, such as "domain:shop.example", or null.
  const { busy: paying, buy } = useCheckout(authenticatedApi);
  const [text, setText] = useState("");
  // Null before a search and after a completed purchase. An empty array is a search without
  // results, and shows no list.
  const [offers, setOffers] = useState<DomainOffer[] | null>(null);
  const { running, error, setError, run } = useAsyncAction();
  /** Input of the registrant form. It survives Cancel. */
  const [details, setDetails] = useState<Registrant | null>(null);
  /** The registrant form is open. `domain` is null if it was opened without buying a domain. */
  const [form, setForm] = useState<{ domain: string | null } | null>(null);
  const known = shop?.registrant ?? DEFAULT_REGISTRANT;
  // Compares values instead of noting keystrokes: a letter that is typed and deleted again leaves
  // the form "open".
  const isTouched = details !== null && REGISTRANT_FIELDS.some(({ key }) => details[key] !== known[key]);
  // `form` is tested first, because the input outlives Cancel and a closed form must not count as
  // unsaved.
  const formState = !form ? "away" : isTouched ? "typed" : "open";
  // The cleanup reports "away" when the shop disappears, as the parent would otherwise go on
  // treating the form as open. It also runs before each new report.
  useEffect(() => {
    onForm(formState);
    return () => onForm("away");
  }, [formState, onForm]);
  /** The payment is in progress, possibly on an external page. */
  const [awaited, setAwaited] = useState(false);
  // Looks every five seconds, and when the window regains focus, as after a visit to a payment
  // page. Each look refreshes the shop and has the parent reload the site. The cleanup removes
  // both listener and timer, so that a rerun of the effect doesn't leave a second pair behind.
  useEffect(() => {
    if (!awaited) return;
    const look = () => {
      domainShop.look(authenticatedApi, []);
      onBought();
    };
    window.addEventListener("focus", look);
    const timer = setInterval(look, 5_000);
    return () => {
      window.removeEventListener("focus", look);
      clearInterval(timer);
    };
  }, [awaited, authenticatedApi, onBought]);
  // Covers a query that has no value yet as well as a null answer. It has to stay below the hooks.
  if (!shop) return null;
  // Checkouts are tracked apart from `running`, so both must be null before another action can
  // start.
  const locked = disabled || running !== null || paying !== null;

  function search(event: FormEvent) {
    event.preventDefault();
    const name = text.trim();
    if (!name || locked) return;
    // The former offers stay visible until the new ones arrive, and also if the search fails.
    void run("search", async () => setOffers(await authenticatedApi.searchDomains(name)), "The search failed.");
  }
  // Pays for one year of a domain and acts on the `state` of the checkout. "failed" and
  // "cancelled" keep the search, so that the person can try again; other outcomes clear it. The
  // title "is yours" needs "applied" and a new domain, so a renewal or a processing payment shows
  // the returned message or "Payment received."
  async function purchase(domain: string, isRenewal = false) {
    setError("");
    // The first argument must have the form that `payButton` compares with `paying`, or the row
    // wouldn't show its own payment.
    const { state, message } = await buy(`domain:${domain}`, { kind: "domain", domain, years: 1, siteSlug });
    if (state === "failed" || state === "cancelled") {
      if (state === "failed") setError(message ?? "That payment did not go through.");
      // The payment may have succeeded despite the error, or the domain may be sold by now.
      reload();
      onBought();
      // Searches again only if the domain is among the offers, so a failed renewal without a
      // search brings up no list. The results replace all offers; if this search fails, the old
      // ones stay.
      const isOffered = offers?.some((offer) => offer.domain === domain);
      return isOffered && authenticatedApi.searchDomains(domain).then(setOffers, () => {});
    }
    const isNew = state === "applied" && !isRenewal;
    addToast({ title: isNew ? `${domain} is yours` : (message ?? "Payment received."), variant: "success" });
    // Starts the poll for a payment that is still processing. With another successful outcome,
    // such as "applied", it ends an earlier poll.
    setAwaited(state === "processing");
    setOffers(null);
    setText("");
    reload();
    onBought();
  }
  function open(domain: string | null) {
    // Buy brings back what was typed before a Cancel. "Change details" passes null and therefore
    // starts from the known details, as does the first opening, when nothing has been typed.
    setDetails((typed) => (domain ? typed : null) ?? known);
    setForm({ domain });
  }
  async function save(event: FormEvent) {
    event.preventDefault();
    if (locked || !details || !form) return;
    const send = async () => {
      // The answer is the new shop state, so it goes straight into the query without another
      // request.
      const next = await authenticatedApi.setRegistrant(details);
      domainShop.update([], () => next);
    };
    // A failed save leaves the form open with its input and never reaches the payment.
    if (!(await run("save", send, "Could not save the details."))) return;
    setForm(null);
    // `form` is still the value from this render, so its domain can be read although the form was
    // just closed.
    if (form.domain) await purchase(form.domain);
    else addToast({ title: "Details saved", variant: "success" });
  }
  /** Button that pays for a domain. Shows whether the payment is running. */
  function payButton(verb: "Buy" | "Renew", domain: string, onClick: () => void) {
    const isPaying = paying === `domain:${domain}`;
    // While paying, the aria-label is dropped, so that assistive technology reads the visible
    // "Paying…" instead of "Buy shop.example".
    return (
      <Button
        size="small"
        variant={verb === "Renew" ? "quiet" : undefined}
        aria-label={isPaying ? undefined : `${verb} ${domain}`}
        busy={isPaying}
        disabled={!isPaying && locked}
        onClick={onClick}
      >
        {isPaying ? "Paying…" : verb}
      </Button>
    );
  }

  // A bought domain is keyed by name and time of purchase, so that two purchases of the same name
  // stay distinct rows. An offer that is neither available nor taken is listed as "Unknown" and
  // has no button.
  return (
    <section aria-label="Buy a domain" className="mt-3 grid grid-cols-[minmax(0,1fr)] gap-3">
      <div>
        <h3 className="font-medium">Buy a domain</h3>
        <p className="text-small text-ink-soft">
          Prices are per year. A domain you buy here is registered to you, pointed at this site, and attached to it for you.
        </p>
      </div>
      <DomainLine
        label="Name to look for"
        placeholder="yourname"
        value={text}
        onChange={setText}
        onSend={search}
        busy={running === "search"}
        locked={locked}
      >
        {running !== "search" && <Search />}
        Search
      </DomainLine>
      {offers && offers.length > 0 && (
        <ul aria-label="Offers" className="divide-y divide-line rounded-control border border-line">
          {offers.map(({ domain, pricePaise, availability }) => (
            <li key={domain} className="flex h-11 items-center gap-3 pr-1.5 pl-3.5">
              <span className="min-w-0 flex-1 truncate font-medium">{domain}</span>
              <span className="text-ink-soft tabular-nums">{formatRupees(pricePaise)}/yr</span>
              <span className="flex w-24 justify-end">
                {availability === "available" ? (
                  // The server tells collaborators who can buy: don't ask for their details first.
                  payButton("Buy", domain, () => (shop.registrant || owner !== null ? void purchase(domain) : open(domain)))
                ) : (
                  <span className="pr-2 text-ink-soft">{availability === "taken" ? "Taken" : "Unknown"}</span>
                )}
              </span>
            </li>
          ))}
        </ul>
      )}
      {form && details && (
        <form
          ref={bringIntoView}
          aria-label="Registrant"
          onSubmit={save}
          className="grid grid-cols-2 gap-3 rounded-control border border-line p-3.5"
        >
          <p className="col-span-full">
            {form.domain ? (
              <>
                Registries need the registrant’s details before <strong className="font-semibold">{form.domain}</strong> can be
                registered. They are kept for your next purchase.
              </>
            ) : (
              "Your next domain is registered with these details."
            )}
          </p>
          {REGISTRANT_FIELDS.map(({ key, label, wide, placeholder, complete }, index) => (
            <div key={key} className={wide ? "col-span-full" : ""}>
              <Field label={label}>
                <TextInput
                  autoFocus={index === 0}
                  autoComplete={complete}
                  placeholder={placeholder}
                  value={details[key]}
                  disabled={running === "save"}
                  onChange={(event) => setDetails({ ...details, [key]: event.target.value })}
                />
              </Field>
            </div>
          ))}
          <div className="col-span-full flex justify-end gap-2">
            <Button disabled={running === "save"} onClick={() => setForm(null)}>
              Cancel
            </Button>
            <Button variant="primary" type="submit" busy={running === "save"} disabled={running !== "save" && locked}>
              {form.domain ? "Save and pay" : "Save"}
            </Button>
          </div>
        </form>
      )}
      {error && (
        <p ref={show} role="alert" className="text-small text-bad">
          {error}
        </p>
      )}
      {shop.domains.length > 0 && (
        <ul aria-label="Your domains" className="grid gap-1 text-small text-ink-soft">
          {shop.domains.map((bought) => (
            <li key={`${bought.domain} ${bought.boughtAt.valueOf()}`} className="flex min-h-7 items-center gap-1">
              <span className="min-w-0 [overflow-wrap:anywhere]">
                <strong className="font-medium text-ink">{bought.domain}</strong> — {describeDomainPurchase(bought, siteSlug)}
              </span>
              {bought.canRenew && owner === null && payButton("Renew", bought.domain, () => purchase(bought.domain, true))}
            </li>
          ))}
        </ul>
      )}
      {shop.registrant && !form && (
        <p className="flex items-center gap-1 text-small text-ink-soft">
          Domains are registered to {shop.registrant.name}.
          <Button size="small" variant="quiet" disabled={locked} onClick={() => open(null)}>
            Change details
          </Button>
        </p>
      )}
    </section>
  );
}
