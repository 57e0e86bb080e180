/** A plan and its credits, in the few letters that the top bar has room for. */
export const PLAN_LABELS = { free: "Free plan", starter: "Starter plan", pro: "Pro plan", studio: "Studio plan" } as const;

/** A plan that this studio doesn't know is called by its own id. */
export const planLabel = (plan: string) =>
  PLAN_LABELS[plan as keyof typeof PLAN_LABELS] ?? `${plan.charAt(0).toUpperCase()}${plan.slice(1)} plan`;

/** A number of credits as "9,999", "12.3K" or "2M". */
export function formatCredits(credits: number): string {
  if (!(credits > 0)) return "0";
  const tenths = (value: number) => String(Math.round(value * 10) / 10);
  if (credits < 10_000) return Math.round(credits).toLocaleString();
  if (credits < 100_000) return `${tenths(credits / 1_000)}K`;
  if (credits < 1_000_000) return `${Math.round(credits / 1_000)}K`;
  return `${tenths(credits / 1_000_000)}M`;
}
