/** Monthly plans, cheapest first. Used by the pages and the server. */
export const PLANS = [
  { id: "free", label: "Free", pricePaise: 0, monthlyCredits: 30_000_000 },
  { id: "starter", label: "Starter", pricePaise: 59_900, monthlyCredits: 50_000_000 },
  { id: "pro", label: "Pro", pricePaise: 209_900, monthlyCredits: 100_000_000 },
  { id: "studio", label: "Studio", pricePaise: 599_900, monthlyCredits: 250_000_000 },
] as const;
export const TEAM_SEAT_PAISE = 49_900;
export const TOP_UP = { credits: 10_000_000, pricePaise: 34_900 };
