/*
 * Renders a model's card, and exports its heading and specification list for the product cards,
 * which have the same look.
 */
import type { ModelCard as Model, Spec } from "../../../common/product-facts.ts";

/**
 * The test expects this number for a full grid, so change both together.
 */
const CELLS = 136;

/** The number of cells for the model's active parameters: at least one if it has any. */
export function activeCells(params: Model["params"]): number {
  if (!params || params.activeB <= 0 || params.totalB <= 0) return 0;
  // A share of 0.01 in 900 rounds to 0 and is raised to 1, while 20 in 10 would give 272 and is
  // cut to 136.
  return Math.min(CELLS, Math.max(1, Math.round((params.activeB / params.totalB) * CELLS)));
}

export function ModelCard({ model: { name, tag, blurb, colour, params, specs } }: { model: Model }) {
  // Used twice: it fills the cells, and at zero it also hides the figure for active parameters.
  const active = activeCells(params);
  return (
    <article className="landing-card" style={{ "--series": colour } as React.CSSProperties}>
      <CardHead name={name} tag={tag} blurb={blurb} />
      {params && (
        <div className="landing-cells" aria-hidden="true">
          {Array.from({ length: CELLS }, (_, index) => (
            <i key={index} data-active={index < active || undefined} />
          ))}
        </div>
      )}
      <SpecList specs={specs}>
        {params && (
          <div>
            <dt>Parameters</dt>
            <dd className="landing-params">
              <span>{params.total}</span>
              {params.active && active > 0 && <span data-active>{params.active}</span>}
            </dd>
          </div>
        )}
      </SpecList>
    </article>
  );
}

export function CardHead({ name, tag, blurb }: { name: string; tag?: string; blurb: string }) {
  return (
    <header>
      <h3>
        {name} {tag && <span className="landing-tag">{tag}</span>}
      </h3>
      <p>{blurb}</p>
    </header>
  );
}

/**
 * Children come before the specs, and must be rows for a dl. Labels are keys, so they must differ
 * within a list.
 */
export function SpecList({ specs, children }: { specs: Spec[]; children?: React.ReactNode }) {
  return (
    <dl className="landing-specs">
      {children}
      {specs.map(({ label, value }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
