/*
 * Draws model scores as an SVG radar, with a legend that decides what is drawn. The state holds
 * ids only: the chosen own model, the legend entry hovered or focused, the pinned entry, and the
 * axis under the pointer. On each render they are looked up in the constant lists of benchmarks.ts
 * to give the series and their emphasis. RadarSeries then turns one series into a polygon and
 * dots, with the same geometry helpers that place rings, spokes and labels.
 */
import { useLayoutEffect, useRef, useState } from "react";
import {
  type AxisId,
  BENCHMARK_AXES,
  BENCHMARK_SERIES,
  CENTRE,
  LABEL_SCORE,
  pointAt,
  pointsThrough,
  type Series,
  scoresOf,
} from "./benchmarks.ts";

/**
 * Scores at which the grid polygons lie. They are drawn from a reversed copy, largest first,
 * because later SVG elements paint over earlier ones. The ring of 20 crosses the upward axis at y
 * 305, and its number stands at 509, 323.
 */
const RINGS = [20, 40, 60, 80, 100];
const OWN = BENCHMARK_SERIES.filter((series) => series.own);

/** A radar chart of the benchmark scores. Hovering a model in the legend highlights it, clicking keeps it highlighted. */
export function BenchmarkRadar() {
  const [chosenId, setChosenId] = useState(OWN[0]?.id ?? "");
  // Set by the pointer or by visible keyboard focus, and cleared on leave or blur. Touch pointers
  // do not set it, so a tap acts through its click.
  const [hovered, setHovered] = useState<string | null>(null);
  // Kept apart from the hovered id, so that leaving another entry returns the chart to the pinned
  // model. A second click on the same entry clears it.
  const [pinned, setPinned] = useState<string | null>(null);
  const [axisId, setAxisId] = useState<AxisId | null>(null);

  const chosen = OWN.find(({ id }) => id === chosenId) ?? OWN[0];
  // The chosen own model comes first and the other own models are left out, so at most one of them
  // is in the legend and the chart.
  const shown = [...(chosen ? [chosen] : []), ...BENCHMARK_SERIES.filter((series) => !series.own)];
  const scored = shown.filter(({ scores }) => scores);
  // Hover wins over the pin. The lookup is in the shown series, so a pinned own model loses its
  // focus while another own model is chosen, though its id stays in the state.
  const focus = shown.find(({ id }) => id === (hovered ?? pinned));
  // Rendered after the others, so that it lies on top of them.
  const first = focus ?? chosen;
  const others = scored.filter((series) => series !== first);
  const axis = BENCHMARK_AXES.find(({ id }) => id === axisId);

  const description = [
    `Spider chart of ${BENCHMARK_AXES.length} evaluations scored from zero to one hundred, showing `,
    scored.map(({ label }) => label).join(", "),
    focus ? `, with ${focus.label} isolated` : "",
    ". Velmo figures are development targets, not measured results. Evaluations without a reported score are plotted at zero.",
  ].join("");

  // If the chart is wider than the page, start with its centre in view.
  const frame = useRef<HTMLDivElement>(null);
  // Runs before the first paint, so the shift is not seen as a jump, and not on later renders, so
  // the reader's own scroll position is kept. If the chart fits, the difference is zero.
  useLayoutEffect(() => {
    const element = frame.current;
    if (element) element.scrollLeft = (element.scrollWidth - element.clientWidth) / 2;
  }, []);

  return (
    <div className="landing-chart">
      <div className="landing-legend">
        {OWN.length > 1 && (
          <fieldset aria-label="Velmo model" className="landing-pills">
            {OWN.map(({ id, label }) => (
              <button key={id} type="button" aria-pressed={id === chosen?.id} onClick={() => setChosenId(id)}>
                {label}
              </button>
            ))}
          </fieldset>
        )}
        <ul>
          {shown.map(({ id, label, colour, scores, own }) => (
            <li key={id}>
              <button
                type="button"
                aria-pressed={id === pinned}
                data-focus={focus?.id === id || undefined}
                data-own={own}
                style={{ "--series": colour } as React.CSSProperties}
                onPointerEnter={({ pointerType }) => pointerType !== "touch" && setHovered(id)}
                onPointerLeave={() => setHovered(null)}
                onFocus={({ currentTarget }) => currentTarget.matches(":focus-visible") && setHovered(id)}
                onBlur={() => setHovered(null)}
                onClick={() => setPinned(id === pinned ? null : id)}
              >
                {label}
                {!scores && " — no results"}
              </button>
            </li>
          ))}
        </ul>
        <p className="landing-hint" aria-live="polite">
          {focus ? `Showing ${focus.label} on its own.` : "Hover a model to see it on its own."}
        </p>
        {axis && (
          <p className="landing-hint">
            <strong>
              {axis.label} · {axis.group}
            </strong>{" "}
            {scored.map(({ label, scores }) => `${label} ${scores?.[axis.id] ?? 0}`).join(" · ")}
          </p>
        )}
      </div>
      <div ref={frame} className="landing-radar">
        <svg viewBox="0 0 1000 720" role="img" aria-label={description}>
          {RINGS.toReversed().map((ring) => (
            <polygon key={ring} className="ring" points={pointsThrough(BENCHMARK_AXES.map(() => ring))} />
          ))}
          {RINGS.map((ring) => (
            <text key={ring} className="value" x={CENTRE.x + 9} y={pointAt(0, ring).y + 18}>
              {ring}
            </text>
          ))}
          {BENCHMARK_AXES.map(({ id }, index) => {
            const { x, y } = pointAt(index, 100);
            return <line key={id} className="ring" x1={CENTRE.x} y1={CENTRE.y} x2={x} y2={y} />;
          })}
          {others.map((series) => (
            <RadarSeries key={series.id} series={series} emphasis={focus ? "ghost" : "compare"} />
          ))}
          {first && <RadarSeries series={first} emphasis="primary" />}
          {BENCHMARK_AXES.map(({ id, label, group }, index) => {
            const { x, y } = pointAt(index, LABEL_SCORE);
            // Labels grow away from the chart. The cosine of axis 0 is only nearly zero in
            // floating point, so the tolerance of 12 keeps that label centred. Axis 1 lies about
            // 179 to the right and starts at its point, axis 9 as far to the left and ends there.
            const aside = x - CENTRE.x;
            return (
              <text
                key={id}
                className="axis"
                x={x}
                y={y}
                textAnchor={aside > 12 ? "start" : aside < -12 ? "end" : "middle"}
                data-active={id === axisId || undefined}
                onPointerEnter={() => setAxisId(id)}
                onPointerLeave={() => setAxisId(null)}
              >
                {label}
                <tspan x={x} dy={18}>
                  {group}
                </tspan>
              </text>
            );
          })}
        </svg>
      </div>
      {chosen && !chosen.scores && (
        <p className="landing-hint">
          <strong>{chosen.label}</strong> has no published evaluation results yet, so it is not plotted. Every other model is
          shown.
        </p>
      )}
    </div>
  );
}

/** One model's polygon: filled, dashed for comparison, or faint while another model is highlighted. */
function RadarSeries({ series, emphasis }: { series: Series; emphasis: "primary" | "compare" | "ghost" }) {
  // Without this, scoresOf would fill in zeros and a model without results would collapse into a
  // dot at the centre.
  if (!series.scores) return null;
  const scores = scoresOf(series);
  return (
    <g className={emphasis} data-series={series.id} style={{ "--series": series.colour } as React.CSSProperties}>
      <polygon points={pointsThrough(scores)} />
      {emphasis !== "ghost" &&
        scores.map((score, axis) => {
          const { x, y } = pointAt(axis, score);
          return <circle key={BENCHMARK_AXES[axis]!.id} cx={x} cy={y} r={emphasis === "primary" ? 6 : 4.5} />;
        })}
    </g>
  );
}
