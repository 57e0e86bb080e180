/** The product's icon. */
export function VelmoMark({ size = 40, className = "" }: { size?: number; className?: string }) {
  return (
    <svg viewBox="0 0 40 40" width={size} height={size} className={`flex-none text-ink ${className}`} aria-hidden="true">
      <rect width="40" height="40" rx="10" fill="currentColor" />
      <path
        d="M12 11.5 20 28l8-16.5"
        fill="none"
        stroke="var(--ground)"
        strokeWidth="4"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  );
}

/** The wordmark "velmo studio". It is the only text in the serif font at this size. */
export function Wordmark({ name = "velmo", className = "" }: { name?: string; className?: string }) {
  return (
    <span className={`font-serif text-display font-normal tracking-[-0.025em] whitespace-nowrap ${className}`}>
      <b className="font-[650]">{name.toLowerCase()}</b> studio
    </span>
  );
}
