/*
 * Checks the pure functions behind the two graphics, the radar's geometry and the parameter cells,
 * without rendering a component.
 */
import { expect, test } from "vitest";
import { MODEL_CARDS } from "../../../common/product-facts.ts";
import { pointAt, pointsThrough } from "./benchmarks.ts";
import { activeCells } from "./model-card.tsx";

test("scores lie on their axis, and none beyond its label", () => {
  expect(pointsThrough([100, 0, -20]).split(" ")).toEqual(["500.00,105.00", "500.00,355.00", "500.00,355.00"]);
  // The score is capped at 122, which is a radius of 305, and 355 minus 305 is 50.
  expect(pointAt(0, 150).y).toBe(50);
  // The second axis lies clockwise of the first.
  expect(pointAt(1, 100).x).toBeGreaterThan(500);
});

test("at least one and at most all cells stand for a model's active parameters", () => {
  const part = (activeB: number, totalB: number) => activeCells({ total: "", active: "", activeB, totalB });
  expect(MODEL_CARDS.map(({ params }) => activeCells(params))).toEqual([7, 29]);
  // In order: raised to one, capped at all, and three cases without usable figures.
  expect([part(0.01, 900), part(20, 10), part(0, 10), part(1, 0), activeCells(undefined)]).toEqual([1, 136, 0, 0, 0]);
});
