const PLAN_LABELS = { free: "Free", starter: "Starter", pro: "Pro", studio: "Studio" } as const;

/** Plans that this version doesn't know are shown by their id. */
export const planName = (plan: string) =>
  PLAN_LABELS[plan as keyof typeof PLAN_LABELS] ?? `${plan.charAt(0).toUpperCase()}${plan.slice(1)}`;
export const planLabel = (plan: string) => `${planName(plan)} plan`;

/** Formats credits as "9,999", "12.3K" or "2M". */
export function formatCredits(credits: number): string {
  if (!(credits > 0)) return "0";
  const tenths = (value: number) => String(Math.round(value * 10) / 10);
  if (credits < 10_000) return Math.round(credits).toLocaleString();
  if (credits < 100_000) return `${tenths(credits / 1_000)}K`;
  if (credits < 1_000_000) return `${Math.round(credits / 1_000)}K`;
  return `${tenths(credits / 1_000_000)}M`;
}
