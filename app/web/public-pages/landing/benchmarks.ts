/** The chart's scores and geometry. */

export const BENCHMARK_AXES = [
  { id: "hle", label: "HLE (no tools)", group: "Reasoning" },
  { id: "aime", label: "AIME 2026", group: "Reasoning" },
  { id: "swebench", label: "SWE-bench Pro", group: "Agentic (coding)" },
  { id: "terminal", label: "Terminal Bench 2.1", group: "Agentic (coding)" },
  { id: "mcp", label: "MCP Atlas", group: "Agentic (general)" },
  { id: "simpleqa", label: "SimpleQA Verified", group: "Factuality" },
  { id: "omniscience", label: "AA Omniscience", group: "Factuality" },
  { id: "audio", label: "Audio MC", group: "Audio" },
  { id: "mmmu", label: "MMMU Pro", group: "Vision" },
  { id: "ifbench", label: "IFBench", group: "Chat" },
] as const;
export type AxisId = (typeof BENCHMARK_AXES)[number]["id"];
export type Series = {
  id: string;
  label: string;
  colour: string;
  /** One of the product's own models. Its scores are targets. */
  own?: boolean;
  /** Undefined if no scores are published. A missing axis counts as 0. */
  scores?: Partial<Record<AxisId, number>>;
};

/** One score per axis, in the order of `BENCHMARK_AXES`. */
const scored = (...figures: number[]): Series["scores"] =>
  Object.fromEntries(BENCHMARK_AXES.map(({ id }, index) => [id, figures[index]]));

export const BENCHMARK_SERIES: Series[] = [
  {
    id: "velmo",
    label: "Velmo (target)",
    colour: "#7c3aed",
    own: true,
    scores: scored(52, 88, 62, 58, 70, 72, 46, 60, 74, 54),
  },
  { id: "nemotron", label: "Nemotron 3 Ultra", colour: "#e0567a", scores: scored(34, 90, 44, 40, 58, 60, 30, 26, 66, 44) },
  { id: "glm", label: "GLM 5.2", colour: "#4aa8e0", scores: scored(30, 84, 56, 52, 62, 52, 26, 22, 62, 48) },
  { id: "gpt", label: "GPT 5.6 Sol", colour: "#f0a04b", scores: scored(46, 92, 64, 62, 72, 70, 44, 58, 76, 62) },
  { id: "claude", label: "Claude Fable 5", colour: "#5bc8c0", scores: scored(44, 94, 68, 66, 74, 68, 42, 54, 78, 66) },
  { id: "sarvam", label: "Sarvam 105B — 1 of 10", colour: "#d94f6a", scores: scored(12, 20, 10, 10, 14, 16, 8, 10, 14, 12) },
];

export const CENTRE = { x: 500, y: 355 };
/** The radius of the axis labels, just outside the chart, and the largest radius that is drawn. */
export const LABEL_SCORE = 122;
const RADIUS = 250;

/** Converts a score on an axis to coordinates. The first axis points up, the others follow clockwise. */
export function pointAt(axis: number, score: number) {
  const angle = (2 * Math.PI * axis) / BENCHMARK_AXES.length - Math.PI / 2;
  const radius = (Math.min(LABEL_SCORE, Math.max(0, score)) / 100) * RADIUS;
  return { x: CENTRE.x + Math.cos(angle) * radius, y: CENTRE.y + Math.sin(angle) * radius };
}

/** The `points` attribute of a polygon with one score per axis. */
export const pointsThrough = (scores: number[]) =>
  scores
    .map((score, axis) => pointAt(axis, score))
    .map(({ x, y }) => `${x.toFixed(2)},${y.toFixed(2)}`)
    .join(" ");

export const scoresOf = ({ scores = {} }: Series) => BENCHMARK_AXES.map(({ id }) => scores[id] ?? 0);
